#include "store/account_notices.h"

#include "core/crypto/session_ids.h"
#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"
namespace ovx {
namespace {
// Whoever forges a sender chooses the subject too.
constexpr std::size_t longestQuotedSubject = 200;

EmailPtr create(MailCreator& creator, const AccountNotices& from, bool trusted, const Email& about) {
    creator.setReceivedFromHost(from.primaryDomain, from.texts.getFullServerName());
    auto made = creator.createEmail(trusted, about.getRemoteIp());
    return made ? std::move(*made) : nullptr;
}
}  // namespace

EmailPtr AccountNotices::buildLimitNotice(MessageId reason, const Email* refused) const {
    const bool isFull = reason == MessageId::accountFull;
    if (!isFull && reason != MessageId::emailExceedsMaxSize) return nullptr;
    const EmailPtr unseen = refused ? nullptr : createEmail(false, {});
    if (!refused) refused = unseen.get();
    if (!refused) return nullptr;
    std::string subject =
        texts.getText(isFull ? MessageId::failureAccountFullSubject : MessageId::failureEmailTooLargeSubject);
    std::string body = texts.getText(isFull ? MessageId::failureAccountFullBody : MessageId::failureEmailTooLargeBody);
    FailureTagProcessor tags;
    tags.setContextFromEmail(refused->getRemoteIp(), admin, refused);
    tags.replaceTags(subject);
    tags.replaceTags(body);

    MailCreator creator;
    creator.addTo(account);
    creator.setFrom(refused->getEnvelopeSender().empty() ? admin : refused->getEnvelopeSender(), false);
    creator.setSubject(subject);
    creator.setBodyText(body);
    return create(creator, *this, false, *refused);
}

EmailPtr AccountNotices::buildAutoResponse(const AutoResponses& settings, const Email& received) const {
    std::string subject = settings.subject;
    std::string body = settings.bodyIsFilePath ? readBodyFile(settings.bodyFilePath.str()) : settings.body.str();
    FailureTagProcessor tags;
    tags.setContextFromEmail(received.getRemoteIp(), admin, &received);
    tags.cutSubject(longestQuotedSubject);
    tags.addTag("!S!", tags.getTagValue("SUBJECT").value_or(""));
    tags.addTag("!F!", received.getEnvelopeSender().getAddress());
    for (std::string* text : {&body, &subject}) {
        removeSessionIds(*text);  // older versions stored whatever was pasted
        tags.replaceTags(*text);
    }

    MailCreator creator;
    creator.addTo(received.getEnvelopeSender());
    creator.addHeader("Auto-Submitted", "auto-replied");
    creator.setFrom(account, false);
    if (settings.useReplyTo) creator.setReplyTo(settings.replyTo);
    creator.setInReplyTo(received.getReader().getEnvelope().getMessageId());
    creator.setSubject(subject);
    creator.setBodyText(body);
    EmailPtr response = create(creator, *this, true, received);
    if (response) response->setHolder(account.getAddress());
    return response;
}

}  // namespace ovx
