/*
 * Holds the file `editsync` in the accounts root while sessions are open. The first `join` takes
 * it, further ones are only counted, and the last `leave` lets it go. While a load hold lasts,
 * `join` refuses.
 */
#include "accounts/state/edit_lock.h"
namespace ovx {
namespace {
Result<EditLock::Hold> takeFile(const std::string& accountRoot) {
    const auto file = std::make_shared<LockFileGateway>(accountRoot + "editsync");
    if (const auto held = file->acquire(std::chrono::seconds(1)); !held)
        return Status(MessageId::accountsDirectoryLocked, held.cause());
    return file;
}
}  // namespace

Result<EditLock::Joined> EditLock::join(const std::string& accountRoot) {
    std::unique_lock hold(lock_);
    if (loadHolds_ > 0) return MessageId::accountsDirectoryLocked;
    if (sessions_++ > 0) return Joined::further;
    // Taking the file may wait for a second, and other callers should not wait with it.
    hold.unlock();
    auto file = takeFile(accountRoot);
    hold.lock();
    if (!file) {
        // Without this the next `join` would count as a further one and never try the file.
        --sessions_;
        return file.status();
    }
    file_ = *file;
    return Joined::first;
}
void EditLock::leave() {
    const std::scoped_lock hold(lock_);
    if (--sessions_ == 0) file_.reset();
}
unsigned EditLock::getSessionCount() const {
    const std::scoped_lock hold(lock_);
    return sessions_;
}

void EditLock::beginLoadHold() {
    const std::scoped_lock hold(lock_);
    ++loadHolds_;
}
void EditLock::endLoadHold() {
    const std::scoped_lock hold(lock_);
    --loadHolds_;
}

Result<EditLock::Hold> EditLock::takeBeside(const std::string& accountRoot) const {
    {
        const std::scoped_lock hold(lock_);
        if (file_) return file_;
    }
    return takeFile(accountRoot);
}

}  // namespace ovx
