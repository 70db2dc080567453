#include "net/socket_address.h"

#include <cstring>
namespace ovx {

SocketAddress::SocketAddress(const IPAddress& address, std::uint16_t port) {
    if (address.isIPv4()) {
        auto& v4 = reinterpret_cast<sockaddr_in&>(storage_);
        v4.sin_family = AF_INET;
        v4.sin_port = htons(port);
        std::memcpy(&v4.sin_addr, address.rawBytes(), 4);
    } else {
        auto& v6 = reinterpret_cast<sockaddr_in6&>(storage_);
        v6.sin6_family = AF_INET6;
        v6.sin6_port = htons(port);
        std::memcpy(&v6.sin6_addr, address.rawBytes(), 16);
    }
}

SocketAddress SocketAddress::from(const sockaddr* address) {
    SocketAddress out;
    if (address->sa_family == AF_INET) std::memcpy(&out.storage_, address, sizeof(sockaddr_in));
    if (address->sa_family == AF_INET6) std::memcpy(&out.storage_, address, sizeof(sockaddr_in6));
    return out;
}

IPAddress SocketAddress::address() const {
    if (storage_.ss_family == AF_INET6) {
        const auto& v6 = reinterpret_cast<const sockaddr_in6&>(storage_);
        return IPAddress::fromBytes(IPAddress::Family::v6, reinterpret_cast<const std::uint8_t*>(&v6.sin6_addr));
    }
    if (storage_.ss_family != AF_INET) return {};
    const auto& v4 = reinterpret_cast<const sockaddr_in&>(storage_);
    return IPAddress::fromBytes(IPAddress::Family::v4, reinterpret_cast<const std::uint8_t*>(&v4.sin_addr));
}

std::uint16_t SocketAddress::port() const {
    if (storage_.ss_family == AF_INET6) return ntohs(reinterpret_cast<const sockaddr_in6&>(storage_).sin6_port);
    return ntohs(reinterpret_cast<const sockaddr_in&>(storage_).sin_port);
}

}  // namespace ovx
