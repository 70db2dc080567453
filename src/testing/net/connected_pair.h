/*
 * Connects a client to a short-lived listener on a free loopback port and accepts the other end as
 * the server.
 */
#pragma once
#include <stdexcept>

#include "net/tcp_socket.h"
namespace ovx {

// Both ends of a loopback connection, for tests.
template <class Socket>
struct ConnectedPair {
    Socket client, server;
    ConnectedPair() {
        TCPSocket listener;
        // Connecting works before accept(), because the system completes connections in the
        // listener's queue.
        if (!listener.listenOn(0, IPAddress("127.0.0.1")) || !client.connect("127.0.0.1", listener.getLocalPort()))
            throw std::runtime_error("no loopback connection");
        SocketWait pending;
        pending.add(listener);
        if (!pending.wait() || !listener.accept(server)) throw std::runtime_error("no loopback connection");
    }
};

}  // namespace ovx
