#include "accounts/state/new_passwords.h"

#include "core/text/strings.h"
#include "core/time/mail_dates.h"
namespace ovx {

void NewPasswords::learn(const Registry& before, const Registry& after) {
    if (!before.isKnown(RecordKind::users)) return;
    std::vector<std::string> changed;
    eachChangedUser(before, after, [&](std::string_view domain, const User* was, const User* is) {
        if (is && !(was && was->password == is->password))
            changed.push_back(toLowerCase(joinAddress(is->name.str(), domain)));
    });
    if (changed.empty()) return;
    const std::scoped_lock hold(lock_);
    if (std::string today = currentDateStamp(); today != day_) {
        day_ = std::move(today);
        counts_.clear();
    }
    for (const std::string& account : changed) ++counts_[account];
}

bool NewPasswords::areTooMany(std::string_view user, std::string_view domain) const {
    const std::scoped_lock hold(lock_);
    const auto count = counts_.find(toLowerCase(joinAddress(user, domain)));
    return count != counts_.end() && count->second > mostADay && day_ == currentDateStamp();
}

}  // namespace ovx
