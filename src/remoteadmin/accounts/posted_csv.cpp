#include "remoteadmin/accounts/posted_csv.h"

#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {
bool isCsvName(std::string_view name) { return equalsNoCase(getFileExtension(name), "csv"); }
}  // namespace

PostedCsv::~PostedCsv() {
    if (!copy_.empty()) api_.session().files.drop(copy_);
}

std::string_view PostedCsv::openUpload() {
    constexpr std::string_view notUploaded = "errorFileUpload", invalid = "errorFileInvalid";
    const HTTPBody& body = api_.form().body();
    if (body.getKind() != HTTPBodyKind::multipart) return notUploaded;
    const auto upload = body.findUpload("file");
    if (upload) name_ = body.getUpload(*upload).fileName;
    if (name_.empty()) return invalid;
    if (!isCsvName(name_)) return "errorFile";

    copy_ = api_.session().files.create(api_.path(), HandedFiles::Life::session).value_or("");
    if (copy_.empty() || !body.saveUpload(*upload, copy_)) return notUploaded;
    return file_->openRead(copy_) ? std::string_view() : invalid;
}

bool PostedCsv::openOnServer(std::string_view path) {
    name_ = path;
    return isCsvName(path) && platform::fileExists(path) && file_->openRead(path);
}

JsonValue PostedCsv::listColumns(bool byIndex) const {
    JsonValue choices;
    const auto offer = [&](const std::string& key, const std::string& description) {
        choices.append(JsonValue::Object{{"key", key}, {"description", description}});
    };
    offer({}, {});
    for (std::size_t i = 0; i < file_->getColumnCount(); ++i) {
        const std::string title = file_->getColumnName(i);
        if (byIndex)
            offer(uintToString(i), "#" + uintToString(i + 1) + " (" + title + ")");
        else
            offer(title, title);
    }
    return choices;
}

bool isCommitPhase(const RAApi& api) { return equalsNoCase(api.query("phase"), "commit"); }

}  // namespace ovx
