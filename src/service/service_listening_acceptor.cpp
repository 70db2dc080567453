#include "service/service_listening_acceptor.h"

#include <exception>
#include <utility>

#include "service/service_listening.h"
namespace ovx {

ServiceListeningAcceptor::ServiceListeningAcceptor(ServiceListening& service, IPLookupMode mode, ListeningPorts ports)
    : SingleThreadByPool(service.systems().pool), service_(service), mode_(mode), ports_(std::move(ports)) {
    for (const ListeningPort& port : ports_) known_.push_back({port.endpoint, port.number, port.socket});
}

ListeningPorts ServiceListeningAcceptor::ports() const {
    ListeningPorts open;
    for (const Port& port : known_)
        if (auto socket = port.socket.lock()) open.push_back({port.endpoint, port.number, std::move(socket)});
    return open;
}

void ServiceListeningAcceptor::run() {
    const ListeningPorts ports = std::exchange(ports_, {});
    for (const ListeningPort& port : ports) port.socket->setStop(&stopSignal());
    ServiceConnections& connections = *service_.connections_;
    while (!shouldStop()) {
        // While too many are told that there is no place, the next ones wait with the system.
        SocketWait wait;
        wait.add(stopSignal());
        wait.add(connections.roomMade());
        if (connections.roomMade().isSet()) connections.roomMade().clear();
        for (const ListeningPort& port : ports)
            if (!connections.isOverfull(port.endpoint.implicitTLS)) wait.add(*port.socket);
        (void)wait.wait();
        for (const ListeningPort& port : ports) accept(port);
    }
    for (const ListeningPort& port : ports) port.socket->setStop(nullptr);
}

void ServiceListeningAcceptor::accept(const ListeningPort& port) {
    while (!shouldStop() && !service_.connections_->isOverfull(port.endpoint.implicitTLS)) {
        auto socket = std::make_unique<TCPCommand>(mode_);
        if (!port.socket->accept(*socket)) return;
        try {
            auto [place, news] = service_.connections_->add(port.endpoint.implicitTLS, socket->getRemoteIp());
            if (!news.empty()) service_.log().logResult("Accept Connection", news, false);
            const auto handler =
                service_.createHandler({.service = service_,
                                        .socket = std::move(socket),
                                        .implicitTLS = port.endpoint.implicitTLS,
                                        .startTLSAllowed = service_.startTLSAllowed_ && !port.endpoint.implicitTLS,
                                        .place = std::move(place)});
            if (handler && !handler->start())
                service_.log().logResult("Accept Connection", "No thread for another connection.", false);
        } catch (const std::exception& e) {  // memory or descriptors ran out: this client is closed, the next may fit
            service_.log().logResult("Accept Connection", e.what(), false);
        }
    }
}

}  // namespace ovx
