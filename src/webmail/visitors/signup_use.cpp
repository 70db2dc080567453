#include "webmail/visitors/signup_use.h"

#include "core/time/mail_dates.h"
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
