#include "webmail/compose/message_builder.h"

#include <unordered_map>

#include "accounts/accounts.h"
#include "core/crypto/random_text.h"
#include "core/text/line_ends.h"
#include "message/compose/failure_tag_processor.h"
#include "message/html/html_text.h"
#include "webmail/compose/draft_file.h"
#include "webmail/compose/recipient_texts.h"
#include "webmail/html/directions.h"
#include "webmail/session/message_parts.h"
#include "webmail/session/picture_links.h"
#include "webmail/session/server_names.h"
namespace ovx {
namespace {

constexpr std::string_view documentStart =
    "<html><head><style><!--\r\n"
    "body { font-family: Arial, Helvetica, sans-serif; font-size: 14px; color: #000; margin: 0; }\r\n"
    "li { unicode-bidi: plaintext; text-align: -webkit-match-parent; text-align: match-parent; }\r\n"
    "//-->\r\n</style>\r\n"
    "<meta http-equiv=\"content-type\" content=\"text/html; charset=utf-8\">\r\n</head>\r\n"
    "<body style=\"margin-left: 4px; margin-top: 4px; margin-right: 4px; margin-bottom: 4px\">\r\n";

// Neither adds a footer that the text ends with already.
std::string htmlDocument(std::string document, std::string footer) {
    document.insert(0, documentStart);
    if (!footer.empty()) {
        const std::string html = textToHtml(footer);
        const std::string_view inner = std::string_view(html).substr(5, html.size() - 11);  // without its "div"
        if (!std::string_view(document).substr(0, document.size() - 10).ends_with(inner)) document += html;
    }
    document += "\r\n</body></html>";
    return withDirections(document);
}
std::string plainText(std::string body, std::string footer) {
    body = withLineEnds(body);
    if (footer.empty()) return body;
    if (body.ends_with("\r\n") && !footer.ends_with("\r\n")) footer += "\r\n";
    if (!body.ends_with(footer)) body += footer;
    return body;
}

class MessageBuilder {
public:
    MessageBuilder(WebMailApiSession& api, const WebMailCompose& compose, ComposeFields fields, BuildFor purpose)
        : api_(api), compose_(compose), fields_(std::move(fields)), isDraft_(purpose == BuildFor::draft) {}

    BuiltMessage build() {
        auto book = api_.loadWholeAddressBook();
        if (!book) return {book.status()};
        const auto name = api_.nameInFrom();
        if (!name) return {name.status()};

        if (fields_.html)
            fields_.body = replacePictures(fields_.body, [&](const auto& address) -> std::optional<std::string> {
                if (const auto* picture = compose_.findPicture(address)) return "cid:" + contentIdFor(picture->name);
                return {};
            });

        const auto from = chooseFrom();
        if (!from) return {MessageId::anErrorOccurred, BuiltMessage::Refusal::sender};
        setSender(*from, *name);
        const Recipients recipients = addRecipients(*book);
        if (recipients.count > api_.settings().maxRecipientsPerMail) return {MessageId::tooManyComposeRecipients};
        if (recipients.someRefused) return {MessageId::anErrorOccurred, BuiltMessage::Refusal::externalRecipient};
        if (isDraft_ && recipients.count == 0) creator_.addTo(EmailAddress(noDraftRecipient));
        setOtherHeaders();
        setContents();

        auto mail = creator_.createEmail(true, api_.clientIp());
        if (mail) {
            (*mail)->addOriginEvent(EmailOrigin::webMail);
            const EmailAddress login = api_.account().getEmailAddress();
            (*mail)->setLogin(login);
            if (!api_.accounts().speaksForSendersOf(login, **mail)) (*mail)->noteStrangersText();
        }
        return {std::move(mail)};
    }

private:
    const std::string& contentIdFor(const std::string& attachment) {
        const auto [link, isNew] = contentIds_.try_emplace(toLowerCase(attachment));
        if (!isNew) return link->second;
        std::string name = link->first;
        for (char& c : name)
            if (!isMadeOf({&c, 1}, ".-")) c = '_';  // it stands in a header and in an address as it is
        return link->second = name + "@" + uintToString(contentIds_.size() - 1) + "-" + randomAlnum(20);
    }

    // Nothing when he has written another one's address there.
    std::optional<EmailAddress> chooseFrom() const {
        const EmailAddress own = api_.account().getEmailAddress();
        EmailAddress wanted;
        wanted.setAddress(fields_.from);
        if (!wanted.isValid()) return own;
        const bool mayEdit = api_.account().canEditFromAddress();
        if (mayEdit && (isDraft_ || api_.accounts().speaksFor(own, wanted))) return wanted;
        for (const EmailAddress& alias : api_.accounts().getReceivingAddresses(own))
            if (alias.isSameAddress(wanted)) return alias;
        return mayEdit ? std::nullopt : std::optional(own);
    }

    void setSender(EmailAddress from, const std::string& name) {
        from.setPersonalName(name);
        creator_.setFrom(from, true);
        const AccountOptions& options = api_.session().accountOptions();
        if (options.useWebMailReplyTo) creator_.setReplyTo(options.webMailReplyTo);
        creator_.setRequestReadReceipt(!isDraft_ && options.useRequestReadReceipt);
    }

    struct Recipients {
        std::size_t count = 0;
        bool someRefused = false;
    };
    Recipients addRecipients(const AddressBook& book) {
        Recipients recipients;
        for (const auto& [text, add] : {std::pair{&fields_.to, &MailCreator::addTo},
                                        {&fields_.cc, &MailCreator::addCc},
                                        {&fields_.bcc, &MailCreator::addBcc}}) {
            for (const EmailAddress& address : splitRecipients(*text, book)) {
                if (!isDraft_ && !api_.mayWriteTo(address))
                    recipients.someRefused = true;
                else if (++recipients.count <= api_.settings().maxRecipientsPerMail)
                    (creator_.*add)(address);
            }
        }
        return recipients;
    }

    void setOtherHeaders() {
        const IPAddress origin = api_.settings().useXOriginatingIP ? api_.clientIp() : IPAddress();
        creator_.setHostName(server_.host);
        creator_.setReceivedInfo(server_.host, origin, "HTTP", server_.receivedComment);
        creator_.setOriginatingIP(origin);
        creator_.setMailer(server_.mailer);
        creator_.setSubject(fields_.subject);
        creator_.setInReplyTo(fields_.inReplyTo);
        creator_.setImportance(fields_.importance);
        if (isDraft_) creator_.setDraftNumber(draftVersion);
    }

    std::string footer() const {
        if (!api_.settings().useBaseMessage) return {};
        std::string text = "\r\n\r\n" + std::string(76, '_') + "\r\n" + api_.settings().baseMessage.text;
        FailureTagProcessor tags;
        tags.setContext(api_.clientIp(), server_.administrator);
        tags.replaceTags(text);
        return text;
    }

    void setContents() {
        const std::string body = (fields_.html ? htmlDocument : plainText)(std::move(fields_.body), footer());
        if (fields_.html)
            creator_.setBodyHtml(body, true);
        else
            creator_.setBodyText(body);
        for (const ComposeAttachmentFile& attachment : compose_.attachments())
            creator_.addAttachment(attachment.kind, attachment.name, attachment.file.path(),
                                   contentIds_[toLowerCase(attachment.name)]);
    }

    WebMailApiSession& api_;
    const WebMailCompose& compose_;
    ComposeFields fields_;  // as they leave the server
    const bool isDraft_;
    const ServerNames server_{api_.systems()};
    std::unordered_map<std::string, std::string> contentIds_;  // by the attachment's name in small letters
    MailCreator creator_;
};

}  // namespace

BuiltMessage buildMessage(WebMailApiSession& api, const WebMailCompose& compose, ComposeFields fields,
                          BuildFor purpose) {
    return MessageBuilder(api, compose, std::move(fields), purpose).build();
}

}  // namespace ovx
