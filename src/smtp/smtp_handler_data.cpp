#include <algorithm>

#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"
#include "message/dkim/dkim_processor.h"
#include "service/mail_send_usage.h"
#include "smtp/antispam/bayes_learning.h"
#include "smtp/smtp_handler.h"
#include "store/account_control.h"
namespace ovx {
namespace {

// A copy among the sent mails of the account that sends. It is taken back unless the mail goes out.
class SentCopy {
public:
    SentCopy(Accounts& accounts, const EmailAddress& sender, const Email& mail) {
        auto account = accounts.openAccount(client, sender.getLocalPart(), sender.getDomain(), false);
        if (!account) return;
        const auto options = (*account)->loadAccountOptions();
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
    if (spam_.useSpam && spamTrapHit_ && spam_.spamTrapActions.refuse) {
        logStart("IP listed in SPAM Trap.", false);
        return reply("451 Delivery failed: " + filled(spam_.spamTrapActions.refuseText));
    }
    if (const auto reached = sendLimitText(); !reached.empty()) {
        logStart(reached, false);
        return reply("552 " + std::string(reached));
    }
    logStart({}, true);
    if (!appendTraceLine()) {
        logStart("Unable to write to file.", false);
        return replyNoResources();
    }
    state_ = State::receivingData;
    keepLongLines(true);
    reply("354 Please send the data and end with a <CRLF>.<CRLF>.");
}

bool SMTPHandler::appendTraceLine() {
    ++hopCount_;
    const std::string comment = systems().messages.getFullServerName();
    Email::ReceivedLine trace{.from = heloHost_, .by = serverHost_, .with = "SMTP", .comment = comment};
    if (!settings_->useHideIPInHeader) trace.ip = &remoteIp();
    if (settings_->useForInReceiveLine) trace.recipient = &email_->getRecipient(0);
    return email_->appendReceivedLine(trace);
}

// A line ends with CR LF and nothing else, and so does the message: a bare LF before a dot is no way to smuggle in a
// second mail behind it.
void SMTPHandler::handleDataLine(const std::string& line) {
    if (line == "." && !continuesLine()) return finishData();
    if (email_->getSizeKB() > maxMailSizeKB_) return;  // it will not be taken

    std::string_view text = line;
    if (text.starts_with('.') && !continuesLine()) text.remove_prefix(1);
    const bool continuesField = continuesLine() && !email_->getReader().isHeaderComplete();
    std::string changed;
    if (continuesField || text.find('\n') != text.npos || text.find('\0') != text.npos) {
        changed = (continuesField ? " " : "") + std::string(text);
        std::ranges::replace(changed, '\0', ' ');
        if (!settings_->useConvertBareLFs) std::ranges::replace(changed, '\n', ' ');
        text = changed;
    }
    bool isWritten = true;
    for (std::size_t end; isWritten && (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1))
        isWritten = appendDataLine(text.substr(0, end));
    if (isWritten && appendDataLine(text)) return;
    log().logResult("Complete Email Transaction", "Unable to write to file.", false);
    replyNoResources();
}

bool SMTPHandler::appendDataLine(std::string_view line) {
    if (!email_->getReader().isHeaderComplete() && startsWithNoCase(line, "Received:")) ++hopCount_;
    return email_->appendLine(line);
}

void SMTPHandler::finishData() {
    keepLongLines(false);
    if (!email_->finishData()) {
        log().logResult("Complete Email Transaction", "Unable to write to file.", false);
        return replyNoResources();
    }
    const auto refusal = completeData();
    state_ = State::ready;
    if (!refusal)
        reply("250 Email accepted and queued for delivery.");
    else
        reply((refusal->isTemporary ? "451 Delivery failed: " : "554 Delivery failed: ") + refusal->reason);
    startTransaction();  // when that fails, the next command is told
}

// Decides what becomes of the message. One with too many hops or too large counts as taken, and a notice tells of it.
std::optional<SMTPHandler::Refusal> SMTPHandler::completeData() {
    const auto logDropped = [&](const std::string& why) { log().logResult("Complete Email Transaction", why, false); };
    if (hopCount_ > settings_->maxHopCount && hopCount_ > 1) {
        logDropped("Exceeded maximum hop count (" + uintToString(hopCount_) + " hops).");
        if (!settings_->sendHopCountFailure) return {};
        return sendNotice(MessageId::failureTooManyHopsSubject, MessageId::failureTooManyHopsBody,
                          email_->getEnvelopeSender(), int(hopCount_));
    }
    if (auto refusal = checkGreyListAtEnd()) return refusal;
    if (spamChecksApply() && !white_.any()) {
        if (auto refusal = checkDKIM()) return refusal;
        if (auto refusal = checkBayes()) return refusal;
    }
    if (email_->getSizeKB() > maxMailSizeKB_) {
        logDropped("Email exceeded the general maximum mail size of " + uintToString(maxMailSizeKB_) + " KB.");
        // One for each: who else got the mail is nobody's business.
        for (const EmailAddress& recipient : email_->getRecipients())
            if (auto refusal = sendNotice(MessageId::failureEmailTooLargeSubject, MessageId::failureEmailTooLargeBody,
                                          recipient, FailureTagProcessor::countReceivedLines))
                return refusal;
        return {};
    }
    return handOver();
}

// While notices cannot be taken either, the client keeps its mail.
std::optional<SMTPHandler::Refusal> SMTPHandler::sendNotice(MessageId subject, MessageId body,
                                                            const EmailAddress& recipient, int hopCount) {
    if (!recipient.isValid()) return {};  // nobody can be told
    FailureTagProcessor tags;
    tags.setContextFromEmail(email_->getRemoteIp(), adminAddress_, email_.get(), hopCount);
    const auto text = [&](MessageId id) {
        std::string out = systems().messages.getText(id);
        replaceAll(out, "####MAXHOPCOUNT####", uintToString(settings_->maxHopCount));
        tags.replaceTags(out);
        return out;
    };
    MailCreator notice;
    notice.setReceivedFromHost(serverHost_, systems().messages.getFullServerName());
    notice.setFrom(adminAddress_, false);
    notice.addTo(recipient);
    notice.setSubject(text(subject));
    notice.setBodyText(text(body));
    auto mail = notice.createEmail(true, email_->getRemoteIp());
    if (!mail || !shared_.intake.addEmail("SMTP", false, std::move(*mail))) return notNow();
    return {};
}

// --- The anti-spam checks of the whole message

std::optional<SMTPHandler::Refusal> SMTPHandler::checkGreyListAtEnd() {
    if (!spam_.useSpam || !greyListAtEnd_) return {};
    bool isKnown = true;
    for (const EmailAddress& recipient : email_->getRecipients())  // all: each has to be remembered
        if (!shared_.stores.greyList.check(remoteIp(), email_->getEnvelopeSender(), recipient)) isKnown = false;
    if (isKnown) return {};
    log().logResult("Complete Email Transaction", "Grey List temp fail.", false);
    return Refusal{filled(spam_.greyListTempRefuseMailMsg), true};
}

std::optional<SMTPHandler::Refusal> SMTPHandler::checkDKIM() {
    if (!spam_.useDKIM) return {};
    const DKIMResult result =
        DKIMProcessor(systems().dns, spam_.useDNS, spam_.dns, &stopSignal()).verifyEmail(email_->getTempFilePath());
    email_->setDKIMResult(result);

    std::optional<std::string> refuseText;
    const auto apply = [&](const SpamActions& actions) {
        if (actions.refuse)
            refuseText = actions.refuseText;
        else
            mark(actions);
    };
    using Outcome = DKIMResult::Outcome;
    const Outcome outcome = result.getOutcome();
    if (outcome != Outcome::none && outcome != Outcome::pass) pause(std::chrono::seconds(5));
    switch (outcome) {
        case Outcome::none: mark(spam_.dkimNoneEvent); break;
        case Outcome::tempError: mark(spam_.dkimTempErrorEvent); break;
        case Outcome::permError: apply(spam_.dkimPermError); break;
        case Outcome::fail: apply(spam_.dkimFail); break;
        case Outcome::pass: mark(spam_.dkimPassEvent); break;
    }
    log().logResult("DKIM",
                    "Result=" + std::string(result.getOutcomeText()) +
                        ", Detail=" + std::string(result.getDetailText()) + ", Selector=" + result.selector +
                        ", Domain=" + result.domain,
                    !refuseText);
    if (!refuseText) return {};
    log().logResult("Complete Email Transaction", "SPAM detected by DKIM.", false);
    return Refusal{filled(*refuseText)};
}

std::optional<SMTPHandler::Refusal> SMTPHandler::checkBayes() {
    if (!spam_.useBayes) return {};
    const auto score = shared_.stores.bayes.score(email_->getReader());
    if (!score) {
        log().logResult("Bayesian Scoring", score.failureText(), false);
        return {};
    }
    log().logResult("Bayesian Scoring", "Score=" + floatToString(score.value, 2) + "%", true);
    email_->setBayesianScore(float(score.value));
    for (const auto& [details, isLearned] : bayesLearnByScore(*email_, score.value, shared_.stores.bayes, spam_))
        log().logResult("Bayesian Auto-Learn", details, isLearned);

    if (score.value < spam_.bayesSpamDetectedScore) return {};
    bayesSpam_ = true;
    logSpam("The mail's bayesian score passed the detection threshold.");
    if (!spam_.bayesSpamDetectedActions.refuse) return {};
    log().logResult("Complete Email Transaction",
                    "SPAM detected by the mail's bayesian score passing the detection threshold.", false);
    return Refusal{filled(spam_.bayesSpamDetectedActions.refuseText)};
}

void SMTPHandler::markAsFound() {
    if (!spamChecksApply()) return;
    if (white_.any()) return mark(spam_.spamWhiteListEvent);
    if (black_.any()) mark(spam_.spamBlackListActions);
    if (senderDomainFailed_) mark(spam_.senderDomainCheckActions);
    if (spamTrapHit_) mark(spam_.spamTrapActions);
    if (rblListings_.size() >= spam_.spamRBLTriggerCount) {
        for (const std::size_t place : rblListings_) {
            const SPAMRBL& list = spam_.spamRBLs[place];
            if (list.setSpamFlag) email_->setSpamFlag(true);
            mark(list.event);
        }
    }
    if (bayesSpam_) mark(spam_.bayesSpamDetectedActions);
}

// --- The accepted message

std::optional<SMTPHandler::Refusal> SMTPHandler::handOver() {
    std::string recipients;
    for (const EmailAddress& recipient : email_->getRecipients())
        recipients.append(recipients.empty() ? "" : ";").append(recipient.getAddress());
    const std::string details = "From Host=" + heloHost_ + ", Size=" + uintToString(email_->getSizeKB()) +
                                " KB, From=" + email_->getEnvelopeSender().getAddress() + ", To=" + recipients;
    const std::uint64_t size = email_->getSizeBytes();
    email_->addOriginEvent(EmailOrigin::smtp);
    markAsFound();

    std::optional<SentCopy> copy;
    if (accountLogin_) copy.emplace(accounts_, loginAddress_, *email_);
    const bool isTaken = shared_.intake.addEmail("SMTP", true, std::move(email_));
    log().logResult("Complete Email Transaction", details, isTaken);
    if (!isTaken) return notNow();
    if (copy) copy->keep();
    systems().sendUsage.record(remoteIp(), loginAddress_.getAddress(), size);
    return {};
}

}  // namespace ovx
