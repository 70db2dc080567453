#pragma once
#include <memory>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "service/listening_ports.h"
namespace ovx {
class ServiceListening;

// Hands over every new connection on the open ports of a service. When it stops it lets go of them.
class ServiceListeningAcceptor : public SingleThreadByPool {
public:
    ServiceListeningAcceptor(ServiceListening& service, IPLookupMode mode, ListeningPorts ports);

    ListeningPorts ports() const;  // those that are open; while somebody holds them they stay so

private:
    struct Port {
        ListenEndpoint endpoint;
        std::uint16_t number;
        std::weak_ptr<TCPSocket> socket;
    };
    void run() override;
    void accept(const ListeningPort& port);

    ServiceListening& service_;
    const IPLookupMode mode_;
    std::vector<Port> known_;
    ListeningPorts ports_;  // the job's own
};

}  // namespace ovx
