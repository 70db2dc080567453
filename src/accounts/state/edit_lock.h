#pragma once
#include <memory>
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

    // For a change outside any session, which those of this process do not mind. Refused while another one edits.
    using Hold = std::shared_ptr<LockFileGateway>;
    Result<Hold> takeBeside(const std::string& accountRoot) const;

private:
    mutable platform::Mutex lock_;  // held for moments only
    unsigned sessions_ GUARDED_BY(lock_) = 0;
    unsigned loadHolds_ GUARDED_BY(lock_) = 0;
    Hold file_ GUARDED_BY(lock_);
};

}  // namespace ovx
