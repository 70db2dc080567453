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

File::File(File&& other) noexcept
    : fd_(std::exchange(other.fd_, -1)), refusal_(other.refusal_), device_(other.device_), inode_(other.inode_) {}
File& File::operator=(File&& other) noexcept {
    if (this != &other) {
        close();
        fd_ = std::exchange(other.fd_, -1);
        refusal_ = other.refusal_;
        device_ = other.device_;
        inode_ = other.inode_;
    }
    return *this;
}

Done File::open(std::string_view path, Open how) {
    refusal_ = openAndLock(path, how).cause();
    if (refusal_) close();
    return refusal_;
}
Done File::openAndLock(std::string_view path, Open how) {
    const std::string native = nativePath(path);
    // Between opening and locking the file can be replaced or removed by its last holder; then the lock is on nothing.
    for (int attempt = 0; attempt < 16; ++attempt) {
        close();
        fd_ = ::open(native.c_str(), flagsFor(how) | O_CLOEXEC | O_NOCTTY, 0600);
        struct stat s {};
        if (fd_ < 0 || ::fstat(fd_, &s) != 0) return Cause::last();
        if (S_ISDIR(s.st_mode)) return Cause(EISDIR);
        if (how != Open::append && !lock(fd_, how)) return Cause::last();
        device_ = s.st_dev;
        inode_ = s.st_ino;
        if (how == Open::read || how == Open::append || isStillAt(path)) {
            if (how == Open::write || how == Open::create) (void)::lseek(fd_, 0, SEEK_END);
            return how == Open::createEmpty ? truncate(0) : Done();
        }
        if (how == Open::createNew) break;
    }
    return Cause::locked();
}
void File::close() {
    if (fd_ < 0) return;
    (void)::flock(fd_, LOCK_UN);  // a child process that is just being started may hold a copy of the descriptor
    ::close(fd_);
    fd_ = -1;
}

Outcome<std::size_t> File::read(char* data, std::size_t most) {
    ssize_t n;
    do n = ::read(fd_, data, most);
    while (n < 0 && errno == EINTR);
    if (n < 0) return Cause::last();
    return std::size_t(n);
}
Done File::write(std::string_view bytes) {
    if (!isOpen()) return refusal_ ? refusal_ : Cause(EBADF);
    while (!bytes.empty()) {
        const ssize_t n = ::write(fd_, bytes.data(), bytes.size());
        if (n < 0 && errno == EINTR) continue;
        if (n <= 0) return Cause::last();
        bytes.remove_prefix(std::size_t(n));
    }
    return {};
}
Done File::seek(std::uint64_t position) {
    return ::lseek(fd_, off_t(position), SEEK_SET) >= 0 ? Done() : Cause::last();
}
std::uint64_t File::position() const {
    const off_t at = ::lseek(fd_, 0, SEEK_CUR);
    return at < 0 ? 0 : std::uint64_t(at);
}
std::uint64_t File::size() const {
    struct stat s {};
    return ::fstat(fd_, &s) == 0 ? std::uint64_t(s.st_size) : 0;
}
Done File::truncate(std::uint64_t size) { return resultOf(::ftruncate(fd_, off_t(size))); }
void File::writeOut() {
    constexpr unsigned all = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
    (void)::sync_file_range(fd_, 0, 0, all);
}
Done File::flush() { return FlushesLater::isOn() ? Done() : resultOf(::fsync(fd_)); }
Done File::flushData() { return FlushesLater::isOn() ? Done() : resultOf(::fdatasync(fd_)); }
Outcome<FileTime> File::lastWriteTime() const {
    struct stat s {};
    if (::fstat(fd_, &s) != 0) return Cause::last();
    return toFileTime(s.st_mtim);
}
Done File::setLastWriteTime(FileTime time) {
    const timespec times[2] = {{0, UTIME_OMIT}, toTimespec(time)};
    return resultOf(::futimens(fd_, times));
}
bool File::isStillAt(std::string_view path) const {
    // Asks for the number alone: whoever asks for times makes the next write keep a new one, which costs as much again.
    struct statx s {};
    return isOpen() && ::statx(AT_FDCWD, nativePath(path).c_str(), 0, STATX_INO, &s) == 0 && s.stx_ino == inode_ &&
           gnu_dev_makedev(s.stx_dev_major, s.stx_dev_minor) == device_;
}

}  // namespace ovx::platform
