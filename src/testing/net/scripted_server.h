/*
 * Accepts loopback connections on a thread and runs the test's function on each, one at a time.
 */
#pragma once
#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "net/tcp_command.h"
namespace ovx {

// Serves one connection after the other as a test says.
class ScriptedServer {
public:
    explicit ScriptedServer(std::function<void(TCPCommand&)> serve) {
        EXPECT_TRUE(listener_.listenOn(0, IPAddress("127.0.0.1")));
        thread_ = std::jthread([this, serve = std::move(serve)] {
            while (!stop_.isSet()) {
                platform::waitForInput({stop_.descriptor(), listener_.descriptor()}, std::chrono::minutes(1));
                // After the stop signal there may be nothing to accept; then the loop just checks
                // the signal again.
                if (TCPCommand line(IPLookupMode::ip4, &stop_); listener_.accept(line)) serve(line);
            }
        });
    }
    // The join follows by itself: thread_ is declared last and so destroyed first, while the
    // signal and the listener still exist.
    ~ScriptedServer() { stop_.set(); }
    std::uint16_t port() const { return listener_.getLocalPort(); }

private:
    platform::WakeUp stop_;
    TCPSocket listener_;
    std::jthread thread_;
};

}  // namespace ovx
