#include "message/compose/limit_notices.h"

#include <algorithm>

#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"
#include "message/server_mails.h"
namespace ovx {
namespace {

struct Notice {
    std::string subject, body;  // with their tags
    int hopCount = FailureTagProcessor::countReceivedLines;
};

bool send(const LimitNotices& by, Notice notice, const Email& about, const EmailAddress& recipient) {
    if (!recipient.isValid()) return true;
    FailureTagProcessor tags;
    tags.setContextFromEmail(about.getRemoteIp(), by.administrator, &about, notice.hopCount);
    tags.replaceTags(notice.subject);
    tags.replaceTags(notice.body);

    MailCreator creator;
    creator.setReceivedFromHost(by.serverHost, by.texts.getFullServerName());
    creator.setFrom(by.administrator, false);
    creator.addTo(recipient);
    creator.setInReplyTo(about.getReader().getEnvelope().getMessageId());
    creator.setSubject(notice.subject);
    creator.setBodyText(notice.body);
    auto mail = creator.createEmail(true, about.getRemoteIp());
    if (!mail) return false;
    (*mail)->setWrittenAt(about.getEnvelope().writtenAt);  // nobody else who has the address by now hears of it
    return by.intake.addEmail(by.source, false, std::move(*mail));
}

}  // namespace

bool LimitNotices::sendTooLarge(const Email& mail) const {
    const Notice notice{texts.getText(MessageId::failureEmailTooLargeSubject),
                        texts.getText(MessageId::failureEmailTooLargeBody)};
    return std::ranges::all_of(mail.getRecipients(),
                               [&](const EmailAddress& recipient) { return send(*this, notice, mail, recipient); });
}

bool LimitNotices::sendTooManyHops(const Email& mail, unsigned hopCount, unsigned maxHopCount) const {
    if (!maySenderBeTold(mail)) return true;
    Notice notice{texts.getText(MessageId::failureTooManyHopsSubject), texts.getText(MessageId::failureTooManyHopsBody),
                  int(hopCount)};
    for (std::string* text : {&notice.subject, &notice.body})
        replaceAll(*text, "####MAXHOPCOUNT####", uintToString(maxHopCount));
    return send(*this, std::move(notice), mail, mail.getEnvelopeSender());
}

}  // namespace ovx
