#include "message/compose/undeliverable_notice.h"

#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"

namespace ovx {

namespace {
EmailPtr compose(const EmailAddress& reader, bool withMail, const Email& mail, std::string_view recipients,
                 const MailServerSettings& settings, const MessageStore& texts) {
    FailureTagProcessor tags;
    tags.setContextFromEmail(mail.getRemoteIp(), settings.adminEmail, &mail);
    tags.addTag("####TOANDFAILURELIST####", recipients);
    const auto fill = [&](MessageId id) {
        std::string text = texts.getText(id);
        tags.replaceTags(text);
        return text;
    };

    MailCreator notice;
    notice.addTo(reader);
    notice.setFrom(settings.adminEmail, false);
    notice.setInReplyTo(mail.getReader().getEnvelope().getMessageId());
    notice.setSubject(fill(MessageId::failureUndeliverableSubject));
    notice.setBodyText(fill(MessageId::failureUndeliverableBody));
    notice.setReceivedFromHost(settings.primaryDomain, texts.getFullServerName());
    if (withMail) notice.addAttachment(MailCreator::Attachment::message, "original mail.txt", mail.getTempFilePath());
    auto created = notice.createEmail(true, mail.getRemoteIp());
    if (!created) return nullptr;
    (*created)->setWrittenAt(mail.getEnvelope().writtenAt);
    return std::move(*created);
}
}  // namespace

EmailPtr composeUndeliverableNotice(const Email& mail, std::string_view recipients, const MailServerSettings& settings,
                                    const MessageStore& texts) {
    if (mail.getEnvelopeSender().empty()) return nullptr;
    return compose(mail.getEnvelopeSender(), false, mail, recipients, settings, texts);
}
EmailPtr composeForAdministrator(const Email& mail, std::string_view recipients, const MailServerSettings& settings,
                                 const MessageStore& texts) {
    EmailPtr notice = compose(settings.adminEmail, true, mail, recipients, settings, texts);
    if (notice) notice->noteLastReader();
    return notice;
}

}  // namespace ovx
