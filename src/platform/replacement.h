#pragma once
#include <string>
#include <string_view>

#include "platform/files.h"
namespace ovx::platform {

// For this folder alone: a file that will take the place of `target`, built beside it, so that one step puts it there.
// One that never gets there goes. Paths are native.
class Replacement {
public:
    explicit Replacement(std::string target);                  // under a name of its own
    Replacement(std::string target, std::string_view ending);  // beside the target, with this ending
    ~Replacement();
    Replacement(Replacement&& other) noexcept;
    Replacement& operator=(Replacement&&) = delete;

    File& file() { return file_; }
    // The whole content. Whoever could read the old file can read the new one, which is always younger. Answers its
    // time.
    Outcome<FileTime> write(std::string_view content);
    Done flush();
    Done takePlace(bool overwrite);
    const std::string& target() const { return target_; }  // links followed

    // Fails when `to` exists, within one file system.
    static Done moveNative(const std::string& from, const std::string& to);
    static std::string followLink(std::string target);

private:
    void open();
    void keepOwner();
    std::string target_, path_;
    File file_;
};

// Some file systems keep whole seconds, or every other one: the file's time grows until the difference shows.
Outcome<FileTime> makeYoungerThan(File& file, FileTime old);

}  // namespace ovx::platform
