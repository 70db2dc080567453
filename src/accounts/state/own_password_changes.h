#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/ascii.h"
#include "platform/clock.h"
#include "platform/mutex.h"
namespace ovx {

// How often users have set their own passwords today. Where logins go by the name alone, a login that no longer works
// tells that somebody of that name has the same password: whoever tries one after the other must not get far. It lives
// in memory only.
class OwnPasswordChanges {
public:
    static constexpr unsigned mostADay = 10;

    bool take(std::string_view account) {  // false when it was one too many
        const std::int64_t today = platform::now() / 1'000'000'000 / 86400;
        std::scoped_lock hold(lock_);
        if (day_ != today) counts_.clear();
        day_ = today;
        unsigned& count = counts_[std::string(account)];
        return count < mostADay && ++count > 0;
    }

private:
    platform::Mutex lock_;
    std::int64_t day_ GUARDED_BY(lock_) = 0;
    std::unordered_map<std::string, unsigned, HashNoCase, EqualNoCase> counts_ GUARDED_BY(lock_);
};

}  // namespace ovx
