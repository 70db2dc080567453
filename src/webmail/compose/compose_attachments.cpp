#include "core/files/paths.h"
#include "webmail/compose/compose_endpoints.h"
#include "webmail/compose/mails_being_written.h"
#include "webmail/session/message_parts.h"
#include "webmail/session/posted_names.h"
namespace ovx {
namespace {

using Kind = MailCreator::Attachment;

BaseVM listOf(const WebMailApiSession& api, const WebMailCompose& compose) {
    std::vector<AttachmentEntry> entries;
    for (const ComposeAttachmentFile& a : compose.attachments()) {
        const bool isMessage = a.kind == Kind::message;
        entries.push_back({a.name, int(entries.size()), a.sizeKB * 1024, isMessage,
                           std::string(getFileExtension(a.name)), isMessage ? std::string() : linkTo(a, api)});
    }
    return dataResponse({{"attachments", attachmentsToJson(entries)}});
}

std::string describe(const std::string& name, std::uint64_t kb) { return name + " (" + uintToString(kb) + " KB)"; }

BaseVM refuseOtherMail() { return errorResponse("errorAttachmentsLost"); }

BaseVM refuseTooLarge(const WebMailApi& api, std::string_view action, const std::string& name, std::uint64_t kb) {
    api.log().logResult(action, describe(name, kb) + ": Attachment too large.", false);
    return errorResponse("errorAttachmentUploadTooLarge");
}

BaseVM refuseOtherMails(const WebMailApi& api, std::string_view action, const std::string& name, std::uint64_t kb) {
    api.log().logResult(action, describe(name, kb) + ": Unsent mails hold too much.", false);
    return errorResponse("errorUnsentAttachments");
}

}  // namespace

BaseVM postComposeAttachmentUpload(WebMailApiSession& api) {
    constexpr std::string_view action = "Upload Attachment";
    WebMailCompose* const compose = MailsBeingWritten::of(api).find(api);
    if (!compose || compose->hasLostFiles()) return refuseOtherMail();
    const HTTPBody& body = api.posted().body();
    for (std::size_t i = 0; i < body.getUploadCount(); ++i) {
        const HTTPBody::Upload upload = body.getUpload(i);
        if (upload.fileName.empty()) continue;
        const std::uint64_t kb = roundedKB(upload.size);
        if (!compose->hasRoomFor(kb, api.account())) return refuseTooLarge(api, action, upload.fileName, kb);
        auto file = TemporaryFile::create();
        if (!file) return errorResponse("errorAttachmentUpload");
        auto place = compose->takeRoom(*file, kb);
        if (!place) return refuseOtherMails(api, action, upload.fileName, kb);
        if (!body.saveUpload(i, file->path())) return errorResponse("errorAttachmentUpload");
        const ComposeAttachmentFile& added =
            compose->addAttachment({Kind::file, upload.fileName, std::move(*file), std::move(place)});
        api.log().logResult(action, describe(added.name, kb), true);
    }
    return listOf(api, *compose);
}

// All of them or none.
BaseVM postComposeAttachmentFileStore(WebMailApiSession& api) {
    constexpr std::string_view action = "Add Attachment From File Store";
    WebMailCompose* const compose = MailsBeingWritten::of(api).find(api);
    if (!compose) return refuseOtherMail();
    const FileStoreDirState store = api.session().fileStore();
    std::vector<ComposeAttachmentFile> copies;
    std::uint64_t totalKB = 0;
    const auto isStored = [&](std::string_view name) { return store.contains(name); };
    for (const std::string& name : postedNames(api.field("names"), isStored)) {
        const auto index = store.findFile(name);
        if (!index) return errorResponse("errorAttachmentUpload");
        const auto& stored = store.getFile(*index);
        // With those before it, or one name given often enough would fill the disk.
        if (!compose->hasRoomFor(totalKB + copies.size() + stored.sizeKb, api.account()))
            return refuseTooLarge(api, action, stored.name, stored.sizeKb);
        auto file = TemporaryFile::create();
        if (!file) return errorResponse("errorAttachmentUpload");
        auto place = compose->takeRoom(*file, stored.sizeKb);
        if (!place) return refuseOtherMails(api, action, stored.name, stored.sizeKb);
        if (!platform::copyFile(store.getFilePath(*index), file->path(), true))
            return errorResponse("errorAttachmentUpload");
        totalKB +=
            copies.emplace_back(ComposeAttachmentFile{Kind::file, name, std::move(*file), std::move(place)}).sizeKB;
    }
    for (ComposeAttachmentFile& copy : copies) compose->addAttachment(std::move(copy));
    api.log().logResult("Add Attachments From File Store",
                        uintToString(copies.size()) + " files, " + uintToString(totalKB) + " KB", true);
    return listOf(api, *compose);
}

BaseVM postComposeAttachmentDelete(WebMailApiSession& api) {
    WebMailCompose* const compose = MailsBeingWritten::of(api).find(api);
    if (!compose) return refuseOtherMail();
    const std::string name = api.field("name");
    api.log().logResult("Delete Attachment", name, true);
    compose->removeAttachment(name);
    return {};
}

FileAnswer sendComposeAttachment(WebMailApiSession& api) {
    MailsBeingWritten& mails = MailsBeingWritten::of(api);
    const std::string name = api.query("name");
    const ComposeAttachmentFile* attachment = nullptr;
    if (api.call().isByLink) {
        attachment = mails.findLinked(api, name, api.query("file"));
    } else {
        const WebMailCompose* const compose = mails.find(api);
        if (!compose || compose->hasLostFiles()) return refuseOtherMail();
        attachment = compose->findAttachment(name);
    }
    if (!attachment) return {};
    return api.sendFile(attachment->file.path(),
                        attachment->kind == Kind::message ? "txt" : getFileExtension(attachment->name));
}

}  // namespace ovx
