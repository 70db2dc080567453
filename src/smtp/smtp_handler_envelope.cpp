#include "core/text/strings.h"
#include "service/mail_send_usage.h"
#include "smtp/smtp_handler.h"
namespace ovx {
namespace {

// The address of "MAIL FROM:<address> PARAMETERS", which may also stand without brackets. Nothing when the line has
// none, and for one with control characters: it would end up in headers and in the commands to other servers.
std::optional<EmailAddress> readPath(std::string_view line) {
    std::string_view text;
    if (!extractBetween(line, '<', '>', text)) {
        const auto colon = line.find(':');
        if (colon == line.npos) return {};
        text = line.substr(colon + 1);
    }
    text = trimLeft(text);
    text = trimRight(text.substr(0, text.find(' ')));
    if (controlCharactersToBlanks(text) != text) return {};
    EmailAddress address;
    address.setAddress(text);
    return address;
}

}  // namespace

void SMTPHandler::answerMail(const std::string& line) {
    const auto sender = readPath(line);
    if (!sender) return reply("501 Invalid use of MAIL command, should be 'MAIL FROM:<>'.");
    if (spamChecksApply() && !white_.ip && !white_.host) checkSender(*sender);
    email_->setEnvelopeSender(*sender);
    log().logResult("Received Sender", sender->getAddress(), true);
    if (spamChecksApply() && !isClientWhite() && spam_.useTransactionDelays) delay(spam_.transactionDelaySecsMAIL);
    reply("250 Email address accepted.", *sender);
}

void SMTPHandler::checkSender(const EmailAddress& sender) {
    if (spam_.useSpamWhiteList && spam_.spamWhiteList.matchesSenderAddress(sender.getAddress())) {
        white_.sender = true;
        return logWhite("Sender is white listed.");
    }
    if (!black_.ip && !black_.host && spam_.useSpamBlackList &&
        spam_.spamBlackList.matchesSenderAddress(sender.getAddress())) {
        black_.sender = true;
        logSpam("Sender is black listed.");
    }
    senderDomainFailed_ = isSenderDomainForged(sender);
    if (senderDomainFailed_) logSpam("SPAM detected by Sender Domain Check.");
}

// Whether it claims one of the server's own domains without being entitled to.
bool SMTPHandler::isSenderDomainForged(const EmailAddress& sender) const {
    if (!spam_.useSenderDomainCheck || !accounts_.isStandardLocalDomain(sender.getDomain())) return false;
    if (spam_.senderDomainCheckAuthReq && !email_->isSenderTrusted()) return true;
    return spam_.senderDomainCheckUserExistReq && accounts_.areUsersLoaded() && !accounts_.lookupRecipient(sender);
}

// --- Recipients

void SMTPHandler::answerRcpt(const std::string& line) {
    const auto recipient = readPath(line);
    if (!recipient) {
        countTarpittingFailure();
        return reply("501 Invalid use of RCPT command, should be 'RCPT TO:<>'.");
    }
    const auto refuse = [&](std::string_view why, std::string_view code, std::string_view answer) {
        logRefusedRecipient(*recipient, why);
        countTarpittingFailure();
        reply(std::string(code).append(answer), *recipient);
    };
    if (recipient->empty()) return refuse("Invalid address format.", "501 ", "Invalid email address.");
    if (settings_->useOnlyAllowAuthConnections && !email_->isSenderTrusted())
        return refuse("Client not authenticated.", refusalCode(),
                      "Authentication required for acceptance of any email.");
    if (!passesSpamChecks(*recipient)) return;
    if (const auto reached = sendLimitText(); !reached.empty()) {
        logRefusedRecipient(*recipient, reached);
        return (void)refuseRecipient(refusalCode(), reached);
    }

    const bool isPostmaster = equalsNoCase(recipient->getAddress(), "postmaster") && !adminAddress_.empty();
    const EmailAddress& meant = isPostmaster ? adminAddress_ : *recipient;
    if (!email_->isSenderTrusted() && !accounts_.isLocalAddress(meant)) {
        if (!accounts_.canTellIfLocal(meant)) {
            logRefusedRecipient(*recipient, "Users not loaded.");
            return reply("451 Recipient refused.");
        }
        return refuse("Relaying not permitted.", refusalCode(), "Account is not local, relaying disallowed.");
    }
    if (!email_->addRecipient(meant, settings_->maxRcptPerMail, true))
        return refuse("Maximum recipient count reached.", refusalCode(), "Too many recipients received.");
    log().logResult("Received Recipient", recipient->getAddress(), true);
    if (spamChecksApply() && !white_.any() && spam_.useTransactionDelays) delay(spam_.transactionDelaySecsRCPT);
    reply("250 Email address accepted.", *recipient);
}

void SMTPHandler::countTarpittingFailure() {
    if (spam_.useSpam && spam_.useTarpitting) shared_.tarpitting.recordFailure(remoteIp());
}

std::string_view SMTPHandler::sendLimitText() const {
    const auto reached = systems().sendUsage.check(remoteIp(), loginAddress_.getAddress(), sendLimits_);
    return reached ? MailSendUsage::reasonText(*reached) : std::string_view();
}

void SMTPHandler::logRefusedRecipient(const EmailAddress& recipient, std::string_view why) const {
    log().logResult("Received Recipient", recipient.getAddress() + ": " + std::string(why), false);
}

bool SMTPHandler::refuseRecipient(std::string_view code, std::string_view text) {
    reply(std::string(code) + "Recipient refused. " + filled(text));
    return false;
}

// --- The anti-spam checks of each recipient

bool SMTPHandler::passesSpamChecks(const EmailAddress& recipient) {
    if (!spamChecksApply() || isClientWhite()) return true;
    if (spam_.useSpamWhiteList && spam_.spamWhiteList.matchesRecipientAddress(recipient.getAddress())) {
        white_.recipient = true;
        logWhite("Recipient is white listed.");
        return true;
    }
    return passesBlackList(recipient) && passesTarpitting(recipient) && passesSenderDomain() &&
           passesGreyList(recipient) && passesSpamTrap(recipient) && passesRBLs(recipient) && passesSPF(recipient);
}

bool SMTPHandler::passesBlackList(const EmailAddress& recipient) {
    if (!black_.ip && !black_.host && !black_.sender && spam_.useSpamBlackList &&
        spam_.spamBlackList.matchesRecipientAddress(recipient.getAddress())) {
        black_.recipient = true;
        logSpam("Recipient is black listed.");
    }
    if (!black_.any() || !spam_.spamBlackListActions.refuse) return true;
    return refuseRecipient(refusalCode(), spam_.spamBlackListActions.refuseText);
}

bool SMTPHandler::passesTarpitting(const EmailAddress& recipient) {
    if (!spam_.useTarpitting || !shared_.tarpitting.isBlocked(remoteIp(), localIp())) return true;
    logRefusedRecipient(recipient, "Tarpitting triggered.");
    return refuseRecipient(refusalCode(), "Tarpitting triggered.");
}

bool SMTPHandler::passesSenderDomain() {
    if (!senderDomainFailed_ || !spam_.senderDomainCheckActions.refuse) return true;
    return refuseRecipient(refusalCode(), spam_.senderDomainCheckActions.refuseText);
}

bool SMTPHandler::passesGreyList(const EmailAddress& recipient) {
    if (!spam_.useGreyList) return true;
    const EmailAddress& sender = email_->getEnvelopeSender();
    const IPGate& exempt = spam_.greyListWhiteIPs;
    if (spam_.useGreyListWhiteIPs &&
        (exempt.matchesHostName(heloHost_) || exempt.matchesRecipientAddress(recipient.getAddress()) ||
         exempt.matchesSenderAddress(sender.getAddress()) ||
         exempt.matchesIP(systems().dns, remoteIp(), localIp(), GatePurpose::allows)))
        return true;
    if (sender.empty()) {  // servers that ask whether an address exists do so without a sender
        greyListAtEnd_ = true;
        return true;
    }
    if (shared_.stores.greyList.check(remoteIp(), sender, recipient)) return true;
    logRefusedRecipient(recipient, "Grey List temp fail.");
    return refuseRecipient("451 ", spam_.greyListTempRefuseMailMsg);
}

bool SMTPHandler::passesSpamTrap(const EmailAddress& recipient) {
    if (!spam_.useSpamTrap) return true;
    SPAMTrapFilter& trap = shared_.stores.spamTrap;
    if (!spamTrapHit_) {
        if (trap.isTrapped(remoteIp())) {
            spamTrapHit_ = true;
            logSpam("SPAM detected by SPAM Trap.");
        } else if (spam_.spamTrapAddresses.matchesAny(recipient.getAddress())) {
            trap.addIP(remoteIp());
            spamTrapHit_ = true;
            logSpam("New IP and SPAM detected by SPAM Trap.");
        }
    }
    if (!spamTrapHit_ || !spam_.spamTrapActions.refuse) return true;
    logRefusedRecipient(recipient, "IP listed in SPAM Trap.");
    return refuseRecipient(refusalCode(), spam_.spamTrapActions.refuseText);
}

bool SMTPHandler::passesRBLs(const EmailAddress& recipient) {
    const bool passes = checkRBL();
    if (spam_.useSpamRBLBlock && !rblListings_.empty() && rblListings_.size() >= spam_.spamRBLTriggerCount) {
        logRefusedRecipient(recipient, "IP blocked due to RBL listing.");
        shared_.blackLists.recordFailure(remoteIp());
        reply("421 Connection refused, IP blocked due to RBL listing.");
        closeConnection();
        return false;
    }
    if (passes) return true;
    for (const std::size_t place : rblListings_) {
        const SPAMRBL& list = spam_.spamRBLs[place];
        if (!list.refuseEmails) continue;
        logRefusedRecipient(recipient, "SPAM detected by RBL '" + list.name + "'.");
        return refuseRecipient(refusalCode(), list.rejectMsg);
    }
    return false;
}

bool SMTPHandler::passesSPF(const EmailAddress& recipient) {
    if (checkSPF()) return true;
    logRefusedRecipient(recipient, "SPAM detected by SPF (" + filled(*spfRefuseText_) + ")");
    return refuseRecipient("550 ", *spfRefuseText_);
}

}  // namespace ovx
