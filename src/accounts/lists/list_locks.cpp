#include "accounts/lists/list_locks.h"
namespace ovx {

ListLocks::Hold::Hold(ListLocks& locks, std::string_view file) : locks_(locks) {
    {
        const std::scoped_lock hold(locks_.lock_);
        entry_ = locks_.entries_.try_emplace(std::string(file)).first;
        ++entry_->second.users;
    }
    entry_->second.lock.lock();
}
ListLocks::Hold::~Hold() {
    entry_->second.lock.unlock();
    const std::scoped_lock hold(locks_.lock_);
    if (--entry_->second.users == 0) locks_.entries_.erase(entry_);
}

}  // namespace ovx
