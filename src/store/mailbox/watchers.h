#pragma once
#include <memory>
#include <vector>

#include "platform/mutex.h"
#include "platform/wake_up.h"
#include "store/account_sub_dir_state.h"
namespace ovx {

// Those who want to hear when an account changes, and the folders that they can then look at without a turn at it,
// however many they are. Any thread may call it.
class Watchers {
public:
    void add(platform::WakeUp& wake) {
        const std::scoped_lock hold(lock_);
        all_.push_back(&wake);
    }
    void remove(platform::WakeUp& wake) {
        const std::scoped_lock hold(lock_);
        std::erase(all_, &wake);
    }
    bool areThere() const {
        const std::scoped_lock hold(lock_);
        return !all_.empty();
    }
    void wake() {
        const std::scoped_lock hold(lock_);
        for (platform::WakeUp* one : all_) one->set();
    }

    // The folders as the latest change left them, for as long as the account keeps them.
    using Folders = std::vector<std::weak_ptr<const AccountSubDirState>>;
    void show(Folders folders) {
        const std::scoped_lock hold(lock_);
        folders_ = std::move(folders);
    }
    std::shared_ptr<const AccountSubDirState> findFolder(std::uint32_t dirUid) const {
        const std::scoped_lock hold(lock_);
        for (const auto& one : folders_)
            if (auto folder = one.lock(); folder && folder->getDirUid() == dirUid) return folder;
        return nullptr;
    }

private:
    mutable platform::Mutex lock_;
    std::vector<platform::WakeUp*> all_ GUARDED_BY(lock_);
    Folders folders_ GUARDED_BY(lock_);
};

}  // namespace ovx
