#pragma once
#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "net/tcp_command.h"
#include "platform/wake_up.h"
namespace ovx {

// A mail server for tests that only listens. It takes everything from everybody until it is told otherwise.
class SMTPTestServer {
public:
    explicit SMTPTestServer(std::string_view address = "127.0.0.1", std::uint16_t port = 0);  // 0: a free one
    ~SMTPTestServer();
    SMTPTestServer(const SMTPTestServer&) = delete;
    SMTPTestServer& operator=(const SMTPTestServer&) = delete;

    std::uint16_t port() const { return listener_.getLocalPort(); }

    // What it says, one time after the other, to commands that begin like this; the last reply is repeated. A "!" at
    // the end of a reply hangs up after it. Things to reply to that are no commands:
    static constexpr std::string_view connection = "(connection)", mail = ".", credentials = "(credentials)";
    void answer(std::string_view command, std::vector<std::string> replies);
    // Without one, TLS breaks as soon as it starts. With `fromTheStart` no word is said in the clear.
    void setCertificate(std::string_view certificateFile, std::string_view keyFile, bool fromTheStart = false);

    // Everything that it heard, a line each, mails aside. "(connection) 127.0.0.1" and "(TLS)" stand for themselves.
    std::vector<std::string> takeCommands();
    void reset();                          // forgets what it heard and what it was told
    std::vector<std::string> takeMails();  // with their dots as they travelled

private:
    struct Visitor {
        TCPCommand line;
        std::atomic<bool> isGone{false};
        std::thread thread;
    };
    struct Script {
        std::vector<std::string> replies;
        std::size_t next = 0;
    };
    void serve();
    void talk(TCPCommand& line);
    bool reply(TCPCommand& line, std::string_view command, std::string& said);  // false when the visit is over
    bool takeMail(TCPCommand& line);
    bool startTLS(TCPCommand& line);
    void note(std::string text);

    platform::WakeUp stop_;
    TCPSocket listener_;
    std::mutex lock_;  // guards what follows
    std::map<std::string, Script, std::less<>> scripts_;
    std::string certificate_, key_;
    bool isImplicitTLS_ = false;
    std::vector<std::string> commands_, mails_;
    std::list<Visitor> visitors_;  // the serving thread's own
    std::thread thread_;
};

}  // namespace ovx
