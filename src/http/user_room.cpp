#include "http/user_room.h"

#include "platform/clock.h"
namespace ovx {

UserRoom::Place UserRoom::enter(const std::string& user, std::uint64_t size, std::uint64_t own) {
    return take(user, size, own, nullptr) ? placeOf(user, size) : nullptr;
}

UserRoom::Place UserRoom::waitFor(const std::string& user, std::uint64_t size, const platform::WakeUp& stop,
                                  std::chrono::milliseconds patience) {
    const auto end = platform::steadyNow() + patience;
    platform::WakeUp more;
    while (!take(user, size, 0, &more)) {
        const bool woken = platform::waitForAny({&more, &stop}, end - platform::steadyNow());
        std::scoped_lock hold(lock_);
        std::erase(waiting_, &more);
        if (!woken || stop.isSet()) return nullptr;
        more.clear();
    }
    return placeOf(user, size);
}

bool UserRoom::take(const std::string& user, std::uint64_t size, std::uint64_t own, platform::WakeUp* whenThereIsMore) {
    std::scoped_lock hold(lock_);
    const auto known = taken_.find(user);
    const std::uint64_t taken = known == taken_.end() ? 0 : known->second;
    const bool fits = taken == own || taken + size <= most_;
    if (fits && size > 0)
        taken_[user] = taken + size;
    else if (!fits && whenThereIsMore)
        waiting_.push_back(whenThereIsMore);
    return fits;
}

UserRoom::Place UserRoom::placeOf(const std::string& user, std::uint64_t size) {
    return {this, [user, size](UserRoom* room) { room->leave(user, size); }};
}

void UserRoom::leave(const std::string& user, std::uint64_t size) {
    if (size == 0) return;
    std::scoped_lock hold(lock_);
    if ((taken_[user] -= size) == 0) taken_.erase(user);
    for (platform::WakeUp* one : waiting_) one->set();
}

}  // namespace ovx
