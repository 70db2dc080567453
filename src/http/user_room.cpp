#include "http/user_room.h"

#include <algorithm>

#include "platform/clock.h"
namespace ovx {
namespace {
// Empty for who is of none.
std::string domainOf(const std::string& user) { return user.substr(std::min(user.rfind('@'), user.size())); }
}  // namespace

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

std::uint64_t UserRoom::takenBy(const std::string& holder) const {
    const auto known = taken_.find(holder);
    return known == taken_.end() ? 0 : known->second;
}

bool UserRoom::take(const std::string& user, std::uint64_t size, std::uint64_t own, platform::WakeUp* whenThereIsMore) {
    std::scoped_lock hold(lock_);
    const std::string domain = domainOf(user);
    const auto hasRoom = [&](const std::string& holder, std::uint64_t most) NEEDS_LOCK(lock_) {
        const std::uint64_t taken = takenBy(holder);
        return taken == own || taken + size <= most;
    };
    const bool fits = hasRoom(user, most_) && (domain.empty() || hasRoom(domain, mostOfDomain_));
    if (fits && size > 0) {
        taken_[user] += size;
        if (!domain.empty()) taken_[domain] += size;
    } else if (!fits && whenThereIsMore) {
        waiting_.push_back(whenThereIsMore);
    }
    return fits;
}

UserRoom::Place UserRoom::placeOf(const std::string& user, std::uint64_t size) {
    return {this, [user, size](UserRoom* room) { room->leave(user, size); }};
}

void UserRoom::leave(const std::string& user, std::uint64_t size) {
    if (size == 0) return;
    std::scoped_lock hold(lock_);
    for (const std::string& holder : {user, domainOf(user)})
        if (!holder.empty() && (taken_[holder] -= size) == 0) taken_.erase(holder);
    for (platform::WakeUp* one : waiting_) one->set();
}

}  // namespace ovx
