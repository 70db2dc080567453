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

// Room for large uploads that each user has, over all of his connections and sessions: what is too much together comes
// one after the other. Any thread may call.
class UserRoom {
public:
    explicit UserRoom(std::uint64_t most) : most_(most) {}

    // Holds its part as long as somebody keeps it.
    using Place = std::shared_ptr<void>;
    // Whoever is alone in his gets any size. Null when there was no room in time, or `stop` was set.
    Place waitFor(const std::string& user, std::uint64_t size, const platform::WakeUp& stop,
                  std::chrono::milliseconds patience);

private:
    bool take(const std::string& user, std::uint64_t size, platform::WakeUp& whenThereIsMore);
    void leave(const std::string& user, std::uint64_t size);

    const std::uint64_t most_;
    platform::Mutex lock_;
    std::unordered_map<std::string, std::uint64_t> taken_ GUARDED_BY(lock_);  // by those who have any
    std::vector<platform::WakeUp*> waiting_ GUARDED_BY(lock_);
};

}  // namespace ovx
