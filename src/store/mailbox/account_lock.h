#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string_view>
#include <vector>

#include "core/files/lock_file.h"
namespace ovx {

// Whose turn it is at an account: one operation of this process at a time, and for those that change something no other
// process either. Threads that work `WithoutWaiting` are turned away while a turn takes long.
class AccountLock {
public:
    platform::Done enter();
    void leave();  // gives the lock file back too

    // For the thread that has entered.
    void setLockFile(std::string_view path) { file_.setPath(path); }  // while it is not held
    platform::Done holdLockFile();                                    // until it leaves
    bool holdsLockFile() const { return file_.isHeld(); }

private:
    using Clock = std::chrono::steady_clock;

    std::mutex lock_;  // guards the four below, for moments
    std::condition_variable left_;
    bool isEntered_ = false;
    Clock::time_point enteredAt_;
    std::vector<std::function<void()>> turnedAway_;

    LockFileGateway file_;
    bool fileWasBusy_ = false;  // at the last try
};

}  // namespace ovx
