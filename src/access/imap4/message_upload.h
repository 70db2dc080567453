#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "platform/files.h"
#include "store/mail_state.h"
namespace ovx {

// A message that a mail program hands over for a folder, kept octet for octet in a file of its own until it is stored.
class MessageUpload {
public:
    struct Target {
        std::string folder;
        MailFlags flags;
        std::string date = {};  // of arrival; empty: now
    };
    static platform::Outcome<std::unique_ptr<MessageUpload>> start(Target target);
    ~MessageUpload();
    MessageUpload(const MessageUpload&) = delete;
    MessageUpload& operator=(const MessageUpload&) = delete;

    void add(std::string_view octets);
    platform::Done finish();  // false when the disk did not take all of it

    const Target& target() const { return target_; }
    const std::string& getPath() const { return path_; }
    std::uint64_t getSizeKB() const { return (size_ + 512) / 1024; }

private:
    MessageUpload(Target target, std::string path) : target_(std::move(target)), path_(std::move(path)) {}

    const Target target_;
    const std::string path_;
    platform::File file_;
    std::uint64_t size_ = 0;
    platform::Done written_;
};

}  // namespace ovx
