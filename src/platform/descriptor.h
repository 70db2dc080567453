#pragma once
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "platform/file_time.h"
#include "platform/native_paths.h"
#include "platform/outcome.h"
namespace ovx::platform {

// For this folder alone: an open descriptor and who closes it.
class Descriptor {
public:
    explicit Descriptor(int fd = -1) : fd_(fd) {}
    ~Descriptor() { reset(); }
    Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        if (this != &other) reset(std::exchange(other.fd_, -1));
        return *this;
    }
    void reset(int fd = -1) {
        if (fd_ >= 0) ::close(fd_);
        fd_ = fd;
    }
    int get() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }

private:
    int fd_;
};

// Of a system call that answers 0 when it has worked.
inline Done resultOf(int answer) { return answer == 0 ? Done() : Cause::last(); }

// `kind` as `flock` takes it; a signal does not end the wait.
inline bool lockDescriptor(int fd, int kind) {
    int result;
    do result = ::flock(fd, kind);
    while (result != 0 && errno == EINTR);
    return result == 0;
}

inline FileTime toFileTime(const timespec& t) { return FileTime(t.tv_sec) * 1'000'000'000 + t.tv_nsec; }
inline timespec toTimespec(FileTime t) {
    const FileTime rest = ((t % 1'000'000'000) + 1'000'000'000) % 1'000'000'000;
    return {time_t((t - rest) / 1'000'000'000), long(rest)};
}
// What stands at a path, links followed.
inline Outcome<struct stat> look(std::string_view path) {
    struct stat s {};
    if (::stat(nativePath(path).c_str(), &s) != 0) return Cause::last();
    return s;
}

}  // namespace ovx::platform
