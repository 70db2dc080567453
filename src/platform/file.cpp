#include <fcntl.h>
#include <sys/sysmacros.h>

#include <cerrno>

#include "platform/descriptor.h"
#include "platform/files.h"
namespace ovx::platform {
namespace {

int flagsFor(File::Open how) {
    switch (how) {
        case File::Open::read: return O_RDONLY;
        case File::Open::write: return O_RDWR;
        case File::Open::create:
        case File::Open::createEmpty: return O_RDWR | O_CREAT;
        case File::Open::createNew: return O_RDWR | O_CREAT | O_EXCL;
        case File::Open::append: return O_RDWR | O_CREAT | O_APPEND;
    }
    return O_RDONLY;
}
// A new file is waited for: nobody but a passing reader can have found it already.
bool lock(int fd, File::Open how) {
    const int kind = how == File::Open::read        ? LOCK_SH | LOCK_NB
                     : how == File::Open::createNew ? LOCK_EX
                                                    : LOCK_EX | LOCK_NB;
    return lockDescriptor(fd, kind);
}
}  // namespace

File::File(File&& other) noexcept : fd_(std::exchange(other.fd_, -1)), device_(other.device_), inode_(other.inode_) {}
File& File::operator=(File&& other) noexcept {
    if (this != &other) {
        close();
        fd_ = std::exchange(other.fd_, -1);
        device_ = other.device_;
        inode_ = other.inode_;
    }
    return *this;
}

bool File::open(std::string_view path, Open how) {
    close();
    const std::string native = nativePath(path);
    // Between opening and locking the file can be replaced or removed by its last holder; then the lock is on nothing.
    for (int attempt = 0; attempt < 16; ++attempt) {
        fd_ = ::open(native.c_str(), flagsFor(how) | O_CLOEXEC | O_NOCTTY, 0600);
        if (fd_ < 0) return false;
        struct stat s {};
        const bool good = ::fstat(fd_, &s) == 0 && !S_ISDIR(s.st_mode) && (how == Open::append || lock(fd_, how));
        if (!good) break;
        device_ = s.st_dev;
        inode_ = s.st_ino;
        if (how == Open::read || how == Open::append || isStillAt(path)) {
            if (how == Open::createEmpty && !truncate(0)) break;
            if (how == Open::write || how == Open::create) (void)::lseek(fd_, 0, SEEK_END);
            return true;
        }
        close();
        if (how == Open::createNew) return false;
    }
    close();
    return false;
}
void File::close() {
    if (fd_ < 0) return;
    (void)::flock(fd_, LOCK_UN);  // a child process that is just being started may hold a copy of the descriptor
    ::close(fd_);
    fd_ = -1;
}

std::optional<std::size_t> File::read(char* data, std::size_t most) {
    ssize_t n;
    do n = ::read(fd_, data, most);
    while (n < 0 && errno == EINTR);
    if (n < 0) return {};
    return std::size_t(n);
}
bool File::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t n = ::write(fd_, bytes.data(), bytes.size());
        if (n < 0 && errno == EINTR) continue;
        if (n <= 0) return false;
        bytes.remove_prefix(std::size_t(n));
    }
    return fd_ >= 0;
}
bool File::seek(std::uint64_t position) { return ::lseek(fd_, off_t(position), SEEK_SET) >= 0; }
std::uint64_t File::position() const {
    const off_t at = ::lseek(fd_, 0, SEEK_CUR);
    return at < 0 ? 0 : std::uint64_t(at);
}
std::uint64_t File::size() const {
    struct stat s {};
    return ::fstat(fd_, &s) == 0 ? std::uint64_t(s.st_size) : 0;
}
bool File::truncate(std::uint64_t size) { return ::ftruncate(fd_, off_t(size)) == 0; }
bool File::flush() { return ::fsync(fd_) == 0; }
bool File::flushData() { return ::fdatasync(fd_) == 0; }
std::optional<FileTime> File::lastWriteTime() const {
    struct stat s {};
    if (::fstat(fd_, &s) != 0) return {};
    return toFileTime(s.st_mtim);
}
bool File::setLastWriteTime(FileTime time) {
    const timespec times[2] = {{0, UTIME_OMIT}, toTimespec(time)};
    return ::futimens(fd_, times) == 0;
}
bool File::isStillAt(std::string_view path) const {
    // Asks for the number alone: whoever asks for times makes the next write keep a new one, which costs as much again.
    struct statx s {};
    return isOpen() && ::statx(AT_FDCWD, nativePath(path).c_str(), 0, STATX_INO, &s) == 0 && s.stx_ino == inode_ &&
           gnu_dev_makedev(s.stx_dev_major, s.stx_dev_minor) == device_;
}

}  // namespace ovx::platform
