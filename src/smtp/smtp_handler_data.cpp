#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "message/server_mails.h"
#include "service/mail_send_usage.h"
#include "smtp/antispam/message_checks.h"
#include "smtp/smtp_handler.h"
#include "store/account_control.h"
namespace ovx {
namespace {
constexpr std::string_view completing = "Complete Email Transaction";
constexpr const char* accepted = "250 Email accepted and queued for delivery.";
constexpr const char* notNow = "451 Delivery failed: Unable to accept mail, please try again later.";

std::string replyFor(const SpamRefusal& refusal) {
    switch (refusal.kind) {
        case SpamRefusal::forNow: return "451 Delivery failed: " + refusal.text;
        case SpamRefusal::blocked: return "421 Connection refused, " + refusal.text;
        default: return "554 Delivery failed: " + refusal.text;
    }
}

// A copy among the sent mails of the account that sends. It is taken back unless the mail goes out.
class SentCopy {
public:
    SentCopy(Accounts& accounts, const EmailAddress& sender, const Email& mail) {
        auto account = accounts.openAccount(client, sender.getLocalPart(), sender.getDomain(), false);
        if (!account) return;
        const auto options = (*account)->load<AccountOptions>();
        if (!options || !options->useSaveCopiesOfSentToDir) return;
        folder_ = options->saveCopiesOfSentToDir.str();
        if (const auto place = (*account)->directoryExists(folder_); place && *place == 0)
            (void)(*account)->createDirectory(client, folder_);
        if (const auto uid = (*account)->insertEmail(client, mail, folder_, MailFlags{MailFlags::seen})) {
            account_ = *account;
            uid_ = *uid;
        }
    }
    ~SentCopy() {
        if (account_) (void)account_->undoCopies(client, {uid_}, folder_);
    }
    SentCopy(const SentCopy&) = delete;
    SentCopy& operator=(const SentCopy&) = delete;
    void keep() { account_.reset(); }

private:
    static constexpr std::string_view client = "SMTP";
    Accounts::OpenAccount account_;
    std::string folder_;
    std::uint32_t uid_ = 0;
};

}  // namespace

void SMTPHandler::answerData(const std::string&) {
    const auto logStart = [&](std::string_view details, bool success) {
        log().logResult("Start Email Transaction", details, success);
    };
    if (email_->getRecipientCount() == 0) {
        logStart("Not yet received any valid recipients.", false);
        return reply("503 Not yet received any valid 'RCPT TO' commands.");
    }
    if (const auto refusal = MessageChecks(sender()).checkStart()) {
        reply(replyFor(*refusal));
        if (refusal->kind == SpamRefusal::blocked) closeConnection();
        return;
    }
    if (const auto reached = sendLimitText(email_->getRecipientCount()); !reached.empty()) {
        logStart(reached, false);
        return reply((email_->isSenderTrusted() ? "552 " : "451 ") + std::string(reached));
    }
    logStart({}, true);
    text_.emplace(*email_, general_->maxMailSizeKB);
    if (relayAllowed_ || authenticated_ || popBeforeSMTP_) text_->addMissingFields(serverHost_);
    if (!appendTraceLine()) return failWriting("Start Email Transaction");
    state_ = State::receivingData;
    keepLongLines(true);
    connection().setBareLfLineEnds(settings_->useConvertBareLFs);
    reply("354 Please send the data and end with a <CRLF>.<CRLF>.");
}

bool SMTPHandler::appendTraceLine() {
    const std::string comment = systems().messages.getFullServerName();
    Email::ReceivedLine trace{.from = heloHost_, .by = serverHost_, .with = "SMTP", .comment = comment};
    if (!settings_->useHideIPInHeader) trace.ip = &remoteIp();
    if (settings_->useForInReceiveLine) trace.recipient = &email_->getRecipient(0);
    return text_->addOwnTrace(trace);
}

// The message ends with CR LF around its dot and nothing else (RFC 5321 4.1.1.4): a bare LF is no way to smuggle in a
// second mail behind it.
void SMTPHandler::handleDataLine(const std::string& line) {
    const IncomingText::Line next{line, continuesLine(), connection().hasBareLfEnd()};
    if (text_->isEnd(next)) return finishData();
    if (!text_->add(next)) failWriting(completing);
}

void SMTPHandler::failWriting(std::string_view action) {
    log().logResult(action, withCause("Unable to write to file.", email_->whyNotWritten()), false);
    replyNoResources();
}

void SMTPHandler::finishData() {
    keepLongLines(false);
    connection().setBareLfLineEnds(false);
    if (!text_->finish()) return failWriting(completing);
    reply(completeData());
    state_ = State::ready;
    startTransaction();  // when that fails, the next command is told
}

// --- What becomes of the message

std::string SMTPHandler::completeData() {
    if (text_->isRunTogether()) {
        log().logResult(completing, "The lines end in LF alone.", false);
        return "554 Delivery failed: Lines must end with <CRLF>.";
    }
    if (text_->hasMoreHopsThan(settings_->maxHopCount)) return dropLooping();
    if (text_->isTooLarge())  // before the rest is judged: its text was cut
        return dropTooLarge("Email exceeded the general maximum mail size of " + uintToString(general_->maxMailSizeKB) +
                            " KB.");
    MessageChecks checks(sender());
    if (const auto refusal = checks.check()) return replyFor(*refusal);
    if (const auto refusal = askRecipients()) return *refusal;  // lists ask what the checks have found
    // Others may come at the same moment. Only what is taken now keeps them out.
    return accounts_.keepRoomFor(*email_) ? handOver(checks) : refuseFor(refusalOf(MessageId::accountFull));
}

LimitNotices SMTPHandler::notices() const {
    return {shared_.intake, "SMTP", systems().messages, serverHost_, general_->adminEmail};
}

// A stranger may name any sender, and a notice would carry his text there. So only for a client that may relay does the
// message count as taken; it keeps it while the notice cannot be taken either.
std::string SMTPHandler::dropLooping() {
    const std::string why = "Exceeded maximum hop count (" + uintToString(text_->hopCount()) + " hops).";
    log().logResult(completing, why, false);
    if (!email_->isSenderTrusted()) return "554 Delivery failed: " + why;
    const bool isAnswered = !settings_->sendHopCountFailure ||
                            notices().sendTooManyHops(*email_, text_->hopCount(), settings_->maxHopCount);
    return isAnswered ? accepted : notNow;
}

std::string SMTPHandler::dropTooLarge(std::string_view why) const {
    log().logResult(completing, why, false);
    accounts_.leaveOneNameEach(*email_);
    (void)notices().sendTooLarge(*email_);  // a courtesy: the reply tells the sender
    return "552 Delivery failed: " + std::string(why);
}

// One who takes it is enough. But where nobody can tell now whether somebody could ever have it, it comes again: once
// it is taken a stranger hears no more of it.
std::optional<std::string> SMTPHandler::askRecipients() const {
    std::optional<Reception> refusal;
    bool isTaken = false, isUncertain = false;
    for (const EmailAddress& recipient : email_->getRecipients()) {
        const Reception answer = accounts_.wouldTake(recipient, email_.get());
        const bool isGone = answer.obstacle == Obstacle::final && !maySenderBeTold(*email_);  // since his RCPT
        isTaken = isTaken || answer || (!isHere(answer.reach) && !isGone);
        isUncertain = isUncertain || answer.obstacle == Obstacle::busy;
        if (!answer && (!refusal || refusal->obstacle == Obstacle::final)) refusal = answer;
    }
    if (isUncertain && !maySenderBeTold(*email_)) return notNow;
    return isTaken ? std::nullopt : std::optional(refuseFor(*refusal));
}
// What is not final comes again: the sender's server keeps it.
std::string SMTPHandler::refuseFor(const Reception& why) const {
    if (why.obstacle == Obstacle::final && why.reach == Reach::mailbox) return dropTooLarge(why.reason);
    log().logResult(completing, why.reason, false);
    if (why.obstacle == Obstacle::final) return "554 Delivery failed: " + std::string(why.reason);
    return why.obstacle == Obstacle::lasting ? "452 Delivery failed: " + std::string(why.reason) : notNow;
}

std::string SMTPHandler::handOver(const MessageChecks& checks) {
    std::string recipients;
    for (const EmailAddress& recipient : email_->getRecipients())
        recipients.append(recipients.empty() ? "" : ";").append(recipient.getAddress());
    const std::string details = "From Host=" + heloHost_ + ", Size=" + uintToString(email_->getSizeKB()) +
                                " KB, From=" + email_->getEnvelopeSender().getAddress() + ", To=" + recipients;
    const std::uint64_t size = email_->getSizeBytes();
    const std::size_t recipientCount = email_->getRecipientCount();
    email_->addOriginEvent(EmailOrigin::smtp);
    checks.markAsFound();

    if (!loginAddress_.empty() && !accounts_.speaksForSendersOf(loginAddress_, *email_)) email_->noteStrangersText();
    std::optional<SentCopy> copy;
    if (accountLogin_) copy.emplace(accounts_, loginAddress_, *email_);
    const bool isTaken = shared_.intake.addEmail("SMTP", true, std::move(email_));
    log().logResult(completing, details, isTaken);
    if (!isTaken) return notNow;
    if (copy) copy->keep();
    vainCommands_ = 0;
    systems().sendUsage.record(remoteIp(), loginAddress_.getAddress(), size, recipientCount);
    return accepted;
}

}  // namespace ovx
