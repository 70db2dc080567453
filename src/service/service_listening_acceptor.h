#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "net/tcp_socket.h"
namespace ovx {
class ServiceListening;

struct ListenEndpoint {
    std::uint16_t port;
    std::string address;  // empty: any of the family
    IPAddress::Family family = IPAddress::Family::v4;
    bool implicitTLS = false;

    auto operator<=>(const ListenEndpoint&) const = default;
};
using ListenEndpoints = std::vector<ListenEndpoint>;

// The open ports of a service. While it runs it hands over every new connection; when it stops the ports close.
class ServiceListeningAcceptor : public SingleThreadByPool {
public:
    ServiceListeningAcceptor(ServiceListening& service, IPLookupMode mode);

    [[nodiscard]] bool open(const ListenEndpoints& endpoints);  // all or none; before it starts
    std::vector<int> ports(bool implicitTLS) const;

private:
    struct Port {
        std::unique_ptr<TCPSocket> socket;
        int number;
        bool implicitTLS;
    };
    void run() override;
    void accept(const Port& port);

    ServiceListening& service_;
    const IPLookupMode mode_;
    std::vector<Port> ports_;  // the job closes the sockets, the rest stays
};

}  // namespace ovx
