#pragma once
#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdint>

#include "core/ip_address.h"
namespace ovx {

// An address and a port in the operating system's own form. For the sources of this folder.
class SocketAddress {
public:
    SocketAddress() = default;
    SocketAddress(const IPAddress& address, std::uint16_t port);
    static SocketAddress from(const sockaddr* address);

    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage_); }
    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage_); }
    socklen_t size() const { return storage_.ss_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in); }
    static constexpr socklen_t mostSize = sizeof(sockaddr_storage);

    IPAddress address() const;
    std::uint16_t port() const;

private:
    sockaddr_storage storage_{};
};

}  // namespace ovx
