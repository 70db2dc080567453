#include "service/listening_ports.h"

#include <algorithm>
#include <utility>
namespace ovx {
namespace {

bool listenAt(TCPSocket& socket, const ListenEndpoint& endpoint, std::uint16_t number) {
    return endpoint.address.empty() ? socket.listenAny(number, endpoint.family)
                                    : socket.listen(number, endpoint.address);
}

}  // namespace

ClosedPorts changePorts(ListeningPorts& ports, const ListenEndpoints& wanted, IPLookupMode mode) {
    ListeningPorts unwanted = std::exchange(ports, {});
    const auto open = [&](ListeningPort& port) {
        if (listenAt(*port.socket, port.endpoint, port.endpoint.port)) return true;
        // "Any address" and one of them do not go together on one port.
        for (const ListeningPort& former : unwanted)
            if (former.number == port.endpoint.port) former.socket->close();
        return listenAt(*port.socket, port.endpoint, port.endpoint.port);
    };
    ClosedPorts closed;
    for (const ListenEndpoint& endpoint : wanted) {
        if (const auto former = std::ranges::find(unwanted, endpoint, &ListeningPort::endpoint);
            former != unwanted.end()) {
            ports.push_back(*former);
            unwanted.erase(former);
            continue;
        }
        ListeningPort port{endpoint, 0, std::make_shared<TCPSocket>(mode)};
        if (!open(port)) {
            if (closed.endpoints.empty()) closed.why = port.socket->whyNotListening();
            closed.endpoints.push_back(endpoint);
            continue;
        }
        port.number = port.socket->getLocalPort();
        ports.push_back(std::move(port));
    }
    if (closed.endpoints.empty()) return closed;
    for (const ListeningPort& former : unwanted)
        if (former.socket->isListening() || listenAt(*former.socket, former.endpoint, former.number))
            ports.push_back(former);
    return closed;
}

}  // namespace ovx
