#include "http/user_room.h"

#include "platform/clock.h"
namespace ovx {

UserRoom::Place UserRoom::waitFor(const std::string& user, std::uint64_t size, const platform::WakeUp& stop,
                                  std::chrono::milliseconds patience) {
    const auto end = platform::steadyNow() + patience;
    platform::WakeUp more;
    while (!take(user, size, more)) {
        const bool woken = platform::waitForAny({&more, &stop}, end - platform::steadyNow());
        std::scoped_lock hold(lock_);
        std::erase(waiting_, &more);
        if (!woken || stop.isSet()) return nullptr;
        more.clear();
    }
    return {this, [user, size](UserRoom* room) { room->leave(user, size); }};
}

bool UserRoom::take(const std::string& user, std::uint64_t size, platform::WakeUp& whenThereIsMore) {
    std::scoped_lock hold(lock_);
    const auto known = taken_.find(user);
    const bool fits = known == taken_.end() || known->second + size <= most_;
    if (fits)
        taken_[user] += size;
    else
        waiting_.push_back(&whenThereIsMore);
    return fits;
}

void UserRoom::leave(const std::string& user, std::uint64_t size) {
    std::scoped_lock hold(lock_);
    if ((taken_[user] -= size) == 0) taken_.erase(user);
    for (platform::WakeUp* one : waiting_) one->set();
}

}  // namespace ovx
