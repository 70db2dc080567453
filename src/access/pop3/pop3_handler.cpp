#include "access/pop3/pop3_handler.h"

#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::size_t longestLine = 1024;
}

POP3::POP3(GenSystems& systems, LoginWitness& logins, RetrievalTrigger& retrievals)
    : WithSettings({"pop3", "POP3", MessageId::pop3SettingsNotLoaded, MessageId::pop3SettingsNotSaved}, systems,
                   MessageId::pop3PortNotOpened),
      shared_{logins, retrievals} {}

std::shared_ptr<ServiceListeningHandler> POP3::createHandler(ServiceListeningHandler::Connection connection) {
    return std::make_shared<POP3Handler>(std::move(connection), shared_);
}

POP3Handler::POP3Handler(Connection connection, POP3::Shared& shared)
    : ServiceListeningHandler(std::move(connection), longestLine), shared_(shared) {}
POP3Handler::~POP3Handler() {
    if (isLoggedIn()) account_->unwatch(wakeUp());
}

const POP3Handler::Command POP3Handler::commands[] = {
    {"QUIT", When::always, &POP3Handler::handleQuit},      {"CAPA", When::always, &POP3Handler::handleCapa},
    {"STLS", When::beforeLogin, &POP3Handler::handleStls}, {"STAT", When::afterLogin, &POP3Handler::handleStat},
    {"LIST", When::afterLogin, &POP3Handler::handleList},  {"UIDL", When::afterLogin, &POP3Handler::handleUidl},
    {"RSET", When::afterLogin, &POP3Handler::handleRset},  {"NOOP", When::afterLogin, &POP3Handler::handleNoop},
    {"HELP", When::afterLogin, &POP3Handler::handleHelp},
};
const POP3Handler::LoginCommand POP3Handler::loginCommands[] = {
    {"USER", &POP3Handler::handleUser},
    {"PASS", &POP3Handler::handlePass},
    {"AUTH", &POP3Handler::handleAuth},
    {"APOP", &POP3Handler::handleApop},
};
const POP3Handler::MailCommand POP3Handler::mailCommands[] = {
    {"LIST", "List Inbox Contents", " is deleted.", &POP3Handler::handleListOne},
    {"UIDL", "List Inbox UIDL Contents", " is deleted.", &POP3Handler::handleUidlOne},
    {"RETR", "Retrieve Email", " is deleted.", &POP3Handler::handleRetr},
    {"DELE", "Set Email Deleted Flag", " already deleted.", &POP3Handler::handleDele},
};

void POP3Handler::handleLine(const std::string& line) {
    if (isAuthInProgress()) return continueAuth(line);
    if (line.size() < 4) return reply("-ERR Bad command.");
    const When now = isLoggedIn() ? When::afterLogin : When::beforeLogin;
    for (const Command& command : commands)
        if (equalsNoCase(line, command.word) && (command.when == When::always || command.when == now))
            return (this->*command.answer)();
    if (isLoggedIn()) {
        if (!handleMailCommand(line)) reply("-ERR Bad command.");
        return;
    }
    for (const LoginCommand& command : loginCommands) {
        if (line.size() <= 5 || !startsWithNoCase(line, command.word)) continue;
        if (!systems().accounts->areUsersLoaded()) return reply(serverError);  // nobody's password is known yet
        return (this->*command.answer)(line.substr(5));
    }
    reply("-ERR Bad command, please send the USER command.");
}

bool POP3Handler::handleMailCommand(std::string_view line) {
    if (line.size() <= 5) return false;
    if (const std::string_view number = line.substr(5); isAllDigits(number)) {
        for (const MailCommand& command : mailCommands) {
            if (!startsWithNoCase(line, command.word)) continue;
            if (const auto mail = findMail(number, command.action, command.whenDeleted))
                (this->*command.answer)(*mail, intToString(textToInt(number)));
            return true;
        }
    }
    if (!startsWithNoCase(line, "TOP")) return false;
    const std::string_view numbers = line.substr(4);
    const auto blank = numbers.find(' ');
    if (blank == numbers.npos || blank + 1 == numbers.size()) return false;
    const std::string_view number = numbers.substr(0, blank), count = numbers.substr(blank + 1);
    if (!isAllDigits(number) || !isAllDigits(count)) return false;
    if (const auto mail = findMail(number, "Retrieve Email", " is deleted.")) sendMessage(*mail, textToInt(count));
    return true;
}

// --- The connection

void POP3Handler::replyIpBlocked() { reply("-ERR IP Address blocked by POP3 server."); }
void POP3Handler::replyTooManyConnections() {
    reply("-ERR Too many connections at the moment. Please try again later.");
}
void POP3Handler::sendClosing() {
    if (isConnected()) sendLine("-ERR Connection closing due to timeout or forced closure.");
}

void POP3Handler::sendGreeting() {
    const std::string domain = systems().general.get()->primaryDomain;
    challenge_ = makeChallenge();
    reply("+OK Welcome to " + (domain.empty() ? localIp().toString() : domain) + ", with " +
          systems().messages.getFullServerName() + " " + challenge_);
}

// Who must not use the account any more, or when it is gone, goes at once.
void POP3Handler::onTick() {
    if (!isLoggedIn()) return;
    const Status allowed = login_->check();
    if (allowed) return;
    reply("-ERR Connection Closing: " + systems().messages.getText(allowed.error()));
    closeConnection();
}

std::string POP3Handler::textForLog(const std::string& line) const {
    if (isAuthInProgress()) return ServiceListeningHandler::textForLog(line);
    if (startsWithNoCase(line, "PASS")) return "PASS ***";  // whatever stands between it and the password
    const bool isLogin = startsWithNoCase(line, "APOP") || startsWithNoCase(line, "AUTH");
    return isLogin ? keepWords(line, 2) : line;
}

// --- Commands of any time

void POP3Handler::handleCapa() {
    for (const auto* line :
         {"+OK Capability list follows", "USER", "UIDL", "TOP", "SASL PLAIN CRAM-MD5 CRAM-SHA1", "PIPELINING"})
        reply(line);
    if (!isTLSActive() && isStartTLSAllowed()) reply("STLS");
    reply(".");
}

void POP3Handler::handleStls() {
    if (isTLSActive()) return reply("-ERR SSL/TLS already initialised.");
    if (!settings()->useSSLExplicit) return reply("-ERR TLS is not currently enabled.");
    sendCommand("+OK Begin TLS negotiation now.");
    userName_.clear();  // what was said in the clear counts no more (RFC 2595 4)
    const bool started = startTLS();
    log().logResult("Start TLS", getTLSFailure(), started);
    if (!started) closeConnection();
}

void POP3Handler::handleQuit() {
    std::string answer = "+OK Thanks for visiting.";
    if (isLoggedIn()) {
        const MailChange change = account_->deleteListedEmails(client, inbox_, true);
        const std::string details = "Deleted " + uintToString(change.uids.size()) + " emails.";
        if (change) {
            log().logResult("Quit (Purge Flagged Emails)", details, true);
        } else {
            log().logError("Quit (Purge Flagged Emails)", details, change.status);
            answer = "-ERR Server Error: " + systems().messages.getText(change.error());
        }
    }
    reply(answer);
    closeConnection();
}

}  // namespace ovx
