/*
 * Learns about the machine's addresses by trying them on datagram sockets: a bind shows whether an
 * address can be used here, and a connect shows which source the system picks for a target. The
 * functions build on these two answers to choose where to listen and from where to call.
 */
#include "net/local_address.h"

#include <sys/socket.h>
#include <unistd.h>

#include "net/socket_address.h"
namespace ovx {
namespace {

// Sends nothing: it only asks the machine for its ways.
class Probe {
public:
    // If no socket can be made, `fd_` is -1 and both questions below simply fail.
    explicit Probe(IPAddress::Family family)
        : fd_(::socket(family == IPAddress::Family::v4 ? AF_INET : AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {}
    ~Probe() {
        if (fd_ >= 0) ::close(fd_);
    }
    Probe(const Probe&) = delete;
    Probe& operator=(const Probe&) = delete;

    bool bind(const IPAddress& address) const {
        const SocketAddress local(address, 0);
        return ::bind(fd_, local.get(), local.size()) == 0;
    }
    // Where packets to `remote` would come from.
    std::optional<IPAddress> findSource(const IPAddress& remote) const {
        // The port does not matter: connecting a datagram socket just fixes the peer and the
        // source address, which is then read back.
        const SocketAddress target(remote, 1);
        SocketAddress source;
        socklen_t size = SocketAddress::mostSize;
        if (::connect(fd_, target.get(), target.size()) != 0 || ::getsockname(fd_, source.get(), &size) != 0) return {};
        return source.address();
    }

private:
    const int fd_;
};

}  // namespace

std::vector<IPAddress::Family> familiesToListenOn(IPLookupMode mode) {
    using Family = IPAddress::Family;
    if (mode == IPLookupMode::ip4) return {Family::v4};
    if (mode == IPLookupMode::ip6) return {Family::v6};
    std::vector<Family> all{Family::v4, Family::v6};
    // A kind that cannot be bound is left out, so the list may have one entry or none. The modes
    // for a single kind return before this and are not tried.
    std::erase_if(all, [](Family family) { return !Probe(family).bind(IPAddress(family)); });
    return all;
}

bool isOfThisMachine(const IPAddress& address) {
    return address.isLoopback() || Probe(address.family()).findSource(address) == address;
}

std::optional<IPAddress> chooseLocalAddress(const ExtensionList& own, const IPAddress& remote) {
    if (own.empty()) return {};
    const IPLookupMode sameKind = remote.isIPv4() ? IPLookupMode::ip4 : IPLookupMode::ip6;
    const auto usual = Probe(remote.family()).findSource(remote);
    std::optional<IPAddress> first;
    for (const std::string& text : own.items()) {
        const auto address = resolveHostAddress(sameKind, text);
        if (!address || address->family() != remote.family()) continue;
        const Probe probe(remote.family());
        // Each address needs a fresh socket, because a bind cannot be undone.
        const auto source = probe.bind(*address) ? probe.findSource(remote) : std::nullopt;
        if (source && source == usual) return {};  // also where "any address" is one of them
        if (!first && source && source->isLoopback() == remote.isLoopback()) first = source;
    }
    return first;
}

}  // namespace ovx
