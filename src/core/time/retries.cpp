#include "core/time/retries.h"

#include <algorithm>

#include "platform/clock.h"
namespace ovx {

void Retries::note(std::string_view name, bool succeeded) {
    std::scoped_lock hold(lock_);
    const auto known = failed_.find(name);
    if (succeeded) {
        if (known != failed_.end()) failed_.erase(known);
        return;
    }
    const Time wait = known == failed_.end() ? first_ : std::min(2 * known->second.wait, most_);
    failed_.insert_or_assign(std::string(name), Failed{wait, platform::steadyNow() + wait});
}

bool Retries::hasAny() const {
    std::scoped_lock hold(lock_);
    return !failed_.empty();
}
bool Retries::isAnyDue() const {
    std::scoped_lock hold(lock_);
    return std::any_of(failed_.begin(), failed_.end(),
                       [now = platform::steadyNow()](const auto& each) { return each.second.due <= now; });
}
bool Retries::isDue(std::string_view name) const {
    std::scoped_lock hold(lock_);
    const auto known = failed_.find(name);
    return known != failed_.end() && known->second.due <= platform::steadyNow();
}

}  // namespace ovx
