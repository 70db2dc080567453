#include "core/files/paths.h"
#include "core/time/mail_dates.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/session/posted_names.h"
namespace ovx {

BaseVM getFileStore(WebMailApiSession& api) {
    std::size_t index = 0;
    const auto item = [&](const FileStoreDirState::FileStoreEntry& file) {
        return JsonValue::Object{{"index", index++},
                                 {"name", file.name},
                                 {"extension", getFileExtension(file.name)},
                                 {"modifiedDate", formatFileTimeRfc822(file.time, true, true, false)},
                                 {"unixTime", toUnixTime(file.time)},
                                 {"sizeKb", file.sizeKb}};
    };
    return dataResponse({{"canEditFileStore", api.account().canUseFileStore()},
                         {"files", jsonListOf(api.session().fileStore().files(), item)}});
}

BaseVM postFileStoreUpload(WebMailApiSession& api) {
    if (!api.account().canUseFileStore()) return {};
    const HTTPBody& body = api.posted().body();
    for (std::size_t i = 0; i < body.getUploadCount(); ++i) {
        const HTTPBody::Upload upload = body.getUpload(i);
        if (upload.fileName.empty()) continue;
        const auto file = TemporaryFile::create();
        if (!file || !body.saveUpload(i, file->path())) return errorResponse("errorUpload");
        const auto stored = api.account().addFileStoreFile(webMailClient, file->path(), upload.fileName);
        const std::string details = upload.fileName + " (" + uintToString(roundedKB(upload.size)) + " KB)";
        if (!api.logOutcome("Upload File to File Store", details, stored.status())) return errorResponse("errorUpload");
    }
    return {};
}

BaseVM postFileStoreDelete(WebMailApiSession& api) {
    if (!api.account().canUseFileStore()) return {};
    const FileStoreDirState store = api.session().fileStore();
    const auto names = postedNames(api.field("names"), [&](std::string_view name) { return store.contains(name); });
    std::vector<bool> isGone(store.getCount());
    std::vector<std::string> failed;
    Status whyNot;
    std::size_t count = 0;
    for (const std::string& name : names) {
        const auto index = store.findFile(name);  // to the store itself a missing file is a deleted one
        const Status deleted = index && !isGone[*index]
                                   ? api.account().deleteFileStoreFile(webMailClient, store.getFile(*index).name)
                                   : MessageId::accountFileDoesNotExist;
        if (!deleted) {
            failed.push_back(name);
            whyNot = deleted;
            continue;
        }
        isGone[*index] = true;
        ++count;
    }
    if (!failed.empty()) api.log().logError("Delete File from File Store", describeNames(failed), whyNot);
    if (count == 0) return errorResponse(names.size() > 1 ? "errorDeleteFiles" : "errorDeleteFile");
    api.log().logResult("Delete Files from File Store", uintToString(count) + " deleted.", true);
    return {};
}

FileAnswer sendFileStoreFile(WebMailApiSession& api) {
    const FileStoreDirState store = api.session().fileStore();
    const auto index = store.findFile(api.query("name"));
    if (!index) return {};
    return api.sendFile(store.getFilePath(*index), getFileExtension(store.getFile(*index).name));
}

}  // namespace ovx
