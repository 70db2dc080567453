#include "retrieval/pop3_client.h"
namespace ovx {

// Nothing in the record says which kind of TLS a port speaks: the first connection tries both.
bool POP3Client::open() {
    if (!connectToServer(Event::connected, Event::connectionFailed)) return false;
    if (!mailbox_.useSSL) protection_ = Protection::none;
    if (protection_ == Protection::unknown || protection_ == Protection::fromTheStart) {
        if (protect(Event::startingSSL, Event::sslStarted, Event::sslFailed)) {
            protection_ = Protection::fromTheStart;
        } else {
            const bool speaksSSL = protection_ == Protection::fromTheStart || wasCertificateRefused();
            if ((speaksSSL && isTLSRequired()) || shouldStop() || !reconnect()) return false;
            protection_ = speaksSSL ? Protection::none : Protection::bySTLS;
        }
    }
    return hearGreeting() && (protection_ != Protection::bySTLS || askForTLS());
}

bool POP3Client::askForTLS() {
    const Answer answer = ask("STLS");
    if (answer == Answer::none) return false;
    if (answer == Answer::refused)
        note(Event::tlsNotOffered);
    else if (protect(Event::startingTLS, Event::tlsStarted, Event::tlsFailed))
        return true;
    if (isTLSRequired() || shouldStop()) return false;
    protection_ = Protection::none;  // it was only a wish, and the password goes in the clear
    return answer == Answer::refused || (reconnect() && hearGreeting());
}

bool POP3Client::connectToServer(Event success, Event failure) {
    const bool isThere = connect(mailbox_.host.str(), std::uint16_t(mailbox_.port));
    note(isThere ? success : failure);
    return isThere;
}

bool POP3Client::protect(Event starting, Event success, Event failure) {
    note(starting);
    const bool isStarted = startTLS(mailbox_.host.str(), isTLSRequired() ? TLSPeer::verified : TLSPeer::anybody);
    note(isStarted ? success : failure);
    return isStarted;
}

bool POP3Client::hearGreeting() {
    const Answer greeting = readAnswer();
    if (greeting == Answer::refused) note(Event::greetingRejected);
    if (greeting == Answer::accepted) note(Event::greeted);
    return greeting == Answer::accepted;
}

bool POP3Client::login() {
    Answer answer = ask("USER " + mailbox_.user.str());
    if (answer == Answer::accepted) {
        if (!sendSecretLine("PASS ", mailbox_.password.str())) return lost();
        answer = readAnswer();
    }
    if (answer != Answer::none) note(answer == Answer::accepted ? Event::loginAccepted : Event::loginRejected);
    return answer == Answer::accepted;
}

bool POP3Client::quit() {
    const Answer answer = ask("QUIT");
    if (answer != Answer::none) disconnect();
    return answer == Answer::accepted;
}

POP3Client::Answer POP3Client::ask(std::string_view command) {
    return sendLine(command) || lost() ? readAnswer() : Answer::none;
}

POP3Client::Answer POP3Client::readAnswer() {
    if (!readLine(reply_)) return Answer::none;
    hasSentCRLF_ = hasSentCRLF_ || !hasBareLfEnd();
    return reply_.starts_with('+') ? Answer::accepted : Answer::refused;
}

bool POP3Client::readLine(std::string& line) { return receiveLine(line) || lost(); }

bool POP3Client::lost() {
    disconnect();
    note(Event::connectionLost);
    return false;
}

}  // namespace ovx
