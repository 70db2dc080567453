#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "net/tcp_socket.h"
namespace ovx {

// Where a service listens, as its settings say.
struct ListenEndpoint {
    std::uint16_t port;   // 0: a free one
    std::string address;  // empty: any of the family
    IPAddress::Family family = IPAddress::Family::v4;
    bool implicitTLS = false;

    auto operator<=>(const ListenEndpoint&) const = default;
};
using ListenEndpoints = std::vector<ListenEndpoint>;

// An open port. It closes when the last one who holds its socket has let go.
struct ListeningPort {
    ListenEndpoint endpoint;
    std::uint16_t number;
    std::shared_ptr<TCPSocket> socket;
};
using ListeningPorts = std::vector<ListeningPort>;

// Makes of the open ports those that are wanted, in that order, and answers which cannot be opened. When there are any
// the others are open, and the former ones stay. Nobody accepts from them meanwhile.
struct ClosedPorts {
    ListenEndpoints endpoints;
    platform::Cause why;  // the first one is
};
[[nodiscard]] ClosedPorts changePorts(ListeningPorts& ports, const ListenEndpoints& wanted, IPLookupMode mode);

}  // namespace ovx
