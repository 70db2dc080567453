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
    checks_.checkSender(*email_, *sender);
    email_->setEnvelopeSender(*sender);
    log().logResult("Received Sender", sender->getAddress(), true);
    checks_.delaySender(*email_);
    reply("250 Email address accepted.", *sender);
}

void SMTPHandler::answerRcpt(const std::string& line) {
    const auto recipient = readPath(line);
    if (!recipient) {
        checks_.countRefusedRecipient();
        return reply("501 Invalid use of RCPT command, should be 'RCPT TO:<>'.");
    }
    const auto refuse = [&](std::string_view why, std::string_view code, std::string_view answer) {
        logRefusedRecipient(log(), *recipient, why);
        checks_.countRefusedRecipient();
        reply(std::string(code).append(answer), *recipient);
    };
    if (recipient->empty()) return refuse("Invalid address format.", "501 ", "Invalid email address.");
    if (settings_->useOnlyAllowAuthConnections && !email_->isSenderTrusted())
        return refuse("Client not authenticated.", refusalCode(),
                      "Authentication required for acceptance of any email.");
    if (const auto refusal = checks_.checkRecipient(*email_, *recipient)) return refuseRecipient(*refusal);
    if (const auto reached = sendLimitText(); !reached.empty()) {
        logRefusedRecipient(log(), *recipient, reached);
        return refuseRecipient({ClientChecks::Refusal::forGood, std::string(reached)});
    }

    const EmailAddress& administrator = general_->adminEmail;
    const bool isPostmaster = equalsNoCase(recipient->getAddress(), "postmaster") && !administrator.empty();
    const EmailAddress& meant = isPostmaster ? administrator : *recipient;
    const bool isKnown = accounts_.canTellIfLocal(meant);  // first: that may become so at any moment
    if (!email_->isSenderTrusted() && !accounts_.isLocalAddress(meant)) {
        if (!isKnown) {
            logRefusedRecipient(log(), *recipient, "Users not loaded.");
            return reply("451 Recipient refused.");
        }
        return refuse("Relaying not permitted.", refusalCode(), "Account is not local, relaying disallowed.");
    }
    if (!email_->addRecipient(meant, settings_->maxRcptPerMail, true))
        return refuse("Maximum recipient count reached.", refusalCode(), "Too many recipients received.");
    log().logResult("Received Recipient", recipient->getAddress(), true);
    checks_.delayRecipient(*email_);
    reply("250 Email address accepted.", *recipient);
}

void SMTPHandler::refuseRecipient(const ClientChecks::Refusal& refusal) {
    using Refusal = ClientChecks::Refusal;
    const std::string text = "Recipient refused. " + refusal.text;
    switch (refusal.kind) {
        case Refusal::forGood: return reply(std::string(refusalCode()) + text);
        case Refusal::bySPF: return reply("550 " + text);
        case Refusal::forNow: return reply("451 " + text);
        case Refusal::blocked: reply("421 Connection refused, " + refusal.text); return closeConnection();
    }
}

std::string_view SMTPHandler::sendLimitText() const {
    const auto reached = systems().sendUsage.check(remoteIp(), loginAddress_.getAddress(), sendLimits_);
    return reached ? MailSendUsage::reasonText(*reached) : std::string_view();
}

}  // namespace ovx
