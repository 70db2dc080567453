#include "service/service_listening_acceptor.h"

#include <algorithm>
#include <exception>

#include "service/service_listening.h"
namespace ovx {

ServiceListeningAcceptor::ServiceListeningAcceptor(ServiceListening& service, IPLookupMode mode)
    : SingleThreadByPool(service.systems().pool), service_(service), mode_(mode) {}

bool ServiceListeningAcceptor::open(const ListenEndpoints& endpoints) {
    for (const ListenEndpoint& e : endpoints) {
        auto socket = std::make_unique<TCPSocket>(mode_, &stopSignal());
        if (!(e.address.empty() ? socket->listenAny(e.port, e.family) : socket->listen(e.port, e.address))) {
            ports_.clear();
            return false;
        }
        const int number = socket->getLocalPort();
        ports_.push_back({std::move(socket), number, e.implicitTLS});
    }
    return true;
}

std::vector<int> ServiceListeningAcceptor::ports(bool implicitTLS) const {
    std::vector<int> numbers;
    for (const Port& port : ports_)
        if (port.implicitTLS == implicitTLS) numbers.push_back(port.number);
    std::sort(numbers.begin(), numbers.end());
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return numbers;
}

void ServiceListeningAcceptor::run() {
    ServiceConnections& connections = *service_.connections_;
    while (!shouldStop()) {
        // While there are too many connections the next ones wait with the system.
        SocketWait wait;
        wait.add(stopSignal());
        wait.add(connections.roomMade());
        if (connections.roomMade().isSet()) connections.roomMade().clear();
        for (const Port& port : ports_)
            if (!connections.isFull(port.implicitTLS)) wait.add(*port.socket);
        (void)wait.wait();
        for (const Port& port : ports_) accept(port);
    }
    for (Port& port : ports_) port.socket->close();
}

void ServiceListeningAcceptor::accept(const Port& port) {
    while (!shouldStop() && !service_.connections_->isFull(port.implicitTLS)) {
        auto socket = std::make_unique<TCPCommand>(mode_);
        if (!port.socket->accept(*socket)) return;
        try {
            const auto handler =
                service_.createHandler({.service = service_,
                                        .socket = std::move(socket),
                                        .implicitTLS = port.implicitTLS,
                                        .startTLSAllowed = service_.startTLSAllowed_ && !port.implicitTLS,
                                        .place = service_.connections_->add(port.implicitTLS)});
            if (handler && !handler->start())
                service_.log().logResult("Accept Connection", "No thread for another connection.", false);
        } catch (const std::exception& e) {  // memory or descriptors ran out: this client is closed, the next may fit
            service_.log().logResult("Accept Connection", e.what(), false);
        }
    }
}

}  // namespace ovx
