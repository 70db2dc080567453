/*
 * Plays an SMTP server with one thread that accepts and one more for each visitor. talk() notes
 * every command and reply() chooses the answer, from the test's scripts or else from usualReply().
 * The answer then steers the conversation: 354 makes it read a mail, 334 makes the next line
 * credentials, and 220 to STARTTLS begins the handshake. Scripts, notes and mails are shared by
 * all visitors under lock_.
 */
#include "testing/net/smtp_test_server.h"

#include <stdexcept>
#include <utility>

#include "core/text/strings.h"
#include "platform/random.h"
namespace ovx {
namespace {
constexpr auto commandPatience = std::chrono::minutes(1);
constexpr std::size_t longestLine = 100000;

std::string_view usualReply(std::string_view command) {
    static constexpr std::pair<std::string_view, std::string_view> replies[] = {
        {SMTPTestServer::connection, "220 ready"},
        {SMTPTestServer::credentials, "235 welcome"},
        {"EHLO", "250-at your service\r\n250 STARTTLS"},
        {"STARTTLS", "220 go ahead"},
        {"AUTH", "334 "},
        {"DATA", "354 go ahead"},
        {"QUIT", "221 bye!"},
    };
    // Commands are matched by their start, so "EHLO host" finds "EHLO". Those not in the table,
    // such as MAIL and RCPT, get "250 OK". The "!" after "221 bye" makes reply() hang up.
    for (const auto& [start, text] : replies)
        if (command.starts_with(start)) return text;
    return "250 OK";
}

// At all addresses, since further servers of a test have the same one there; and below those of outgoing connections.
std::uint16_t findFreePort() {
    constexpr std::uint16_t first = 12'000, last = 32'767;
    for (int tries = 0; tries < 1000; ++tries) {
        // Gives ports from 12000 to 32767, both included. The trial socket closes on return, which
        // leaves the port free for the server.
        const auto port = std::uint16_t(first + platform::randomBelow(last - first + 1));
        if (TCPSocket everywhere; everywhere.listenOn(port, IPAddress("0.0.0.0"))) return port;
    }
    return 0;
}
}  // namespace

SMTPTestServer::SMTPTestServer(std::string_view address, std::uint16_t port) {
    if (port == 0) port = findFreePort();
    if (!listener_.listenOn(port, IPAddress(address))) throw std::runtime_error("no port for the test's mail server");
    thread_ = std::thread([this] { serve(); });
}
SMTPTestServer::~SMTPTestServer() {
    // The accepting thread is joined first, so nothing adds to or removes from the visitors while
    // their threads are joined.
    stop_.set();
    thread_.join();
    for (Visitor& visitor : visitors_) visitor.thread.join();
}

void SMTPTestServer::answer(std::string_view command, std::vector<std::string> replies) {
    std::scoped_lock hold(lock_);
    // Replaces an earlier script for the same start of a command.
    scripts_[std::string(command)] = {std::move(replies)};
}
void SMTPTestServer::setCertificate(std::string_view certificateFile, std::string_view keyFile, bool fromTheStart) {
    std::scoped_lock hold(lock_);
    certificate_ = certificateFile;
    key_ = keyFile;
    isImplicitTLS_ = fromTheStart;
}
std::vector<std::string> SMTPTestServer::takeCommands() {
    std::scoped_lock hold(lock_);
    return std::exchange(commands_, {});
}
std::vector<std::string> SMTPTestServer::takeMails() {
    std::scoped_lock hold(lock_);
    return std::exchange(mails_, {});
}
void SMTPTestServer::reset() {
    std::scoped_lock hold(lock_);
    scripts_.clear();
    commands_.clear();
    mails_.clear();
    certificate_.clear();
    key_.clear();
    isImplicitTLS_ = false;
}
void SMTPTestServer::note(std::string text) {
    std::scoped_lock hold(lock_);
    commands_.push_back(std::move(text));
}

void SMTPTestServer::serve() {
    while (!stop_.wait(std::chrono::milliseconds(0))) {
        SocketWait visit;
        visit.add(listener_);
        visit.add(stop_);
        (void)visit.wait();
        // Placed in the list before the accept, because its thread will keep a reference to it.
        // List elements don't move when others come or go.
        Visitor& visitor = visitors_.emplace_back();
        visitor.line.setStop(&stop_);
        if (!listener_.accept(visitor.line)) {
            visitors_.pop_back();
            continue;
        }
        visitor.thread = std::thread([this, &visitor] {
            talk(visitor.line);
            visitor.line.shutdownAndClose();
            // Set last, so a join of a visitor that is gone has next to nothing to wait for.
            visitor.isGone = true;
        });
        // Visitors that are gone are cleared away when another one arrives; the destructor joins
        // the rest.
        visitors_.remove_if([](Visitor& known) {
            const bool isGone = known.isGone;
            if (isGone) known.thread.join();
            return isGone;
        });
    }
}

void SMTPTestServer::talk(TCPCommand& line) {
    note(std::string(connection) + ' ' + line.getRemoteIp().toString());
    bool fromTheStart;
    {
        std::scoped_lock hold(lock_);
        fromTheStart = isImplicitTLS_;
    }
    if (fromTheStart && !startTLS(line)) return;
    std::string command, said;
    bool goesOn = reply(line, connection, said);
    while (goesOn && line.receiveLine(command, longestLine, commandPatience)) {
        note(command);
        // The line after a 334 is encoded text that could begin like anything, so it is looked up
        // under `credentials`. The choice uses the previous reply, before reply() overwrites
        // `said`.
        goesOn = reply(line, said.starts_with("334") ? credentials : std::string_view(command), said);
        // A mail takes two replies: the 354 before its lines and one, looked up under `mail`,
        // after the closing dot.
        if (goesOn && said.starts_with("354")) goesOn = takeMail(line) && reply(line, mail, said);
        if (goesOn && command == "STARTTLS" && said.starts_with("220")) goesOn = startTLS(line);
    }
}

bool SMTPTestServer::reply(TCPCommand& line, std::string_view command, std::string& said) {
    said = usualReply(command);
    {
        std::scoped_lock hold(lock_);
        Script* closest = nullptr;
        std::size_t length = 0;
        // The longest matching start wins, so a script for "RCPT TO:<a" goes before one for
        // "RCPT".
        for (auto& [start, script] : scripts_)
            if (command.starts_with(start) && start.size() > length) closest = &script, length = start.size();
        if (closest) said = closest->replies[closest->next];
        // The last reply is repeated from then on: with "450 later" and "250 OK" the first command
        // gets 450 and all later ones 250. The position is kept across connections.
        if (closest && closest->next + 1 < closest->replies.size()) ++closest->next;
    }
    const bool isLast = said.ends_with('!');
    if (isLast) said.pop_back();
    // An empty reply sends nothing and the conversation goes on, while "!" alone hangs up without
    // a word.
    return (said.empty() || line.send(said + "\r\n")) && !isLast;
}

bool SMTPTestServer::takeMail(TCPCommand& line) {
    std::string text, part;
    while (line.receiveLine(part, longestLine, commandPatience)) {
        // Only the closing dot stores the mail; if the connection breaks before it, the text is
        // dropped. Lines are kept as they travelled, so doubled dots stay doubled.
        if (part == ".") {
            std::scoped_lock hold(lock_);
            mails_.push_back(std::move(text));
            return true;
        }
        text += part + "\r\n";
    }
    return false;
}

bool SMTPTestServer::startTLS(TCPCommand& line) {
    std::string certificate, key;
    {
        // The lock covers just the copying, so a slow handshake doesn't hold up the test or other
        // visitors.
        std::scoped_lock hold(lock_);
        certificate = certificate_;
        key = key_;
    }
    if (!line.startServerTLS(certificate, key)) return false;
    note("(TLS)");
    return true;
}

}  // namespace ovx
