#include "retrieval/download/retrieved_mail_delivery.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "message/recipient_traces.h"
#include "message/spam_findings.h"
#include "retrieval/download/header_recipients.h"
namespace ovx {
namespace {

bool namesSender(const IPGate& list, const Email& mail) {
    return list.matchesSenderAddress(mail.getEnvelopeSender().getAddress());
}
bool namesRecipient(const IPGate& list, const Email& mail) {
    return std::ranges::any_of(mail.getRecipients(), [&](const EmailAddress& recipient) {
        return list.matchesRecipientAddress(recipient.getAddress());
    });
}

}  // namespace

RetrievedMailDelivery::RetrievedMailDelivery(const RetrievalRequest& request, Surroundings surroundings)
    : request_(request),
      around_(std::move(surroundings)),
      checks_([&s = around_.settings, &request] {
          return request.automatic ? Checks{s.useSpamWhiteListForAutos, s.useSpamBlackListForAutos, s.useDkimForAutos,
                                            s.useBayesForAutos}
                                   : Checks{s.useSpamWhiteListForUsers, s.useSpamBlackListForUsers, s.useDkimForUsers,
                                            s.useBayesForUsers};
      }()),
      notices_{around_.neighbours.intake, retrievalSource, around_.systems.messages, around_.general.primaryDomain,
               around_.general.adminEmail} {}

void RetrievedMailDelivery::checkServer(const IPAddress& remote, const IPAddress& local) {
    const auto smtp = around_.neighbours.smtp.settings().get();
    const SPAMSettings& spam = smtp->spam;
    server_ = Listing::none;
    if (!spam.useSpam) return;
    if (checks_.whiteList && spam.useSpamWhiteList &&
        spam.spamWhiteList.matchesIP(around_.systems.dns, remote, local, GatePurpose::allows)) {
        server_ = Listing::white;
        logWhite("IP is white listed.");
    } else if (checks_.blackList && spam.useSpamBlackList &&
               spam.spamBlackList.matchesIP(around_.systems.dns, remote, local, GatePurpose::blocks)) {
        server_ = Listing::black;
        logSpam("IP is black listed.");
    }
}

bool RetrievedMailDelivery::addReceivedLine(IncomingText& text, const IPAddress& remote) const {
    if (!around_.settings.insertReceivedLine) return true;
    const std::string comment = around_.systems.messages.getFullServerName();
    Email::ReceivedLine trace{.from = request_.connection.host.str(),
                              .by = notices_.serverHost,
                              .with = "POP3",
                              .comment = comment,
                              .ip = &remote};
    if (around_.settings.insertForFieldInReceivedLine) {
        if (!request_.automatic)
            trace.recipient = &request_.user;
        else if (!request_.automatic->forAddresses.empty())
            trace.recipient = &request_.automatic->forAddresses[0];
    }
    return text.addOwnTrace(trace);
}

// Its sender is whoever the header names, so he never hears of what becomes of it.
RetrievedMailDelivery::Verdict RetrievedMailDelivery::check(Email& mail, const IncomingText& text) {
    if (!fillEnvelope(mail)) return Verdict::notNow;
    if (mail.getRecipientCount() == 0) {
        around_.logTransfer("Retrieved email contained no recipients.", false);
        return Verdict::toStay;
    }
    if (text.isTooLarge()) {
        const bool isGeneral = text.maxSizeKB() == around_.general.maxMailSizeKB;
        around_.logTransfer("Retrieved email exceeded the " + std::string(isGeneral ? "general" : "user's") +
                                " maximum email size of " + uintToString(text.maxSizeKB()) + " KB.",
                            false);
        return tellOfLargeMail(mail) ? Verdict::toStay : Verdict::notNow;
    }
    if (text.hasMoreHopsThan(around_.settings.maxHopCount)) {
        around_.logTransfer("Retrieved mail exceeded maximum hop count (" + uintToString(text.hopCount()) + " hops).",
                            false);
        return Verdict::toStay;
    }
    const bool isRefused = isRefusedAsSpam(mail);
    if (around_.stop.isSet()) return Verdict::notNow;  // it may have cut a check short
    if (isRefused) return Verdict::dropped;
    EmailEnvelope envelope = mail.getEnvelope(), tooLarge = envelope;
    tooLarge.recipients.clear();
    bool isTaken = false, isForLater = false;
    // Whoever cannot have it now has it later from here, when others take it: nobody fetches it once more for him.
    const auto unserved = std::erase_if(envelope.recipients, [&](const Recipient& recipient) {
        const Reception answer = ask(recipient, &mail);
        const bool waits = !answer && fateOf(recipient, *answer.obstacle, false).waits;
        isTaken = isTaken || answer;
        isForLater = isForLater || waits;
        if (answer.reach == Reach::mailbox && answer.obstacle == Obstacle::final)
            tooLarge.recipients.push_back(recipient);
        return !answer && !waits;
    });
    if (!isTaken && isForLater) return Verdict::noTaker;
    if (!tooLarge.recipients.empty()) {
        mail.setEnvelope(std::move(tooLarge));
        if (!tellOfLargeMail(mail)) return Verdict::notNow;
    }
    mail.setEnvelope(std::move(envelope));
    return !isTaken ? Verdict::toStay : unserved == 0 ? Verdict::forAll : Verdict::forSome;
}
bool RetrievedMailDelivery::tellOfLargeMail(Email& mail) const {
    around_.systems.accounts->leaveOneNameEach(mail);
    return notices_.sendTooLarge(mail);
}

bool RetrievedMailDelivery::deliver(EmailPtr mail) {
    if (request_.automatic && !(mail = withoutSharedTraces(std::move(mail)))) return false;
    (void)around_.systems.accounts->keepRoomFor(*mail);
    learnFrom(*mail);
    return around_.neighbours.intake.addEmail(retrievalSource, true, std::move(mail));
}

bool RetrievedMailDelivery::hasTakers() const {
    if (!request_.automatic || request_.automatic->useHeaderAddresses) return true;
    const AddressesInOrder& all = request_.automatic->forAddresses;
    return std::ranges::any_of(all, [this](const auto& one) { return bool(ask(one)); });
}

Reception RetrievedMailDelivery::ask(const EmailAddress& recipient, const Email* mail) const {
    Reception answer = around_.systems.accounts->wouldTake(recipient, mail);
    if (answer) return answer;
    const bool isFull = answer.reach == Reach::mailbox && answer.obstacle == Obstacle::lasting;
    const std::string_view why = answer.reach == Reach::nobody        ? "Invalid user:"
                                 : answer.reach == Reach::switchedOff ? "User not enabled:"
                                 : isFull                             ? "User account full:"
                                                                      : answer.reason;
    around_.logTransfer(std::string(why) + " " + recipient.getAddress(), false);
    // Anybody can write a name into a header. One that an administrator has chosen may still get its account.
    const bool isChosen = !request_.automatic || request_.automatic->forAddresses.contains(recipient.getAddress());
    if (answer.reach == Reach::nobody && isChosen) answer.obstacle = Obstacle::lasting;
    return answer;
}

bool RetrievedMailDelivery::fillEnvelope(Email& mail) const {
    // It would end up in the commands to other servers.
    const EmailAddress from = mail.getReader().getFromAddress();
    if (!from.empty() && controlCharactersToBlanks(from.getAddress()) == from.getAddress())
        mail.setEnvelopeSender(from);
    mail.setDeliveryFolder(request_.connection.destinationFolder.str());
    mail.addOriginEvent(EmailOrigin::pop3Retrieval);
    if (!request_.automatic) {
        mail.setWrittenAt(request_.askedAt);
        return mail.addRecipient(request_.user, EmailEnvelope::mostRecipients, false);
    }

    const auto recipients = collectRecipients(mail, *request_.automatic, *around_.systems.accounts);
    if (!recipients) return false;
    for (const EmailAddress& recipient : *recipients)
        if (!mail.addRecipient(recipient, EmailEnvelope::mostRecipients, false)) break;
    return true;
}

// --- Anti-spam

bool RetrievedMailDelivery::isRefusedAsSpam(Email& mail) const {
    const auto smtp = around_.neighbours.smtp.settings().get();
    const SPAMSettings& spam = smtp->spam;
    if (isWhiteListed(mail, spam)) {
        mark(mail, spam.spamWhiteListEvent);
        return false;
    }
    return (isBlackListed(mail, spam) && refuseOrMark(mail, spam.spamBlackListActions)) ||
           (checks_.dkim && checkDKIM(mail, spam, around_.systems.dns, around_.stop, around_.log)) ||
           (checks_.bayes && isRefusedByBayes(mail));
}

// Whoever is found on a list has two lines in the log: one of the search, one of its verdict.
bool RetrievedMailDelivery::isWhiteListed(const Email& mail, const SPAMSettings& spam) const {
    if (server_ == Listing::white) return true;
    if (!checks_.whiteList || !spam.useSpam || !spam.useSpamWhiteList) return false;
    const bool isSender = namesSender(spam.spamWhiteList, mail);
    if (!isSender && !namesRecipient(spam.spamWhiteList, mail)) return false;
    const std::string_view verdict = isSender ? "Sender is white listed." : "Recipient is white listed.";
    logWhite(verdict);
    logWhite(verdict);
    return true;
}

bool RetrievedMailDelivery::isBlackListed(const Email& mail, const SPAMSettings& spam) const {
    if (!checks_.blackList || !spam.useSpam) return false;
    if (server_ == Listing::black) return true;
    if (!spam.useSpamBlackList) return false;
    const bool isSender = namesSender(spam.spamBlackList, mail);
    if (!isSender && !namesRecipient(spam.spamBlackList, mail)) return false;
    logSpam(isSender ? "SPAM detected by Black List." : "Recipient is black listed.");
    logSpam(isSender ? "Sender is black listed." : "Recipient is black listed.");
    return true;
}

bool RetrievedMailDelivery::isRefusedByBayes(Email& mail) const {
    const BayesianCheck check = around_.neighbours.scoring.checkBayesian(notices_.administrator, mail);
    if (!check.checked) {
        around_.logTransfer("Bayesian Scoring: " + check.text, false);
        return false;
    }
    around_.logTransfer("Bayesian Scoring: Score=" + floatToString(check.score, 2) + "%", true);
    if (!check.detected) return false;
    around_.logTransfer("SPAM Detection Triggered: The mail's bayesian score passed the detection threshold.", true);
    if (check.refuse) learnFrom(mail);
    return check.refuse;
}

void RetrievedMailDelivery::learnFrom(Email& mail) const {
    around_.neighbours.scoring.learnFrom(mail);
    if (mail.getLearned().asSpam) around_.logTransfer("Bayesian Auto-Learn: Type=SPAM", true);
    if (mail.getLearned().asNonSpam) around_.logTransfer("Bayesian Auto-Learn: Type=Non-SPAM", true);
}

}  // namespace ovx
