#include "core/files/paths.h"
#include "core/text/escapes.h"
#include "core/time/mail_dates.h"
#include "webmail/mailbox/mailbox_endpoints.h"
#include "webmail/mailbox/message_body.h"
#include "webmail/mailbox/read_receipts.h"
#include "webmail/mailbox/special_folders.h"
#include "webmail/session/picture_links.h"
namespace ovx {
namespace {

// The reply that shows one message.
class MessageView {
public:
    MessageView(WebMailApiSession& api, const OpenMessage& message)
        : api_(api),
          folder_(api.folder()),
          mail_(message.state()),
          reader_(message.reader()),
          attachedPath_(message.attachedPath()) {
        const MessageBody body(reader_);
        fillAttachments(body);
        fillHeaders();
        fillBody(body);
        fillFolderInfo();
        fillNeighbours();
    }

    JsonValue::Object data;
    bool isTooMuch() const { return isTooMuch_; }  // beside what his browsers have not fetched

private:
    void fillAttachments(const MessageBody& body) {
        const std::vector<bool> isInline = body.findInlineParts();
        std::vector<AttachmentEntry> attachments = listAttachments(reader_);
        std::erase_if(attachments, std::mem_fn(&AttachmentEntry::isDraftFile));
        // The flag alone says whose it is: a stranger can send what looks like a draft.
        data["isDraft"] = !reader_.isNested() && mail_.flags.has(MailFlags::draft);
        std::erase_if(attachments, [&](const AttachmentEntry& entry) { return isInline[std::size_t(entry.index)]; });
        for (AttachmentEntry& entry : attachments) entry.sizeBytes = reader_.getPartDecodedSize(entry.index);
        data["attachments"] = attachmentsToJson(attachments);
    }

    void fillHeaders() {
        std::vector<EmailAddress> to, cc, bcc;
        reader_.copyToAddresses(to);
        reader_.copyCcAddresses(cc);
        reader_.copyBccAddresses(bcc);
        std::erase_if(to, [](const EmailAddress& address) { return address.getAddress() == noDraftRecipient; });
        data["uid"] = mail_.uid;
        data["subject"] = reader_.getDecodedSubject();
        data["date"] = mail_.formatDate(true, false);
        data["unixTime"] = toUnixTime(mail_.time);
        data["from"] = jsonAddress(reader_.getFromAddress());
        data["tos"] = jsonAddressList(to);
        data["ccs"] = jsonAddressList(cc);
        data["bccs"] = jsonAddressList(bcc);
        data["highPriority"] = reader_.getEnvelope().getPriority() == MailHeaderEnvelope::highPriority;
        data["isAttachedMail"] = reader_.isNested();
        data["canEditFilters"] = canBlockSender(api_.account(), reader_.getFromAddress());
    }

    void fillBody(const MessageBody& body) {
        const bool canViewHtml = !api_.settings().disableHTMLReading && reader_.hasHtmlPart();
        const bool canViewText = reader_.hasTextPart();
        const std::string wanted = toLowerCase(api_.query("view"));
        const bool prefersText = wanted == "text" || (wanted != "html" && !api_.settings().readHTMLFirst);
        const BodyView view = wanted == "source"                             ? BodyView::source
                              : !canViewHtml || (prefersText && canViewText) ? BodyView::text
                                                                             : BodyView::html;
        data["canViewHtml"] = canViewHtml;
        data["canViewText"] = canViewText;
        data["view"] = view == BodyView::source ? "source" : view == BodyView::text ? "text" : "html";
        data["bodyPath"] = writeBodyFile(body, view);
        data["lacksWebPictures"] = lacksWebPictures_;
    }

    // Its path; empty when it cannot be made.
    std::string writeBodyFile(const MessageBody& body, BodyView view) {
        std::string path = api_.session().createHandedFile("html").value_or("");
        platform::File file(path, platform::File::Open::write);
        std::uint64_t size = 0;
        const auto write = [&](std::string_view bytes) {
            isTooMuch_ = !api_.growPage(path, size += bytes.size());
            return !isTooMuch_ && file.write(bytes);
        };
        if (!file.isOpen() || !body.write(view, links(), write)) {
            api_.session().handedFiles().drop(path);
            return {};
        }
        replaceChar(path, '\\', '/');
        return path;
    }

    MessageBody::Links links() {
        const std::string uid = uintToString(mail_.uid);
        const auto picture = [this, uid](std::string_view contentId) {
            QueryParams params{{"folder", folder_.getName()}, {"uid", uid}};
            if (!attachedPath_.empty()) params.emplace_back("attachmentIndex", attachedPath_);
            params.emplace_back("cid", contentId);
            return api_.links().make(partPicturePath, params);
        };
        const auto webPicture = [this, isShown = showsWebPictures(api_)](std::string_view address) {
            lacksWebPictures_ |= !isShown;
            return std::string(isShown ? address : "");
        };
        return {.picture = picture,
                .webPicture = webPicture,
                .compose = "/Compose?folder=" + urlEscape(folder_.getName()) + "&mailtoUid=" + uid + "&mailto="};
    }

    void fillFolderInfo() {
        const SpecialFolders special(api_);
        data["folder"] = folder_.getName();
        data["page"] = folder_.pager().getPage();
        data["archiveFolder"] = special.archive;
        data["junkFolder"] = special.junk;
        data["openNextAfterDelete"] = api_.settings().openNextAfterDelete;
        data["useDeletedFolder"] = api_.session().accountOptions().usePutDeletedIntoDir;
        data["isDeletedFolder"] = equalsNoCase(folder_.getName(), special.deleted);
    }

    void fillNeighbours() {
        const auto index = folder_.indexOfUid(mail_.uid);
        data["previousUid"] = index && *index > 0 ? folder_.getMail(*index - 1).uid : 0;
        data["nextUid"] = index && *index + 1 < folder_.getCount() ? folder_.getMail(*index + 1).uid : 0;
    }

    WebMailApiSession& api_;
    const FolderView& folder_;
    const MailState& mail_;
    const MailReader& reader_;
    const std::string& attachedPath_;
    bool isTooMuch_ = false, lacksWebPictures_ = false;
};

// What is read into memory to show it.
std::uint64_t textSize(const MailReader& message) {
    const auto sizeOf = [&](TextForm form) {
        std::uint64_t size = 0;
        for (const int part : findTexts(message, form)) size += message.getPartBodySize(part);
        return size;
    };
    return std::max(sizeOf(TextForm::html), sizeOf(TextForm::plain));
}

}  // namespace

BaseVM getEmail(WebMailApiSession& api) {
    auto message = OpenMessage::find(api, api.query("uid"));
    if (!message) return errorResponse("errorUid");
    message->openAttachedMessage(api.query("attachmentIndex"));
    message->beginText(api, textSize(message->reader()));

    MessageView view(api, *message);
    if (view.isTooMuch()) return errorResponse("errorTooLarge");
    const ReceiptStep receipt = receiptStepFor(api, *message);
    view.data["readReceiptRequested"] = receipt == ReceiptStep::ask;
    if (receipt == ReceiptStep::send) sendReadReceipt(api, *message, false);
    if (const MailState& mail = message->state(); !mail.flags.has(MailFlags::seen))
        api.logOutcome("Mark Read", describeMessages(api.folder().getName(), uintToString(mail.uid)),
                       message->changeFlags(api, {.set = MailFlags::seen}).status);
    return dataResponse(std::move(view.data));
}

FileAnswer sendEmailAttachment(WebMailApiSession& api) {
    const QueryParams& params = api.call().request.getQueryParams();
    const auto message = OpenMessage::find(api, params);
    const int part = message ? findPart(message->reader(), params) : MailReader::none;
    return part == MailReader::none ? FileAnswer() : api.sendPart(message->reader(), part);
}

FileAnswer sendHandedFile(WebMailApiSession& api) { return api.sendHandedFile(api.query("path")); }

}  // namespace ovx
