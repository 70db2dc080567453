#include "platform/named_lock.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <thread>

#include "platform/ascii.h"
#include "platform/descriptor.h"
#include "platform/wake_up.h"
namespace ovx::platform {
namespace {

bool lock(int fd, int kind) {
    int result;
    do result = ::flock(fd, kind);
    while (result != 0 && errno == EINTR);
    return result == 0;
}
// Where every program of the same user looks for the locks.
std::string lockFolder() {
    for (const char* folder : {"/run", "/run/lock"})
        if (::access(folder, W_OK) == 0) return folder;
    return "/tmp";
}
std::string pathFor(std::string_view name) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string path = lockFolder() + "/ovx-";
    for (const char c : name) {
        const auto byte = static_cast<unsigned char>(c);
        const bool plain =
            (c >= '0' && c <= '9') || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z') || c == '_' || c == '-';
        if (plain)
            path += c;
        else
            path.append({'%', digits[byte >> 4], digits[byte & 15]});
    }
    return path + ".lock";
}
}  // namespace

// A thread that sleeps in the system's own queue for the lock. It outlives the one who asked when that one stops early.
struct NamedLock::Watch {
    Descriptor file;
    WakeUp free;
};

NamedLock::NamedLock(std::string_view name) : path_(pathFor(name)) {
    fd_ = ::open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
}
NamedLock::~NamedLock() {
    release();
    if (fd_ >= 0) ::close(fd_);
}

bool NamedLock::acquire(std::chrono::milliseconds limit) {
    using Clock = std::chrono::steady_clock;
    if (held_ || fd_ < 0) return held_;
    // Whoever only asks whether it is held does so by holding it for an instant, which must not look like a holder.
    const auto end = Clock::now() + std::max(limit, std::chrono::milliseconds(20));
    while (!(held_ = lock(fd_, LOCK_EX | LOCK_NB)) && Clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return held_;
}
void NamedLock::release() {
    if (held_) (void)lock(fd_, LOCK_UN);
    held_ = false;
}
bool NamedLock::isHeldBySomebody() const {
    if (held_ || fd_ < 0) return held_;
    if (!lock(fd_, LOCK_SH | LOCK_NB)) return true;
    (void)lock(fd_, LOCK_UN);
    return false;
}

bool NamedLock::waitUntilFree(int stop) {
    if (!watch_) {
        if (!isHeldBySomebody()) return true;
        watch_ = std::make_shared<Watch>();
        watch_->file.reset(::open(path_.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
        std::thread([watch = watch_] {
            (void)lock(watch->file.get(), LOCK_SH);
            watch->file.reset();
            watch->free.set();
        }).detach();
    }
    pollfd either[2] = {{watch_->free.descriptor(), POLLIN, 0}, {stop, POLLIN, 0}};
    while (::poll(either, 2, -1) < 0 && errno == EINTR) continue;
    if (either[0].revents == 0) return false;
    watch_.reset();
    return true;
}

}  // namespace ovx::platform
