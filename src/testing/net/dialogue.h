#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "core/text/strings.h"
#include "net/tcp_command.h"
namespace ovx {

// For tests: a client whose conversation is written down, "> " before what it says and "< " before what it hears.
class Dialogue {
public:
    explicit Dialogue(int port, std::string_view from = "127.0.0.1") {
        (void)socket->connect("127.0.0.1", std::uint16_t(port), {.localHost = from});
    }
    // Says the client's lines of the script, hears as many as it has of the server's, and answers what was said: the
    // same script when all is well.
    std::string follow(std::string_view script) {
        std::string said;
        for (const std::string& line : splitString(script, '\n')) {
            if (line.starts_with("> ")) {
                say(line.substr(2) + "\r\n");
                said += line + "\n";
            } else {
                said += "< " + hear() + "\n";
            }
        }
        return said;
    }
    void say(std::string_view text) { (void)socket->send(text); }
    std::string hear() {
        std::string line;
        return socket->receiveLine(line, 100000, std::chrono::seconds(30)) ? line : "(gone)";
    }
    std::unique_ptr<TCPCommand> socket = std::make_unique<TCPCommand>();
};

}  // namespace ovx
