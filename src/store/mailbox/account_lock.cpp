#include "store/mailbox/account_lock.h"

#include <utility>

#include "store/hurry.h"
namespace ovx {
namespace {
constexpr std::chrono::milliseconds shortTurn{250};
constexpr std::chrono::milliseconds longestWait = std::chrono::minutes(1);  // for the lock file
}  // namespace

platform::Done AccountLock::enter(Hurry* hurry) {
    std::unique_lock hold(lock_);
    while (isEntered_) {
        const Clock::time_point tooLong = enteredAt_ + shortTurn;
        if (!hurry) {
            left_.wait(hold);
        } else if (Clock::now() < tooLong) {
            left_.wait_until(hold, tooLong);
        } else {
            hurry->metBusyAccount = true;
            if (hurry->whenFree) turnedAway_.push_back(hurry->whenFree);
            return platform::Cause::locked();
        }
    }
    isEntered_ = true;
    enteredAt_ = Clock::now();
    hurry_ = hurry;
    return {};
}

void AccountLock::leave() {
    file_.release();
    std::unique_lock hold(lock_);
    isEntered_ = false;
    const auto turnedAway = std::exchange(turnedAway_, {});
    hold.unlock();
    left_.notify_one();
    for (const auto& whenFree : turnedAway) whenFree();
}

platform::Done AccountLock::holdLockFile() {
    // Those in a hurry do not find out one after the other that the holder takes long.
    const auto limit = !hurry_ ? longestWait : fileWasBusy_ ? std::chrono::milliseconds(0) : shortTurn;
    const platform::Done held = file_.acquire(limit);
    fileWasBusy_ = held.cause().isLocked();
    if (hurry_ && fileWasBusy_) hurry_->metBusyAccount = true;
    return held;
}

}  // namespace ovx
