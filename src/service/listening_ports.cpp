#include "service/listening_ports.h"

#include <algorithm>
namespace ovx {
namespace {

bool listenAt(TCPSocket& socket, const ListenEndpoint& endpoint, std::uint16_t number) {
    return endpoint.address.empty() ? socket.listenAny(number, endpoint.family)
                                    : socket.listen(number, endpoint.address);
}

}  // namespace

bool changePorts(ListeningPorts& ports, const ListenEndpoints& wanted, IPLookupMode mode) {
    ListeningPorts unwanted = ports, next;
    const auto open = [&](ListeningPort& port) {
        if (listenAt(*port.socket, port.endpoint, port.endpoint.port)) return true;
        // "Any address" and one of them do not go together on one port.
        for (const ListeningPort& former : unwanted)
            if (former.number == port.endpoint.port) former.socket->close();
        return listenAt(*port.socket, port.endpoint, port.endpoint.port);
    };
    for (const ListenEndpoint& endpoint : wanted) {
        if (const auto former = std::ranges::find(unwanted, endpoint, &ListeningPort::endpoint);
            former != unwanted.end()) {
            next.push_back(*former);
            unwanted.erase(former);
            continue;
        }
        ListeningPort port{endpoint, 0, std::make_shared<TCPSocket>(mode)};
        if (!open(port)) {
            next.clear();
            for (const ListeningPort& former : unwanted)
                if (!former.socket->isListening()) (void)listenAt(*former.socket, former.endpoint, former.number);
            std::erase_if(ports, [](const ListeningPort& former) { return !former.socket->isListening(); });
            return false;
        }
        port.number = port.socket->getLocalPort();
        next.push_back(std::move(port));
    }
    ports = std::move(next);
    return true;
}

}  // namespace ovx
