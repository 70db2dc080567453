#include "webmail/visitors/signup_use.h"

#include <chrono>
#include <utility>

#include "core/time/mail_dates.h"
#include "platform/clock.h"
namespace ovx {

Status SignupUse::canSignUp(const IPAddress& address, const WebMailSettings& limits) {
    std::scoped_lock hold(lock_);
    return judge(address, limits);
}

Status SignupUse::recordSignUp(const IPAddress& address, const WebMailSettings& limits) {
    std::scoped_lock hold(lock_);
    if (Status allowed = judge(address, limits); !allowed) return allowed;
    ++dayTotal_;
    if (counts_.size() < mostAddresses || counts_.contains(address)) ++counts_[address];
    return {};
}

void SignupUse::takeBack(const IPAddress& address) {
    std::scoped_lock hold(lock_);
    if (dayTotal_ > 0) --dayTotal_;  // midnight may have passed
    if (const auto own = counts_.find(address); own != counts_.end() && own->second > 0) --own->second;
}

void SignupUse::recordRefusedName(const IPAddress& address) {
    std::scoped_lock hold(lock_);
    startHour();
    if (refusedNames_.size() < mostAddresses || refusedNames_.contains(address)) ++refusedNames_[address];
}

bool SignupUse::hasTriedTooManyNames(const IPAddress& address) {
    std::scoped_lock hold(lock_);
    startHour();
    const auto own = refusedNames_.find(address);
    return own != refusedNames_.end() && own->second >= mostRefusedNames;
}

void SignupUse::startHour() {
    const std::int64_t now = std::chrono::duration_cast<std::chrono::hours>(platform::steadyNow()).count();
    if (std::exchange(hour_, now) != now) refusedNames_.clear();
}

Status SignupUse::judge(const IPAddress& address, const WebMailSettings& limits) {
    if (std::string today = currentDateStamp(); today != day_) {
        day_ = std::move(today);
        dayTotal_ = 0;
        counts_.clear();
    }
    if (dayTotal_ >= limits.maxSignupsPerDay) return MessageId::dailySignUpLimitReached;
    const auto own = counts_.find(address);
    if (own != counts_.end() && own->second >= limits.maxSignupsPerDayPerIP)
        return MessageId::dailyIPSignUpLimitReached;
    return {};
}

}  // namespace ovx
