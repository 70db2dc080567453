#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {

// Room for something large that each user has, over all of his connections and sessions. Whoever is alone in his gets
// any size; beside that, what is too much together has to wait or is refused. A domain may have a limit as well, since
// its administrator can make any number of users. Any thread may call.
class UserRoom {
public:
    explicit UserRoom(std::uint64_t most, std::uint64_t mostOfDomain = UINT64_MAX)
        : most_(most), mostOfDomain_(mostOfDomain) {}

    // Holds its part as long as somebody keeps it.
    using Place = std::shared_ptr<void>;
    // Null when there is no room now. `own` of what the user has there belongs to the same thing.
    Place enter(const std::string& user, std::uint64_t size, std::uint64_t own = 0);
    // Waits for room. Null when there was none in time, or `stop` was set.
    Place waitFor(const std::string& user, std::uint64_t size, const platform::WakeUp& stop,
                  std::chrono::milliseconds patience);

private:
    std::uint64_t takenBy(const std::string& holder) const NEEDS_LOCK(lock_);
    bool take(const std::string& user, std::uint64_t size, std::uint64_t own, platform::WakeUp* whenThereIsMore);
    void leave(const std::string& user, std::uint64_t size);
    Place placeOf(const std::string& user, std::uint64_t size);

    const std::uint64_t most_, mostOfDomain_;
    platform::Mutex lock_;
    std::unordered_map<std::string, std::uint64_t> taken_ GUARDED_BY(lock_);  // by users and "@domain"
    std::vector<platform::WakeUp*> waiting_ GUARDED_BY(lock_);
};

}  // namespace ovx
