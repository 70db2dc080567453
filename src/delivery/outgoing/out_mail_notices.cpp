#include "delivery/outgoing/out_mail_notices.h"

#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"
#include "message/mail_fate.h"
namespace ovx {
namespace {

struct Templates {
    MessageId subject, body;
};
Templates templatesOf(OutMailNotice kind) {
    switch (kind) {
        case OutMailNotice::delay:
            return {MessageId::failureUndeliverableWarningSubject, MessageId::failureUndeliverableWarningBody};
        case OutMailNotice::success: return {MessageId::transmissionSuccessSubject, MessageId::transmissionSuccessBody};
        default: return {MessageId::failureUndeliverableSubject, MessageId::failureUndeliverableBody};
    }
}

void addLine(std::string& list, const std::string& line) { list += (list.empty() ? "" : "\r\n") + line; }
std::string orNone(std::string list) { return list.empty() ? "None" : list; }

// Fills texts about one queued message.
class Tags {
public:
    Tags(OutMailNotice kind, const QueuedMail& mail, const std::vector<QueuedMail::Waiting>& failed,
         const OutMailQueue::Limits& limits, const EmailAddress& administrator) {
        (void)reader_.readFile(mail.getBodyPath());
        std::vector<EmailAddress> recipients;
        std::string failures, successes;
        for (const QueuedMail::Waiting& waiting : failed) {
            addLine(failures, waiting.address.getAddress() + " - " + waiting.outcome.text.str());
            recipients.push_back(waiting.address);
        }
        const std::vector<EmailAddress> served = mail.getStatus().sentTo;
        for (const EmailAddress& address : served) addLine(successes, address.getAddress());
        if (kind == OutMailNotice::success) recipients = served;
        tags_.setContextFromReader(mail.getEnvelope().originalFromIp, administrator, &reader_, recipients,
                                   mail.getEnvelope().from);
        const platform::FileTime waited = platform::now() - mail.getEnvelope().queueEntryTime;
        tags_.addTag("####INQUEUETIMEMINS####", std::to_string(waited / (60 * platform::FileTime(1'000'000'000))));
        tags_.addTag("####TOTALMAXQUEUETIMEMINS####", std::to_string(limits.queueLifeMins));
        tags_.addTag("####RETRYTIMEMINS####", std::to_string(limits.resendDelayMins));
        tags_.addTag("####TOSUCCESSLIST####", orNone(successes));
        tags_.addTag("####TOANDFAILURELIST####", orNone(failures));
    }
    std::string fill(std::string text) {
        tags_.replaceTags(text);
        return text;
    }
    const std::string& messageId() const { return reader_.getEnvelope().getMessageId(); }

private:
    MailReader reader_;
    FailureTagProcessor tags_;
};

}  // namespace

EmailPtr composeOutMailNotice(OutMailNotice kind, const QueuedMail& mail,
                              const std::vector<QueuedMail::Waiting>& failed, const OutMailQueue::Limits& limits,
                              bool attachOriginal, const MailServerSettings& general, const MessageStore& texts) {
    const Templates templates = templatesOf(kind);
    Tags tags(kind, mail, failed, limits, general.adminEmail);
    std::string subject = tags.fill(texts.getText(templates.subject));
    replaceAll(subject, "\r\n", "");

    MailCreator notice;
    const bool isForAdministrator = kind == OutMailNotice::keepsake;
    notice.addTo(isForAdministrator ? general.adminEmail : mail.getEnvelope().from);
    notice.setBodyText(tags.fill(texts.getText(templates.body)));
    notice.setSubject(subject);
    notice.setInReplyTo(tags.messageId());
    if (!general.adminEmail.empty()) notice.setFrom(general.adminEmail, false);
    notice.setReceivedFromHost(general.primaryDomain, texts.getFullServerName());
    if (attachOriginal) notice.addAttachment(MailCreator::Attachment::message, "original mail.txt", mail.getBodyPath());
    auto created = notice.createEmail(true, mail.getEnvelope().originalFromIp);
    if (!created) return nullptr;
    (*created)->setWrittenAt(mail.getEnvelope().queueEntryTime);
    (*created)->setHolder(mail.getEnvelope().sender.name);
    if (isForAdministrator) (*created)->noteLastReader();
    return std::move(*created);
}

EmailPtr composeReturnedMail(const QueuedMail& mail, const std::vector<Recipient>& recipients) {
    EmailPtr returned = composeLocalMail(mail, {});
    if (!returned) return nullptr;
    EmailEnvelope envelope = returned->getEnvelope();
    addressToOwners(recipients, envelope);
    returned->setEnvelope(std::move(envelope));
    return returned;
}
EmailPtr composeLocalMail(const QueuedMail& mail, std::vector<Recipient> recipients) {
    const OutMailEnvelope& queued = mail.getEnvelope();
    EmailPtr returned = createEmail(false, queued.originalFromIp);
    if (!returned || !returned->appendFileAsIs(mail.getBodyPath()) || !returned->finishData()) return nullptr;
    EmailEnvelope envelope;
    envelope.sender = queued.from;
    envelope.writtenAt = queued.queueEntryTime;
    envelope.holder = queued.sender.name;
    envelope.senderTrusted = queued.tellsSender;
    envelope.isStrangersText = true;  // it has its signature, if it may have one
    envelope.recipients = std::move(recipients);
    returned->setEnvelope(std::move(envelope));
    return returned;
}

}  // namespace ovx
