#pragma once
#include <chrono>
#include <string>
#include <string_view>

#include "platform/files.h"
namespace ovx {

// Excludes other threads and other processes from a folder while it holds the folder's lock file ("sync", "editsync").
// The file is empty and stays. A crashed holder leaves nothing locked.
class LockFileGateway {
public:
    LockFileGateway() = default;
    explicit LockFileGateway(std::string_view path) : path_(path) {}
    void setPath(std::string_view path) { path_ = path; }  // while nothing is held

    // True at once when this object holds it already. A limit of 0 makes one attempt.
    platform::Done acquire(std::chrono::milliseconds limit);
    void release() { file_.close(); }
    bool isHeld() const { return file_.isOpen(); }

private:
    std::string path_;
    platform::File file_;
};

}  // namespace ovx
