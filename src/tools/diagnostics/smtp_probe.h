#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "net/tcp_command.h"
#include "tools/tested_servers.h"
namespace ovx {

// A conversation with a mail server under test. No server holds it longer than its patience for each reply.
class SMTPProbe {
public:
    SMTPProbe(IPLookupMode mode, const TestedServers& servers, const platform::WakeUp& stop);

    [[nodiscard]] bool connect(std::string_view host, int port, std::string_view localIp = {});
    TCPCommand& connection() { return connection_; }
    bool isConnected() const { return connection_.isConnected(); }

    // These answer the code of the reply, 0 for what is none. Without a reply the connection is closed.
    int hear();
    int ask(std::string_view command);
    const std::string& reply() const { return reply_; }  // its last line; empty when there was none
    bool wasSent() const { return wasSent_; }            // the last command
    bool hasTimedOut() const { return hasTimedOut_; }
    void quit();

private:
    const std::chrono::milliseconds patience_;
    TCPCommand connection_;
    std::string reply_;
    bool wasSent_ = true, hasTimedOut_ = false;
};

}  // namespace ovx
