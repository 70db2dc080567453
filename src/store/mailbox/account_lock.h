#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <string_view>
#include <vector>

#include "core/files/lock_file.h"
#include "platform/mutex.h"
namespace ovx {
struct Hurry;

// Whose turn it is at an account: one operation of this process at a time, and for those that change something no other
// process either. Whoever is in a hurry is turned away while a turn takes long.
class AccountLock {
public:
    platform::Done enter(Hurry* hurry = nullptr);  // which lives until it leaves
    void leave();                                  // gives the lock file back too

    // For the thread that has entered.
    void setLockFile(std::string_view path) { file_.setPath(path); }  // while it is not held
    platform::Done holdLockFile();                                    // until it leaves
    bool holdsLockFile() const { return file_.isHeld(); }

private:
    using Clock = std::chrono::steady_clock;

    platform::Mutex lock_;  // for moments
    std::condition_variable left_;
    bool isEntered_ GUARDED_BY(lock_) = false;
    Clock::time_point enteredAt_ GUARDED_BY(lock_);
    std::vector<std::function<void()>> turnedAway_ GUARDED_BY(lock_);

    Hurry* hurry_ = nullptr;
    LockFileGateway file_;
    bool fileWasBusy_ = false;  // at the last try
};

}  // namespace ovx
