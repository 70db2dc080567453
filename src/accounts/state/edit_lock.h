#pragma once
#include <string>

#include "core/files/lock_file.h"
#include "core/result.h"
#include "platform/mutex.h"
namespace ovx {

// Who may edit the registry: the sessions of this process, which share the lock file "editsync" of the account root.
// Any thread may call it, but only one at a time `join`.
class EditLock {
public:
    enum class Joined { first, further };
    Result<Joined> join(const std::string& accountRoot);  // refused during a load hold, and for another process's sake
    void leave();                                         // the last one opens the lock file
    unsigned getSessionCount() const;

    void beginLoadHold();
    void endLoadHold();

    // For a change outside any session; refused while one is open, here or elsewhere.
    Result<LockFileGateway> takeAlone(const std::string& accountRoot) const;

private:
    mutable platform::Mutex lock_;  // held for moments only
    unsigned sessions_ GUARDED_BY(lock_) = 0;
    unsigned loadHolds_ GUARDED_BY(lock_) = 0;
    LockFileGateway file_ GUARDED_BY(lock_);
};

}  // namespace ovx
