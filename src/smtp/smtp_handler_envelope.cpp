#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "service/connection_monitoring.h"
#include "service/mail_send_usage.h"
#include "smtp/antispam/recipient_checks.h"
#include "smtp/smtp_handler.h"
namespace ovx {
namespace {

// Up to the first of these marks that stands outside of a name in quotes.
std::string_view cutAtAny(std::string_view text, std::string_view marks) {
    std::size_t begin = 0;
    if (text.starts_with('"')) {
        std::size_t end = 1;
        while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
        if (end < text.size()) begin = end;
    }
    return text.substr(0, text.find_first_of(marks, begin));
}

// The address of "MAIL FROM:<address> PARAMETERS", which may also stand without brackets. Nothing when the line has
// none, and for one with control characters: it would end up in headers and in the commands to other servers.
std::optional<EmailAddress> readPath(std::string_view line) {
    const auto open = line.find('<'), colon = line.find(':');
    const bool hasBrackets = open != line.npos;
    if (hasBrackets ? line.find('>', open) == line.npos : colon == line.npos) return {};
    const std::string_view text =
        cutAtAny(trimLeft(line.substr((hasBrackets ? open : colon) + 1)), hasBrackets ? "> " : " ");
    if (controlCharactersToBlanks(text) != text) return {};
    EmailAddress address;
    address.setAddress(text);
    // Without quotes that change nothing: rules and lists name the mailbox as people write it.
    if (!address.getDomain().empty()) address.setAddress(joinAddress(address.getLocalPart(), address.getDomain()));
    return address;
}

}  // namespace

void SMTPHandler::answerMail(const std::string& line) {
    const auto sender = readPath(line);
    if (!sender) return reply("501 Invalid use of MAIL command, should be 'MAIL FROM:<>'.");
    if (!isLoginStanding()) return;
    if (sender_) ++vainCommands_;  // nothing came of the one before
    email_->setEnvelopeSender(*sender);
    email_->setWrittenAt(platform::now());  // the connection may be old
    sender_.emplace(client_, *email_, loginAddress_);
    log().logResult("Received Sender", sender->getAddress(), true);
    sender_->delay();
    reply("250 Email address accepted.", *sender);
}

void SMTPHandler::answerRcpt(const std::string& line) {
    const auto recipient = readPath(line);
    if (!recipient) {
        client_.countRefusedRecipient();
        return reply("501 Invalid use of RCPT command, should be 'RCPT TO:<>'.");
    }
    if (!sender_ && !isLoginStanding()) return;  // it comes without a MAIL command
    const auto refuse = [&](std::string_view why, std::string_view code, std::string_view answer) {
        client_.context.logRefusedRecipient(*recipient, why);
        client_.countRefusedRecipient();
        reply(std::string(code).append(answer), *recipient);
    };
    if (recipient->empty()) return refuse("Invalid address format.", "501 ", "Invalid email address.");
    if (settings_->useOnlyAllowAuthConnections && !email_->isSenderTrusted())
        return refuse("Client not authenticated.", refusalCode(),
                      "Authentication required for acceptance of any email.");
    RecipientChecks checks(sender(), *recipient);
    if (const auto refusal = checks.check()) return refuseRecipient(*refusal);
    const std::size_t recipients = email_->getRecipientCount() + 1;
    if (!reachedSendLimit(recipients).empty()) client_.meetDomain(recipient->getDomain());
    if (const auto reached = sendLimitText(recipients); !reached.empty()) {
        client_.context.logRefusedRecipient(*recipient, reached);
        // Another server keeps it until tomorrow; whoever has logged in reads it.
        return refuseRecipient(
            {email_->isSenderTrusted() ? SpamRefusal::forGood : SpamRefusal::forNow, std::string(reached)});
    }

    const EmailAddress& administrator = general_->adminEmail;  // RFC 5321 4.5.1
    const bool isPostmaster = equalsNoCase(recipient->getAddress(), "postmaster") && !administrator.empty();
    const EmailAddress& meant = isPostmaster ? administrator : *recipient;
    if (const Reception answer = accounts_.wouldTake(meant, email_.get());
        isHere(answer.reach) || !email_->isSenderTrusted()) {
        switch (answer.reach) {
            // To strangers all three are one: who is here, but switched off, is nobody's business.
            case Reach::switchedOff:
            case Reach::nobody:
            case Reach::elsewhere:
                return refuse("Relaying not permitted.", refusalCode(), "Account is not local, relaying disallowed.");
            default: break;
        }
        if (!answer) {
            client_.context.logRefusedRecipient(*recipient, answer.reason);
            if (answer.obstacle != Obstacle::lasting && answer.obstacle != Obstacle::final)
                return reply("451 Recipient refused.");
            const bool isForGood = answer.obstacle == Obstacle::final;
            const std::string_view code = !isForGood ? "452 " : answer.reach == Reach::mailbox ? "552 " : "550 ";
            return reply(std::string(code).append(answer.reason), *recipient);
        }
    }
    if (shared_.intake.isTooBusyFor(*email_, meant)) {
        const std::string busy = systems().messages.getText(MessageId::tooBusy);
        client_.context.logRefusedRecipient(*recipient, busy);
        return reply("452 " + busy, *recipient);
    }
    const auto backedUp = accounts_.findBackedUp(meant);
    if (backedUp && !email_->isSenderTrusted() && client_.standsBesideUs(backedUp->getDomain())) {
        client_.context.logRefusedRecipient(*recipient, "The client can keep it for the first server as well.");
        reply("421 This is a backup server, too.");  // 421: another host may say more about him
        return closeConnection();
    }
    if (const auto refusal = backedUp ? askFirstServer(*backedUp) : std::nullopt) {
        client_.context.logRefusedRecipient(*recipient, "The first server of the domain says: " + *refusal);
        if (refusal->starts_with('5')) client_.countRefusedRecipient();
        return reply(*refusal);
    }
    const std::size_t known = email_->getRecipientCount();
    if (!email_->addRecipient(meant, settings_->maxRcptPerMail, true)) {
        // RFC 5321 4.5.3.1.10: the others come with another mail, so nothing was in vain.
        client_.context.logRefusedRecipient(*recipient, "Maximum recipient count reached.");
        return (void)queueLine("452 Too many recipients received. <" + recipient->getAddress() + ">");
    }
    if (email_->getRecipientCount() == known) ++vainCommands_;  // named before
    checks.accept();
    log().logResult("Received Recipient", recipient->getAddress(), true);
    checks.delay();
    reply("250 Email address accepted.", *recipient);
}

// Whom it does not want is refused here too, while his sender still hears of it.
std::optional<std::string> SMTPHandler::askFirstServer(const EmailAddress& recipient) const {
    const ClientWaiting waiting;
    return shared_.inquiry.findRefusal(email_->getEnvelopeSender(), recipient, log(), stopSignal());
}

SenderChecks& SMTPHandler::sender() {
    if (!sender_) sender_.emplace(client_, *email_, loginAddress_);
    return *sender_;
}

void SMTPHandler::refuseRecipient(const SpamRefusal& refusal) {
    const std::string text = "Recipient refused. " + refusal.text;
    switch (refusal.kind) {
        case SpamRefusal::forGood: return reply(std::string(refusalCode()) + text);
        case SpamRefusal::bySPF: return reply("550 " + text);
        case SpamRefusal::forNow: return reply("451 " + text);
        case SpamRefusal::blocked: reply("421 Connection refused, " + refusal.text); return closeConnection();
    }
}

std::string_view SMTPHandler::sendLimitText(std::size_t recipients) const {
    const bool bringsMailOfMany = client_.isColleague() && loginAddress_.empty();
    return bringsMailOfMany ? std::string_view() : reachedSendLimit(recipients);
}
std::string_view SMTPHandler::reachedSendLimit(std::size_t recipients) const {
    const auto reached = systems().sendUsage.check(remoteIp(), loginAddress_.getAddress(), sendLimits_, recipients);
    return reached ? MailSendUsage::reasonText(*reached) : std::string_view();
}

}  // namespace ovx
