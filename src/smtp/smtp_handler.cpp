#include "smtp/smtp_handler.h"

#include "core/catalogue/message_store.h"
#include "message/email_troubles.h"
#include "net/dns/dns_resolver.h"
#include "service/mail_send_usage.h"
namespace ovx {
namespace {
constexpr std::size_t longestLine = 51200;
}

std::shared_ptr<ServiceListeningHandler> SMTP::createHandler(ServiceListeningHandler::Connection connection) {
    return std::make_shared<SMTPHandler>(std::move(connection), settings().get(), shared_);
}

SMTPHandler::SMTPHandler(Connection connection, std::shared_ptr<const SMTPSettings> settings, SMTP::Shared& shared)
    : ServiceListeningHandler(std::move(connection), longestLine),
      settings_(std::move(settings)),
      general_(systems().general.get()),
      shared_(shared),
      accounts_(*systems().accounts),
      serverHost_(general_->primaryDomain.empty() ? localIp().toString() : std::string(general_->primaryDomain)),
      client_({.systems = systems(),
               .settings = settings_->spam,
               .memory = shared,
               .log = log(),
               .stop = stopSignal(),
               .remote = remoteIp(),
               .local = localIp(),
               .serverHost = serverHost_,
               .administrator = general_->adminEmail}) {}
SMTPHandler::~SMTPHandler() = default;

// Recipients may come before their sender, whom another MAIL replaces. RFC 5321 4.1.4 refuses both; scripts do it, and
// whoever comes last is judged with all of them.
const SMTPHandler::Command SMTPHandler::commands[] = {
    {"starttls", false, &SMTPHandler::answerStartTLS}, {"helo ", false, &SMTPHandler::answerHelo},
    {"ehlo ", false, &SMTPHandler::answerEhlo},        {"auth ", false, &SMTPHandler::answerAuth},
    {"rset", true, &SMTPHandler::answerRset},          {"noop", false, &SMTPHandler::answerNoop},
    {"mail ", true, &SMTPHandler::answerMail},         {"rcpt ", true, &SMTPHandler::answerRcpt},
    {"data", true, &SMTPHandler::answerData},          {"quit", false, &SMTPHandler::answerQuit},
};

void SMTPHandler::handleLine(const std::string& line) {
    if (state_ == State::authExchange) return continueAuth(line);
    if (state_ == State::receivingData) return handleDataLine(line);
    if (state_ == State::ready && !email_) return replyNoResources();
    if (vainCommands_ >= mostVainCommands) {
        reply("421 Connection closing, too many commands that led nowhere.");
        return closeConnection();
    }
    for (const Command& command : commands) {
        if (!startsWithNoCase(line, command.word)) continue;
        if (command.afterHello && state_ == State::waitHello)
            return reply("503 Incorrect state, please say HELO or EHLO first.");
        return (this->*command.answer)(line);
    }
    reply("500 Unknown Command.");
}

// --- The connection

void SMTPHandler::onAccepted() {
    resetSession();
    updateRelayPermission();
    client_.checkAddress();
}

bool SMTPHandler::isIpAllowed() { return ServiceListeningHandler::isIpAllowed() && !client_.isBlocked(); }

void SMTPHandler::replyIpBlocked() { reply("421 Connection refused, your IP is blocked."); }
void SMTPHandler::replyTooManyConnections() {
    reply("421 Connection refused, too many connections at the moment. Please try again later.");
}
void SMTPHandler::sendClosing() {
    if (state_ == State::receivingData && !email_->whyNotWritten())  // else the log knows already
        log().logResult("Complete Email Transaction",
                        "The connection ended before the mail did: <CRLF>.<CRLF> is missing.", false);
    if (isConnected()) sendLine("421 Connection closing due to timeout or forced shutdown.");
}

void SMTPHandler::sendGreeting() {
    client_.delayGreeting();
    reply("220 " + serverHost_ + " ESMTP (" + systems().messages.getFullServerName() + ")");
}

// An initial response of AUTH holds the password, also where the blanks make the command an unknown one.
std::string SMTPHandler::textForLog(const std::string& line) const {
    const bool isAuth = state_ != State::receivingData && startsWithNoCase(trimLeft(line), "auth");
    return isAuth ? keepWords(line, 2) : ServiceListeningHandler::textForLog(line);
}

void SMTPHandler::reply(std::string_view text) {
    if (text.starts_with('4') || text.starts_with('5')) ++vainCommands_;
    queueLine(withoutLineBreaks(text));
}
void SMTPHandler::reply(std::string_view text, const EmailAddress& address) {
    reply(std::string(text) + " <" + address.getAddress() + ">");
}

void SMTPHandler::replyNoResources() {
    reply("421 Server resource error, unable to allocate resources.");
    closeConnection();
}

// --- The commands of a session

// Another greeting leaves the mail as it is, where RFC 5321 4.1.4 drops it: some programs greet again once they have
// logged in.
void SMTPHandler::answerHello(const std::string& line, bool extended) {
    sender_.reset();  // he was judged with the name that the client had before
    heloHost_ = trim(controlCharactersToBlanks(std::string_view(line).substr(5)));
    if (state_ == State::waitHello) {
        if (!startTransaction()) return replyNoResources();
        state_ = State::ready;
        usedEhlo_ = extended;
        if (popBeforeSMTP_) log().logResult("POP Before SMTP", loginAddress_.getAddress(), true);
    } else {
        ++vainCommands_;
    }
    log().logResult("Received Hello", "Host=" + heloHost_, true);
    if (!client_.admitsHost(*email_, heloHost_)) {
        reply("421 Connection refused, host blocked.");
        return closeConnection();
    }

    if (!extended) return reply("250 " + serverHost_);
    reply("250-" + serverHost_);
    reply("250-PIPELINING");
    reply("250-8BITMIME");
    if (!settings_->useDisableAuthReporting) reply("250-AUTH PLAIN LOGIN CRAM-MD5 CRAM-SHA1");
    if (!isTLSActive() && isStartTLSAllowed()) reply("250-STARTTLS");
    reply("250 OK");
}

void SMTPHandler::answerRset(const std::string&) {
    ++vainCommands_;
    email_->clearRecipients();
    email_->setEnvelopeSender({});
    sender_.reset();
    log().logResult("Reset Transaction States", {}, true);
    reply("250 Reset transaction states.");
}

void SMTPHandler::answerNoop(const std::string& line) {
    ++vainCommands_;
    reply("250 " + (line.ends_with(systems().selfQuestion) ? systems().selfAnswer : "Noop OK."));
}

void SMTPHandler::answerQuit(const std::string&) {
    reply("221 Thank you and good bye.");
    closeConnection();
}

// As at the start of the connection: nobody has greeted or logged in.
void SMTPHandler::resetSession() {
    endTransaction();
    heloHost_.clear();
    usedEhlo_ = relayAllowed_ = authenticated_ = accountLogin_ = popBeforeSMTP_ = false;
    loginAddress_.clear();
    sendLimits_ = {};
    if (const auto login = shared_.popBeforeSMTP.lookup(remoteIp())) popBeforeSMTP_ = bool(takeAccount(*login, true));
    state_ = State::waitHello;
}

bool SMTPHandler::startTransaction() {
    endTransaction();  // before the next one: their number is limited
    email_ = createEmail(relayAllowed_, remoteIp());
    if (!email_) {
        log().logResult("Allocate Resources", whyNoEmailIsMade().text(), false);
        return false;
    }
    email_->setSMTPFromHost(heloHost_);
    if (accountLogin_) email_->setLogin(loginAddress_);
    return true;
}

void SMTPHandler::endTransaction() {
    text_.reset();
    sender_.reset();
    email_.reset();
}

bool SMTPHandler::mayRelay() const {
    const auto isOn = [&](const IPGate& list) {
        return list.matchesIP(systems().dns, remoteIp(), localIp(), GatePurpose::allows);
    };
    const bool isLocal = remoteIp() == localIp();
    if (settings_->useRelaySafeIPs &&
        ((settings_->useRelaySafeIPsAreLocal && isLocal) || isOn(settings_->relaySafeIPs)))
        return true;
    if (settings_->useRestrictRelayToIPs &&
        ((settings_->useRestrictRelayBlockLocal && isLocal) || !isOn(settings_->restrictRelayToIPs)))
        return false;
    return !settings_->useSmtpAuth || authenticated_ || popBeforeSMTP_;
}

void SMTPHandler::updateRelayPermission() {
    relayAllowed_ = mayRelay();
    if (!email_) return;
    email_->setSenderTrusted(relayAllowed_);
    if (accountLogin_) email_->setLogin(loginAddress_);
}

}  // namespace ovx
