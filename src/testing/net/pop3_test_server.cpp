/*
 * Plays a POP3 mailbox for one visitor at a time on a thread of its own. talk() notes each
 * command, has replyTo() build the answer, lets the test's script change it and sends it. The lock
 * is released before the script runs and before anything is sent, so a script may call the
 * server's public methods and a slow client doesn't block the test. DELE only marks messages; they
 * go at QUIT.
 */
#include "testing/net/pop3_test_server.h"

#include <ranges>
#include <stdexcept>
#include <utility>

#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::string_view greeting = "(connection)";
}

POP3TestServer::POP3TestServer() {
    if (!listener_.listenOn(0, IPAddress("127.0.0.1"))) throw std::runtime_error("no port for the test's mailbox");
    thread_ = std::thread([this] { serve(); });
}
POP3TestServer::~POP3TestServer() {
    // The signal also reaches the visitor's line through setStop(), so the join needn't wait for a
    // client to leave.
    stop_.set();
    thread_.join();
}

void POP3TestServer::add(std::string id, std::string text) {
    std::scoped_lock hold(lock_);
    messages_.push_back({std::move(id), std::move(text)});
}
std::vector<std::string> POP3TestServer::ids() const {
    std::scoped_lock hold(lock_);
    std::vector<std::string> all;
    for (const Message& message : messages_) all.push_back(message.id);
    return all;
}
void POP3TestServer::setCertificate(std::string_view certificateFile, std::string_view keyFile, bool fromTheStart) {
    std::scoped_lock hold(lock_);
    certificate_ = certificateFile;
    key_ = keyFile;
    isImplicitTLS_ = fromTheStart;
}
void POP3TestServer::setScript(Script script) {
    std::scoped_lock hold(lock_);
    script_ = std::move(script);
}
std::string POP3TestServer::takeTalk() {
    std::scoped_lock hold(lock_);
    return std::exchange(talk_, {});
}

void POP3TestServer::serve() {
    while (!stop_.wait(std::chrono::milliseconds(0))) {
        SocketWait visit;
        visit.add(listener_);
        visit.add(stop_);
        (void)visit.wait();
        TCPCommand line;
        line.setStop(&stop_);
        // When the stop signal ended the wait, no visitor is there, and the loop's condition then
        // ends the thread.
        if (!listener_.accept(line)) continue;
        talk(line);
        line.shutdownAndClose();
    }
}

void POP3TestServer::talk(TCPCommand& line) {
    // The greeting is treated as the answer to a first command, so scripts can change it like the
    // others.
    std::string command(greeting);
    do {
        std::unique_lock hold(lock_);
        if (command.empty() || !std::isprint(static_cast<unsigned char>(command[0])))
            return;  // a handshake unasked for
        // Notes the part before the first space: "UIDL" and then "RETR 1" give "UIDL|RETR".
        talk_.append(talk_.empty() ? "" : "|").append(command, 0, command.find(' '));
        std::string reply = replyTo(command);
        const Script script = script_;
        const bool startsWithTLS = command == greeting && isImplicitTLS_;
        hold.unlock();

        // With TLS from the start the handshake must come before the greeting is sent.
        if (startsWithTLS && !startTLS(line)) return;
        if (script) script(command, reply);
        const bool isLast = reply.ends_with('!');
        if (isLast) reply.pop_back();
        // Done before the answer is sent, so a client that has heard it finds the messages gone.
        // If a script empties the reply, they stay.
        if (command == "QUIT" && !reply.empty()) removeDeleted();
        if (!line.send(reply) || isLast || command == "QUIT") return;
        // The client begins its handshake once it has read the "+OK", so that goes out in the
        // clear first.
        if (command == "STLS" && reply.starts_with('+') && !startTLS(line)) return;
    } while (line.receiveLine(command, 1000, std::chrono::minutes(1)));
}

std::string POP3TestServer::replyTo(std::string_view command) {
    std::string reply = "+OK\r\n";
    if (command == "LIST" || command == "UIDL") {
        for (std::size_t i = 0; i < messages_.size(); ++i)
            reply.append(std::to_string(i + 1))
                .append(" ")
                .append(command == "LIST" ? std::to_string(messages_[i].text.size()) : messages_[i].id)
                .append("\r\n");
        return reply + ".\r\n";
    }
    if (command.starts_with("RETR ") || command.starts_with("DELE ") || command.starts_with("UIDL ")) {
        // Messages are numbered from 1. The number 0 wraps around to the largest value, which the
        // next check refuses.
        const std::size_t place = std::size_t(textToULong(command.substr(5))) - 1;
        if (place >= messages_.size() || deleted_.contains(place)) return "-ERR no such message\r\n";
        if (command.starts_with("UIDL")) return "+OK " + std::to_string(place + 1) + " " + messages_[place].id + "\r\n";
        if (command.starts_with("RETR")) return reply + messages_[place].text + ".\r\n";
        // The message stays in the list until QUIT, so the numbers of the others don't shift
        // during the visit.
        deleted_.insert(place);
    }
    if (command == "STLS" && certificate_.empty()) return "-ERR what?\r\n";
    // A new visit forgets the marks of an earlier one that ended without QUIT.
    if (command == greeting) deleted_.clear();
    return reply;
}
void POP3TestServer::removeDeleted() {
    std::scoped_lock hold(lock_);
    // Goes from the back, so that the places still to be erased stay right: for 0 and 2, first 2
    // and then 0.
    for (const std::size_t place : std::views::reverse(deleted_))
        messages_.erase(messages_.begin() + std::ptrdiff_t(place));
}

bool POP3TestServer::startTLS(TCPCommand& line) {
    std::unique_lock hold(lock_);
    // Copied, so that the lock isn't held during the handshake.
    const std::string certificate = certificate_, key = key_;
    hold.unlock();
    if (!line.startServerTLS(certificate, key)) return false;
    hold.lock();
    talk_ += "|(TLS)";
    return true;
}

}  // namespace ovx
