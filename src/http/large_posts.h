#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/wake_up.h"
namespace ovx {

// What each user posts at a time, over all of his connections: small requests pass, and large ones that are too much
// together come in one after the other. Any thread may call.
class LargePosts {
public:
    static constexpr std::uint64_t smallSize = 262'144, mostAtOnce = 50'331'648;  // a larger one comes in alone

    // Holds its place as long as somebody keeps it.
    using Place = std::shared_ptr<void>;
    // Waits for room. Null when there was none in time, or `stop` was set.
    Place enter(const std::string& user, std::uint64_t size, const platform::WakeUp& stop,
                std::chrono::milliseconds patience);

private:
    bool takeRoom(const std::string& user, std::uint64_t size, platform::WakeUp& whenThereIsMore);
    void leave(const std::string& user, std::uint64_t size);

    std::mutex lock_;                                       // guards what follows
    std::unordered_map<std::string, std::uint64_t> bytes_;  // of those who have any
    std::vector<platform::WakeUp*> waiting_;
};

}  // namespace ovx
