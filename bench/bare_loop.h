/*
 * Serves connections strictly one at a time on a single thread, as a measure for services that do
 * more. The constructor listens on a port that the system chooses and starts the thread; the
 * destructor wakes and joins it.
 */
#pragma once
#include <cstdlib>
#include <functional>
#include <thread>

#include "net/tcp_command.h"
#include "platform/wake_up.h"
namespace ovx {

// What there is to beat: one thread that accepts, serves and closes one connection after the other.
class BareLoop {
public:
    explicit BareLoop(std::function<void(TCPSocketSSL&)> serve) {
        if (!listener_.listenAny(0, IPAddress::Family::v4)) std::abort();
        port = listener_.getLocalPort();
        thread_ = std::thread([this, serve = std::move(serve)] {
            while (!stop_.isSet()) {
                // Waits for both, so a stop gets through even when no client calls.
                SocketWait wait;
                wait.add(stop_);
                wait.add(listener_);
                (void)wait.wait();
                TCPSocketSSL connection;
                // After a stop there may be no one to accept; the loop then goes back to its
                // condition and ends.
                if (!listener_.accept(connection)) continue;
                serve(connection);
                connection.shutdownAndClose();
            }
        });
    }
    ~BareLoop() {
        stop_.set();
        thread_.join();
    }
    int port;

private:
    platform::WakeUp stop_;
    TCPSocket listener_;
    // Started in the constructor's body, when the members that it uses are ready.
    std::thread thread_;
};

}  // namespace ovx
