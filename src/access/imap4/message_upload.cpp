#include "access/imap4/message_upload.h"

#include "core/time/mail_dates.h"
namespace ovx {

std::unique_ptr<MessageUpload> MessageUpload::start(Target target) {
    auto path = platform::makeTemporaryFile("temp\\", "append");
    if (!path) return nullptr;
    std::unique_ptr<MessageUpload> upload(new MessageUpload(std::move(target), std::move(*path)));
    if (!upload->file_.open(upload->path_, platform::File::Open::write)) return nullptr;
    return upload;
}
MessageUpload::~MessageUpload() {
    file_.close();
    (void)platform::removeFile(path_);
}

void MessageUpload::add(std::string_view octets) {
    size_ += octets.size();
    if (!failed_) failed_ = !file_.write(octets);
}
bool MessageUpload::finish() {
    file_.close();
    if (!target_.date.empty()) (void)setFileTimeFromText(path_, target_.date);
    return !failed_;
}

}  // namespace ovx
