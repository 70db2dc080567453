#pragma once
#include <string>
#include <string_view>

#include "net/outgoing_transfer.h"
#include "records/retrieval/pop3_retr_connection.h"
namespace ovx {

// The way into a remote POP3 mailbox: connecting, protecting and verifying as its record asks, and logging in.
// Downloads and the test of a mailbox derive from it, so that both come to the same result.
class POP3Client : public ServiceTCPTransfer {
public:
    POP3Client(ThreadPool& pool, IPLookupMode mode, Logging log, POP3RetrConnection mailbox,
               std::chrono::milliseconds timeout = defaultTimeout)
        : ServiceTCPTransfer(pool, mode, std::move(log), timeout), mailbox_(std::move(mailbox)) {}

    const POP3RetrConnection& mailbox() const { return mailbox_; }

protected:
    // What happens on the way. "SSL" is TLS from the first byte, "TLS" comes with STLS. A failure of either need not be
    // the end: when `open` or `login` answers false, the last event says why.
    // clang-format off
    enum class Event {
        connected,   connectionFailed, reconnected, reconnectionFailed,
        startingSSL, sslStarted,       sslFailed,
        startingTLS, tlsStarted,       tlsFailed,   tlsNotOffered,
        greeted, greetingRejected, loginAccepted, loginRejected,
        connectionLost,  // also by a stop or the time-out
    };
    // clang-format on
    virtual void tell(Event event, std::string_view reply) = 0;  // with the server's last reply

    // Connects and hears the greeting. Later connections repeat only what worked for the first. Where TLS is required
    // it answers true only under TLS with a server whose certificate is trusted and bears its name. After a refusal
    // the connection may still stand.
    [[nodiscard]] bool open();
    [[nodiscard]] bool login();

    enum class Answer { none, refused, accepted };
    Answer ask(std::string_view command);
    const std::string& reply() const { return reply_; }
    // Whether each reply until now has ended in LF alone, which must be allowed.
    bool speaksInBareLFs() const { return !hasSentCRLF_; }
    [[nodiscard]] bool readLine(std::string& line);  // of an answer that has several
    bool quit();  // true: what was deleted is gone

private:
    enum class Protection { unknown, fromTheStart, bySTLS, none };
    bool isTLSRequired() const { return mailbox_.useSSL && mailbox_.requireSSL; }
    bool connectToServer(Event success, Event failure);
    bool reconnect() { return connectToServer(Event::reconnected, Event::reconnectionFailed); }
    bool protect(Event starting, Event success, Event failure);
    bool hearGreeting();
    bool askForTLS();
    Answer readAnswer();
    bool lost();  // always false
    void note(Event event) { tell(event, reply_); }

    const POP3RetrConnection mailbox_;
    Protection protection_ = Protection::unknown;
    std::string reply_;
    bool hasSentCRLF_ = false;
};

}  // namespace ovx
