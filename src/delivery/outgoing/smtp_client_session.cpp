#include "delivery/outgoing/smtp_client_session.h"

#include <algorithm>

#include "core/catalogue/message_store.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "net/local_address.h"
namespace ovx {
namespace {
using Verdict = RecipientOutcome::Verdict;

constexpr unsigned mostReplyLines = 200;
constexpr std::chrono::seconds goodbyeLimit(5);
constexpr std::string_view cannotConnect = "Unable to connect to the destination SMTP.";
constexpr std::string_view cannotProtect = "Unable to start SSL or TLS with the destination SMTP.";
constexpr std::string_view bodyFailed = "Email data transfer failed.";
constexpr std::string_view badCredentials = "SMTP Auth login details were not accepted by the destination SMTP.";

std::string addressLiteral(const IPAddress& address) {
    return (address.isIPv4() ? "[" : "[IPv6:") + address.toString() + "]";
}
// Whoever has said at which addresses the server is reached has named those after it, too. One that was `chosen` for
// outgoing mail comes first; but an IPv4 address says nothing about IPv6.
std::string findOwnAddress(const std::string& chosen, const MailServerSettings& general, const IPAddress& remote) {
    IPAddress address;
    if (!chosen.empty() && (!address.parse(chosen) || address.family() == remote.family())) return chosen;
    const auto own = general.useBindIPs ? chooseLocalAddress(general.bindIPs, remote) : std::nullopt;
    return own ? own->toString() : std::string();
}
}  // namespace

OutMailSend::Session::Session(OutMailSend& send, Errand& errand, std::string_view host, const IPAddress& address,
                              int port)
    : send_(send),
      errand_(errand),
      route_(errand.route),
      host_(host),
      address_(address.toString()),
      localIp_(findOwnAddress(errand.localIp, *send.systems().general.get(), address)),
      plainPort_(port),
      isForFirstServer_(send.bringsMail() && errand.domain != "<any>" && send.circumstancesOf(errand).isBackedUp),
      port_(port) {}

bool OutMailSend::Session::run() {
    errand_.isContinued = false;
    upToData_.emplace(send_, send_.getTimeout());
    if (connect()) converse();
    send_.disconnect();
    return connected_;
}

void OutMailSend::Session::converse() {
    if (!awaitGreeting() || !isElsewhere() || !sayHello()) return;
    if (route_.useSsl && !send_.isTLSActive() && !protect()) return;
    if (route_.usesAuth() && !logIn()) return;
    transferMail();
}

// --- The way in

bool OutMailSend::Session::connect() {
    if (route_.useSsl && route_.useImplicitSsl && connectWithTLS()) return true;
    port_ = plainPort_;
    if (send_.connect(address_, std::uint16_t(port_), localIp_)) {
        connected_ = true;
        log("Connection accepted.", true);
        return true;
    }
    if (!localIp_.empty() && send_.bindFailed()) {
        log("Connection failed, unable to bind to local IP '" + localIp_ + "'.");
        return fail("Unable to connect to the destination SMTP due to a server IP binding error.");
    }
    log("Connection failed.");
    return fail(cannotConnect);
}

bool OutMailSend::Session::connectWithTLS() {
    port_ = route_.implicitSslPort;
    if (!send_.connect(address_, std::uint16_t(port_), localIp_)) return false;
    connected_ = true;
    log("Connection accepted.", true);
    log("Starting SSL.", true);
    if (send_.startTLS(host_, peer())) {
        log("SSL started.", true);
        return true;
    }
    log(withCause("Connection closed, failed to start SSL.", send_.getTLSFailure()));
    return false;
}

bool OutMailSend::Session::awaitGreeting() { return awaitReply() && (code_ == 220 || reject()); }

// A router may lead back to this server by an address that it does not know for its own. The mail would only come in
// again, round and round. The greeting says who is worth the question.
bool OutMailSend::Session::isElsewhere() {
    const GenSystems& own = send_.systems();
    if (reply_.find(own.messages.getFullServerName()) == std::string::npos) return true;
    if (!say("NOOP " + own.selfQuestion)) return false;
    if (reply_ != "250 " + own.selfAnswer) return true;
    errand_.leadsHere = true;
    log("This is the server itself.");
    // What is wrong with the others says more.
    send_.note(errand_, errand_.recipients, batchStart_, {Verdict::untried, leadsBack, host_});
    return false;
}

bool OutMailSend::Session::sayHello() {
    const std::string name = send_.heloName().empty() ? addressLiteral(send_.getLocalIp()) : send_.heloName();
    if (!say("EHLO " + name)) return false;
    if (isAccepted()) return true;
    if (route_.usesAuth()) {
        log("Server does not support ESMTP (required for SMTP Auth).");
        return fail("ESMTP (required for SMTP Authentication) is not supported by the destination SMTP.");
    }
    return say("HELO " + name) && (isAccepted() || reject());
}

bool OutMailSend::Session::protect() {
    if (!say("STARTTLS")) return false;
    if (code_ != 220) {
        if (!route_.requiresTLS()) return true;
        log("Server does not support SSL or TLS.");
        return fail(cannotProtect);
    }
    log("Starting TLS.", true);
    if (send_.startTLS(host_, peer())) {
        log("TLS started.", true);
        return sayHello();
    }
    log(withCause("Connection closed, failed to start TLS.", send_.getTLSFailure()));
    return route_.requiresTLS() ? fail(cannotProtect) : reconnectInTheClear();
}

bool OutMailSend::Session::reconnectInTheClear() {
    if (!send_.connect(address_, std::uint16_t(port_), localIp_)) {
        send_.logTransfer(errand_, host_, port_, {}, "Reconnection failed.", false);
        return fail(cannotConnect);
    }
    log("Reconnection accepted.", true);
    return awaitGreeting() && sayHello();
}

bool OutMailSend::Session::logIn() {
    if (!offerCredentials()) return false;
    if (code_ != 235) {
        log("SMTP Auth login details were rejected.");
        return fail(badCredentials);
    }
    log("SMTP Auth login details were accepted.", true);
    return true;
}

// Ends with the server's verdict, or earlier when it asks for nothing.
bool OutMailSend::Session::offerCredentials() {
    const std::string &user = route_.relayUser, &password = route_.relayPass.text;
    const auto answer = [&](const std::string& secret) {
        return (send_.sendSecretLine("", base64Encode(secret)) || lose()) && awaitReply();
    };
    if (!say("AUTH PLAIN")) return false;
    if (code_ == 334) return answer('\0' + user + '\0' + password);
    if (!say("AUTH LOGIN")) return false;
    if (code_ != 334) {
        log("Server does not support SMTP Auth.");
        return fail("SMTP Authentication is not supported by the destination SMTP.");
    }
    return answer(user) && (code_ != 334 || answer(password));
}

// --- The mail

void OutMailSend::Session::transferMail() {
    std::vector<EmailAddress>& recipients = errand_.recipients;
    const std::size_t total = recipients.size();
    // Many servers refuse a mail without a sender that names several, since a notice has but one recipient.
    const bool isForOne = send_.mail().getEnvelope().from.empty();
    const std::size_t most =
        isForOne ? 1 : std::min(std::max(send_.settings().maxRcptPerTransaction, 1u), errand_.mostTogether);
    for (std::size_t next = 0;;) {
        if (!sayToAddress("MAIL FROM:", send_.mail().getEnvelope().from)) return;
        if (!isAccepted()) return void(reject());
        accepted_.clear();
        for (; next < recipients.size() && accepted_.size() < most && !isLate(); ++next) {
            if (!sayToAddress("RCPT TO:", recipients[next])) return endSoonerNextTime(next);
            if (code_ == 421) {  // it speaks of itself
                (void)reject();
                return endSoonerNextTime(next);
            }
            if (isFull()) break;
            judge(recipients[next]);
            if (!send_.bringsMail()) {
                if (!accepted_.empty()) recipients.clear();  // no other host has to be asked
                return sayGoodbye();
            }
        }
        errand_.isContinued &= accepted_.empty() && isTooMany();
        settleRefusals();
        if (accepted_.empty()) return log("All remaining recipients were rejected.");

        if (!say("DATA")) return offerFewerNextTime();
        const bool isTextWanted = code_ == 354;
        if (isTextWanted) {
            upToData_.reset();
            if (FileAccessTxt body; !sendBody(body)) {
                log(withCause(bodyFailed, body.cause()));
                send_.mail().noteAskedLast(accepted_.back());
                return void(fail(bodyFailed));
            }
            if (!awaitReply(true)) return offerFewerNextTime();
        }
        if (isTextWanted && isAccepted()) {
            log("Transaction completed, sent to " + uintToString(accepted_.size()) + " of " + uintToString(total) +
                    " recipients successfully.",
                true);
            send_.noteServed(accepted_);
        } else if (isForOne && code_ != 421 && !isTooLarge()) {  // it is his own word, and the others hear theirs
            log("Transaction rejected with: " + reply_);
            send_.note(errand_, accepted_, 0, refusalOfOne());
            errand_.refusedHere.insert(errand_.refusedHere.end(), accepted_.begin(), accepted_.end());
        } else {
            return refuseTransaction(next);
        }
        complete(next);
        if (next == recipients.size()) return sayGoodbye();
        batchStart_ = next;
        errand_.isContinued = true;  // unless it goes on here: many servers limit what one connection may bring
        upToData_.emplace(send_, send_.getTimeout());
        if (!say("RSET")) return;
        if (!isAccepted()) return void(reject());
    }
}

// Slow servers get the mail for those whom they have accepted in time. The others follow in a transaction of their own,
// and so do those whom a server finds too many for one.
bool OutMailSend::Session::isLate() const { return !accepted_.empty() && upToData_->isHalfOver(); }

void OutMailSend::Session::judge(const EmailAddress& recipient) {
    if (isAccepted()) {
        log("Recipient Accepted: " + recipient.getAddress(), true);
        return accepted_.push_back(recipient);
    }
    const std::string text = "Recipient Rejected: " + recipient.getAddress() + " (" + reply_ + ")";
    RecipientOutcome word = refusalOfOne();
    log(text);
    if (!send_.bringsMail() && !isAboutHim(recipient, reply_)) word.verdict = Verdict::hostRefuses;
    if (!word.isTemporaryReply()) send_.logFailure(errand_, text);
    if (isForFirstServer_ && word.verdict == Verdict::refused)
        refused_.emplace_back(recipient, word);
    else
        send_.mail().note(recipient, word);
}

// A first server that refuses its backup takes the mail once somebody has mended that. Whoever takes the mail for
// others refuses the recipient.
void OutMailSend::Session::settleRefusals() {
    for (const auto& [recipient, word] : std::exchange(refused_, {})) {
        const bool isHis = !accepted_.empty() || isAboutHim(recipient, word.getAnswer());
        send_.mail().note(recipient, isHis ? word : refusalOfBackup(word));
    }
}

// Many servers say only here that they take nothing from this one. The code after the reply's own may tell (RFC 3463);
// where it does not, whoever takes mail for the postmaster means the recipient.
bool OutMailSend::Session::isAboutHim(const EmailAddress& recipient, std::string_view reply) {
    const std::string_view detail = reply.substr(std::min<std::size_t>(reply.size(), 4));
    const bool hasDetail = detail.size() > 4 && (detail[0] == '4' || detail[0] == '5') && detail[1] == '.' &&
                           isAllDigits(detail.substr(2, 1)) && detail[3] == '.';
    const char subject = hasDetail ? detail[2] : '0';
    const bool isAboutSender =
        detail.starts_with("5.1.7") || detail.starts_with("5.1.8") || detail.starts_with("4.1.8");
    if (subject == '1' || subject == '2') return !isAboutSender;
    if (subject == '3' || subject == '5' || subject == '7') return false;
    if (takesPostmaster_) return *takesPostmaster_;
    takesPostmaster_ = false;
    for (const std::string& name : {joinAddress("postmaster", recipient.getDomain()), std::string("postmaster")})
        if (!*takesPostmaster_ && sayToAddress("RCPT TO:", EmailAddress(name))) takesPostmaster_ = isAccepted();
    return *takesPostmaster_;
}

// A message that cannot be read to its end goes without the closing dot, so that the server throws away what it got.
bool OutMailSend::Session::sendBody(FileAccessTxt& body) {
    body.allowBareLF();  // sent as it is, one could pass for a line's end, and the mail's rest for commands
    if (!body.open(send_.mail().getBodyPath())) return false;
    bool hasLines = false;
    for (std::string line; body.readLine(line); hasLines = true) {
        std::ranges::replace(line, '\r', ' ');  // so could a lone CR
        if (line.starts_with('.')) line.insert(0, 1, '.');
        if (!send_.queueLine(line)) return false;
    }
    return hasLines && !body.hasFailed() && send_.queueLine(".", true);
}

void OutMailSend::Session::complete(std::size_t& next) {
    const auto offered = errand_.recipients.begin() + std::ptrdiff_t(next);
    const auto left = std::remove_if(errand_.recipients.begin(), offered, [&](const EmailAddress& recipient) {
        return std::ranges::any_of(accepted_, [&](const auto& served) { return served.isSameAddress(recipient); });
    });
    next = std::size_t(left - errand_.recipients.begin());
    errand_.recipients.erase(left, offered);
    errand_.wasInVain = false;
}

// Many servers hang up at one recipient too many, each time at another one, or at one whom they cannot bear. Whoever
// they had taken gets the mail first, in a transaction that ends before that place; whoever stood there comes last.
void OutMailSend::Session::endSoonerNextTime(std::size_t next) {
    std::vector<EmailAddress>& all = errand_.recipients;
    send_.mail().noteAskedLast(all[next]);
    if (send_.shouldStop() && !send_.hasTimedOut()) return;  // it was not the server
    const auto place = all.begin() + std::ptrdiff_t(next);
    std::vector<EmailAddress> ordered = accepted_;
    ordered.insert(ordered.end(), place + 1, all.end());
    const bool isAnybodyElseLeft = !ordered.empty();
    ordered.push_back(*place);
    std::copy_if(all.begin(), place, std::back_inserter(ordered), [&](const EmailAddress& one) {
        return std::ranges::none_of(accepted_, [&](const auto& taken) { return taken.isSameAddress(one); });
    });
    all = std::move(ordered);
    if (!accepted_.empty()) {
        const auto taken = unsigned(accepted_.size());
        errand_.mostTogether = errand_.mostTogether == asManyAsUsual ? taken : std::max(taken / 2, 1u);
        send_.mail().noteMostTogether(all, errand_.mostTogether);
    }
    const bool isWorthATry = !accepted_.empty() || (isAnybodyElseLeft && !std::exchange(errand_.wasInVain, true));
    errand_.isContinued |= isWorthATry && !send_.hasTimedOut();
}

// It concerns those whom the server had accepted, and as far as anybody knows those who were not offered yet.
void OutMailSend::Session::refuseTransaction(std::size_t next) {
    log("Transaction rejected with: " + reply_);
    send_.note(errand_, accepted_, 0, refusalOfOne());
    send_.note(errand_, errand_.recipients, next, refusalOfAll());
    if (code_ / 100 == 4) offerFewerNextTime();
}

// Some servers say only at the end that there are too many recipients, or that one of them has no room. So they come in
// ever smaller parts with each try, until whoever is the reason stands alone, and then after the others.
void OutMailSend::Session::offerFewerNextTime() {
    if (send_.shouldStop() && !send_.hasTimedOut()) return;  // it was not the server
    const std::vector<EmailAddress> together = std::exchange(accepted_, {});
    send_.mail().noteMostTogether(together, std::max(unsigned(together.size() / 2), 1u));
    const auto place = std::ranges::find(errand_.recipients, together.front());
    if (together.size() == 1) endSoonerNextTime(std::size_t(place - errand_.recipients.begin()));
}

// They have the mail, or were refused: nobody waits long for the answer.
void OutMailSend::Session::sayGoodbye() {
    const Deadline soon(send_, goodbyeLimit);
    std::string reply;
    if (send_.sendLine("QUIT")) (void)send_.receiveLine(reply);
}

// --- Commands and replies

bool OutMailSend::Session::say(std::string_view command) { return (send_.sendLine(command) || lose()) && awaitReply(); }

bool OutMailSend::Session::sayToAddress(std::string_view command, const EmailAddress& address) {
    return say(std::string(command) + "<" + withoutLineBreaks(address.getAddress()) + ">");
}

// A server may look at a mail for long before it answers. Whoever leaves too early brings it again.
bool OutMailSend::Session::awaitReply(bool isVerdict) {
    std::optional<Deadline> verdict;
    if (isVerdict) verdict.emplace(send_, 2 * send_.getTimeout());
    unsigned lines = 0;
    do {
        if (!(isVerdict ? send_.receiveVerdict(reply_) : send_.receiveLine(reply_))) return lose();
        if (++lines > mostReplyLines || reply_.size() < 3 || !isAllDigits(std::string_view(reply_).substr(0, 3))) {
            log("Illegal response received, closing connection.");
            return fail("Illegal response received from the destination SMTP.");
        }
    } while (reply_.size() > 3 && reply_[3] == '-');
    reply_ = controlCharactersToBlanks(reply_);  // senders read it in their notices
    code_ = textToInt(reply_.substr(0, 3));
    return true;
}

RecipientOutcome OutMailSend::Session::refusalOfAll() const {
    const bool isForGood = code_ / 100 == 5;
    const auto word = RecipientOutcome::rejected(isForGood ? Verdict::hostRefuses : Verdict::hostFails, reply_, host_);
    return isForGood && isForFirstServer_ ? refusalOfBackup(word) : word;
}
RecipientOutcome OutMailSend::Session::refusalOfBackup(const RecipientOutcome& word) const {
    return {Verdict::hostFails, "The first server refuses this one. " + word.text.str(), host_};
}
RecipientOutcome OutMailSend::Session::refusalOfOne() const {
    return RecipientOutcome::rejected(code_ / 100 == 5 ? Verdict::refused : Verdict::postponed, reply_, host_);
}

void OutMailSend::Session::log(std::string_view text, bool success) const {
    send_.logTransfer(errand_, host_, port_, address_, text, success);
}
bool OutMailSend::Session::fail(std::string_view text) {
    send_.note(errand_, errand_.recipients, batchStart_, {Verdict::hostFails, text, host_});
    return false;
}
bool OutMailSend::Session::reject() {
    log("Transaction rejected with: " + reply_);
    send_.note(errand_, errand_.recipients, batchStart_, refusalOfAll());
    return false;
}
bool OutMailSend::Session::lose() {
    log("Connection closed unexpectedly or forced shutdown.");
    return fail("Connection to the destination SMTP was closed.");
}

}  // namespace ovx
