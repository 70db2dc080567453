#include <algorithm>

#include "accounts/accounts.h"
#include "core/crypto/session_ids.h"
#include "core/text/base64.h"
#include "core/text/line_ends.h"
#include "message/html/html_text.h"
#include "message/part_file_names.h"
#include "records/store/signatures.h"
#include "webmail/compose/compose_endpoints.h"
#include "webmail/compose/draft_file.h"
#include "webmail/compose/finished_mails.h"
#include "webmail/compose/mails_being_written.h"
#include "webmail/compose/original_message.h"
#include "webmail/session/open_message.h"
#include "webmail/session/picture_links.h"
namespace ovx {
namespace {

// "Lunch" of " RE: Fwd:Lunch"
std::string_view withoutPrefixes(std::string_view subject) {
    subject = trim(subject);
    while (startsWithNoCase(subject, "fwd:") || startsWithNoCase(subject, "fw:") || startsWithNoCase(subject, "re:"))
        subject = trimLeft(subject.substr(subject.find(':') + 1));
    return subject;
}

// Begins a mail, and answers the form that shows it.
class ComposeForm {
public:
    explicit ComposeForm(WebMailApiSession& api)
        : api_(api),
          compose_(MailsBeingWritten::of(api).begin(api)),
          fields_(newComposeFields(api)),
          mode_(api.query("mode")) {
        fillFromAndAliases();
    }

    BaseVM open() {
        auto message = OpenMessage::find(api_, api_.query("uid"));
        if (message) message->beginText(api_, message->state().size);
        if (mode_ == "edit") return message && openDraft(*message) ? reply() : refuse("errorEditDraft");

        if (const std::string mailto = api_.query("mailto"); !isBlank(mailto)) {
            tos_.emplace_back(mailto);
            fields_.subject = api_.query("subject");
        }
        if (message)
            answer(message->reader());
        else
            fields_.body = signature(&Signatures::enabled, &Signatures::signature);
        return reply();
    }

private:
    void fillFromAndAliases() {
        const EmailAddress own = api_.account().getEmailAddress();
        const AccountOptions& options = api_.session().accountOptions();
        fields_.from = own.getAddress();
        aliases_.push_back(own.getAddress());
        for (const EmailAddress& alias : api_.accounts().getReceivingAddresses(own)) {
            if (alias.isSameAddress(own)) continue;
            aliases_.push_back(alias.getAddress());
            if (options.useWebMailDefaultFromAddress && alias.isSameAddress(options.webMailDefaultFromAddress))
                fields_.from = alias.getAddress();
        }
    }

    // On a line of its own; nothing when it is switched off.
    std::string signature(bool Signatures::*isOn, SignatureText Signatures::*which) {
        const auto signatures = api_.account().load<Signatures>();
        if (!signatures || !((*signatures).*isOn)) return {};
        const SignatureText& signature = (*signatures).*which;
        if (!fields_.html) return "\r\n" + htmlToText(signature.str());
        unsigned count = 0;
        return "<br />" +
               replacePictures(signature.str(), [&](const std::string& address) -> std::optional<std::string> {
                   if (isSessionPicture(address)) return std::string();  // older versions stored them
                   if (!startsWithNoCase(address, "cid:")) return {};
                   const auto* picture = signature.findPicture(std::string_view(address).substr(4));
                   return picture ? attachPicture(*picture, ++count) : std::string();
               });
    }

    std::string attachPicture(const SignatureText::Picture& picture, unsigned number) {
        const auto content = base64DecodeBytes(picture.content);
        auto file = TemporaryFile::create([&](const auto& sink) { return content && sink(*content); });
        if (!file) return {};
        const std::string name = "signature_" + uintToString(number) + "." + getPictureExtension(picture.type);
        const auto* added = compose_.attach(api_.account(), MailCreator::Attachment::file, name, std::move(*file));
        return added ? linkTo(*added, api_) : std::string();
    }

    void answer(const MailReader& message) {
        const bool isForward = mode_ == "forward" || mode_ == "forwardAsAttachment";
        if (isForward && message.getEnvelope().getPriority() == MailHeaderEnvelope::highPriority)
            fields_.importance = MailHeaderEnvelope::highPriority;
        fields_.subject = (isForward ? "Fwd: " : "Re: ") + std::string(withoutPrefixes(message.getDecodedSubject()));
        if (mode_ == "reply" || mode_ == "replyAll") fillReplyRecipients(message);

        OriginalMessage original(api_, compose_, message, fields_.html);
        if (auto quote = original.quote())
            fields_.body =
                signature(&Signatures::enableReplyForward, &Signatures::signatureReplyForward) + std::move(*quote);
        compose_.noteText(fields_);
        if (mode_ == "forward") attachments_ = original.copyAttachments();
        if (mode_ == "forwardAsAttachment") attachments_ = original.attachWhole();
    }

    void fillReplyRecipients(const MailReader& message) {
        const MailHeaderEnvelope& header = message.getEnvelope();
        fields_.inReplyTo = header.getMessageId();
        tos_.emplace_back((header.getReplyTo().empty() ? header.getFrom() : header.getReplyTo()).getAddress());
        // A reply to one's own message is meant for those who got it. Another's can ask for answers to this address.
        const auto isOwn = [&](const EmailAddress& one) { return listContainsNoCase(aliases_, one.getAddress()); };
        if (mode_ != "replyAll" && !(isOwn(header.getFrom()) && isOwn(tos_.front()))) return;
        const auto addOthers = [&](std::string_view field, std::vector<EmailAddress>& list) {
            for (const EmailAddress& other : message.readRecipients(field))
                if (!other.empty() && !listContainsNoCase(aliases_, other.getAddress()))
                    list.emplace_back(other.getAddress());
        };
        addOthers("To", tos_);
        addOthers("Cc", ccs_);
    }

    // Only the flag says that it is one: a stranger can send the rest.
    bool openDraft(const OpenMessage& message) {
        if (!message.state().flags.has(MailFlags::draft)) return false;
        const std::vector<AttachmentEntry> parts = listAttachments(message.reader());
        const auto form = std::ranges::find_if(parts, &AttachmentEntry::isDraftFile);
        if (form == parts.end()) return false;
        std::string file;
        const std::uint64_t most = api_.account().getMaxMailSizeBytes();
        const auto take = [&](std::string_view bytes) { return (file += bytes).size() <= most; };
        if (!message.reader().writePartContent(form->index, take)) return false;
        auto saved = loadDraftState(file);
        if (!saved) return false;

        fields_ = std::move(*saved);
        if (fields_.html && !api_.settings().allowHTMLComposing) fields_.convertBodyToText();
        compose_.draft = {api_.folder().getName(), message.state().uid, message.state().getSuffix()};
        compose_.noteText(fields_);
        OriginalMessage original(api_, compose_, message.reader(), fields_.html);
        attachments_ = original.copyAttachments();
        if (fields_.html) linkPictures();
        for (const auto& [text, list] : {std::pair{&fields_.to, &tos_}, {&fields_.cc, &ccs_}, {&fields_.bcc, &bccs_}})
            for (const std::string& piece : splitString(*text, ';')) list->emplace_back(piece);
        return true;
    }

    // "10:30.png" comes back from the draft as "1030.png".
    void linkPictures() {
        fields_.body = replacePictures(fields_.body, [&](const std::string& address) -> std::optional<std::string> {
            const auto picture = findAttachmentPicture(address);
            if (!picture) return {};
            const auto* attached = compose_.findAttachment(picture->name);
            if (!attached) attached = compose_.findAttachment(toReadableFileName(picture->name));
            return attached ? linkTo(*attached, api_) : std::string();
        });
    }

    std::string sentAs() const {
        if (!compose_.draft) return uintToString(compose_.number);
        return api_.context().finishedMails.numberOfDraft(api_.userName(), compose_.draft->uid);
    }

    BaseVM refuse(std::string_view error) {
        MailsBeingWritten::of(api_).end(compose_);
        return errorResponse(error);
    }

    BaseVM reply() {
        if (compose_.lacksRoom()) return refuse("errorUnsentAttachments");
        removeSessionIds(fields_.body);  // from what older versions have stored or sent
        compose_.inReplyTo = fields_.inReplyTo;
        compose_.noteText(fields_);
        const FolderView& folder = api_.folder();
        BaseVM form = dataResponse({
            {"uid", textToULong(api_.query("uid"))},
            {"mode", mode_},
            {"number", compose_.number},
            {"sentAs", sentAs()},
            {"folder", folder.getName()},
            {"page", folder.pager().getPage()},
            {"canComposeHtml", api_.settings().allowHTMLComposing},
            {"canEditFrom", api_.account().canEditFromAddress()},
            {"canSaveDraft", api_.session().accountOptions().useSaveDraftsIntoDir},
            {"isAttachedMail", false},
            {"date", ""},
            {"from", fields_.from},
            {"aliases", jsonList(aliases_)},
            {"tos", jsonAddressList(tos_)},
            {"ccs", jsonAddressList(ccs_)},
            {"bccs", jsonAddressList(bccs_)},
            {"subject", fields_.subject},
            {"view", fields_.html ? "html" : "text"},
            {"attachments", attachmentsToJson(attachments_)},
            {"useCopyTo", fields_.useCopyTo},
            {"copyToFolder", fields_.copyToFolder},
            {"importance", int(fields_.importance)},
        });
        form.data["body"] = std::move(fields_.body);  // in the list it would be copied
        return form;
    }

    WebMailApiSession& api_;
    WebMailCompose& compose_;
    ComposeFields fields_;
    const std::string mode_;
    std::vector<std::string> aliases_;  // the account's own address first
    std::vector<EmailAddress> tos_, ccs_, bccs_;
    std::vector<AttachmentEntry> attachments_;
};

BaseVM convertBody(const WebMailApiSession& api, std::string (*convert)(std::string_view)) {
    std::string body = convert(api.field("body"));
    if (body.size() > api.account().getMaxMailSizeBytes()) return errorResponse("errorTooLarge");
    BaseVM reply;
    reply.data["body"] = std::move(body);
    return reply;
}

}  // namespace

BaseVM getCompose(WebMailApiSession& api) { return ComposeForm(api).open(); }

BaseVM postComposeConvertBodyToHtml(WebMailApiSession& api) {
    return convertBody(api, [](std::string_view text) { return textToHtml(withLineEnds(text)); });
}
BaseVM postComposeConvertBodyToText(WebMailApiSession& api) { return convertBody(api, htmlToText); }

}  // namespace ovx
