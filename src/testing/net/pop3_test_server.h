#pragma once
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "net/tcp_command.h"
#include "platform/wake_up.h"
namespace ovx {

// A remote mailbox for tests, which lets everybody in, one after the other. Deletions count once QUIT is answered.
class POP3TestServer {
public:
    POP3TestServer();
    ~POP3TestServer();
    POP3TestServer(const POP3TestServer&) = delete;
    POP3TestServer& operator=(const POP3TestServer&) = delete;

    std::uint16_t port() const { return listener_.getLocalPort(); }

    void add(std::string id, std::string text);  // the text as it travels: with line ends and doubled dots
    std::vector<std::string> ids() const;        // of what it holds
    // Without one it knows no STLS. With `fromTheStart` no word is said in the clear.
    void setCertificate(std::string_view certificateFile, std::string_view keyFile, bool fromTheStart = false);

    // Sees each command with the bytes that are about to answer it, and may change them. With a "!" at their end the
    // server hangs up after them. The greeting answers "(connection)".
    using Script = std::function<void(std::string_view command, std::string& reply)>;
    void setScript(Script script);

    // The first word of all that it heard, divided by "|". "(connection)" and "(TLS)" stand for themselves.
    std::string takeTalk();

private:
    struct Message {
        std::string id, text;
    };
    void serve();
    void talk(TCPCommand& line);
    std::string replyTo(std::string_view command);
    void removeDeleted();
    bool startTLS(TCPCommand& line);

    platform::WakeUp stop_;
    TCPSocket listener_;
    mutable std::mutex lock_;  // guards what follows
    std::vector<Message> messages_;
    std::set<std::size_t> deleted_;
    Script script_;
    std::string certificate_, key_, talk_;
    bool isImplicitTLS_ = false;
    std::thread thread_;
};

}  // namespace ovx
