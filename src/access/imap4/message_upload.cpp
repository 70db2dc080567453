#include "access/imap4/message_upload.h"

#include "core/time/mail_dates.h"
namespace ovx {

platform::Outcome<std::unique_ptr<MessageUpload>> MessageUpload::start(Target target) {
    auto path = platform::makeTemporaryFile("temp\\", "append");
    if (!path) return path.cause();
    std::unique_ptr<MessageUpload> upload(new MessageUpload(std::move(target), std::move(*path)));
    if (const auto opened = upload->file_.open(upload->path_, platform::File::Open::write); !opened)
        return opened.cause();
    return upload;
}
MessageUpload::~MessageUpload() {
    file_.close();
    (void)platform::removeFile(path_);
}

void MessageUpload::add(std::string_view octets) {
    size_ += octets.size();
    if (written_) written_ = file_.write(octets);
}
platform::Done MessageUpload::finish() {
    file_.close();
    if (!target_.date.empty()) (void)setFileTimeFromText(path_, target_.date);
    return written_;
}

}  // namespace ovx
