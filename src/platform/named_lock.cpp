#include "platform/named_lock.h"

#include <fcntl.h>

#include <algorithm>
#include <thread>

#include "platform/descriptor.h"
namespace ovx::platform {

// A thread that sleeps in the system's own queue for the lock. It outlives the one who asked when that one goes first.
struct NamedLock::Watch {
    Descriptor file;
    WakeUp free;
};

NamedLock::NamedLock(std::string_view name) : path_(namedObjectPath(name, "lock")) {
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
    while (!(held_ = lockDescriptor(fd_, LOCK_EX | LOCK_NB)) && Clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return held_;
}
void NamedLock::release() {
    if (held_) (void)lockDescriptor(fd_, LOCK_UN);
    held_ = false;
}
bool NamedLock::isHeldBySomebody() const {
    if (held_ || fd_ < 0) return held_;
    if (!lockDescriptor(fd_, LOCK_SH | LOCK_NB)) return true;
    (void)lockDescriptor(fd_, LOCK_UN);
    return false;
}

const WakeUp& NamedLock::whenFree() {
    if (watch_) return watch_->free;
    watch_ = std::make_shared<Watch>();
    if (!isHeldBySomebody()) {
        watch_->free.set();
        return watch_->free;
    }
    watch_->file.reset(::open(path_.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    std::thread([watch = watch_] {
        (void)lockDescriptor(watch->file.get(), LOCK_SH);
        watch->file.reset();
        watch->free.set();
    }).detach();
    return watch_->free;
}
void NamedLock::removeName() const { (void)::unlink(path_.c_str()); }

}  // namespace ovx::platform
