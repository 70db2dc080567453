#include "core/catalogue/message_store.h"
#include "core/text/charsets.h"
#include "filtering/filter_action.h"
#include "message/compose/mail_creator.h"
#include "message/email_troubles.h"
#include "platform/files.h"

// The actions that write new messages. The one at hand stays as it is.
namespace ovx {
namespace {

std::string_view nameOf(FilterActionType type) {
    switch (type) {
        case FilterActionType::sendEmail: return "Send Email To";
        case FilterActionType::sendEmailToRecipients: return "Send Email To Recipients";
        default: return "Reply With";
    }
}

}  // namespace

// Only what the administrator wrote is filled, never an address that came with the message.
void FilterAction::writeMail(const Email& mail, std::vector<EmailPtr>& newMails) const {
    MailCreator creator;
    if (!settings_.addresses.empty()) creator.setFrom(tags_.fillAddressTags(mail, settings_.addresses.front()), false);
    switch (settings_.type) {
        case FilterActionType::sendEmail:
            for (const EmailAddress& recipient : filledAddresses(mail, 1)) creator.addTo(recipient);
            break;
        case FilterActionType::sendEmailToRecipients:
            for (const EmailAddress& recipient : mail.getRecipients()) creator.addTo(recipient);
            break;
        default:
            if (!mayAnswerSender(mail)) return logOutcome("Reply With: Not to this sender, or not again today.", false);
            creator.addTo(mail.getEnvelopeSender());
            creator.setInReplyTo(mail.getReader().getEnvelope().getMessageId());
    }
    creator.addHeader("Auto-Submitted", "auto-replied");
    creator.setSubject(fill(mail, settings_.text1));
    creator.setBodyText(tags_.fillTags(mail, bodyText()));
    creator.setReceivedFromHost(systems_.general.get()->primaryDomain, systems_.messages.getFullServerName());
    auto created = creator.createEmail(true, mail.getRemoteIp());
    if (!created) return log_.logError(logAction, nameOf(settings_.type), created.status());
    // Who filled a tag there chose from whom it is.
    const EmailAddress from = settings_.addresses.empty() ? EmailAddress() : settings_.addresses.front();
    if (tags_.fillAddressTags(mail, from).getAddress() != from.getAddress()) (*created)->noteStrangersText();
    newMails.push_back(std::move(*created));
    logOutcome(nameOf(settings_.type), true);
}
std::string FilterAction::bodyText() const {
    constexpr std::size_t longest = 1024 * 1024;
    if (!settings_.flag) return settings_.text2.text;
    const std::string path = platform::findAnyCase(settings_.text3.text);
    const auto text = platform::readFile(path, longest + 1);
    if (!text) log_.logError(logAction, path, Status(MessageId::accessFailed, text.cause()));
    if (!text && !platform::fileExists(path)) return "Unable to open body file.";
    return text && text->size() <= longest ? toUtf8(*text) : "Unable to read from body file.";
}

void FilterAction::sendCopy(const Email& mail, std::vector<EmailPtr>& newMails) const {
    const std::vector<EmailAddress> recipients = filledAddresses(mail);
    EmailPtr copy = recipients.empty() ? nullptr : copyEmail(mail);
    logOutcome(withCause("Send Copy To", copy || recipients.empty() ? platform::Cause() : whyNoEmailIsMade()),
               copy != nullptr);
    if (!copy) return;
    copy->setEnvelopeSender({});
    clearAllRecipients(*copy);
    for (const EmailAddress& recipient : recipients) (void)copy->addRecipient(recipient, noLimit, true);
    newMails.push_back(std::move(copy));
}

}  // namespace ovx
