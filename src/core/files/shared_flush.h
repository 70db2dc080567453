#pragma once
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>

#include "platform/outcome.h"
namespace ovx {

// Makes the names in one folder survive a power cut. Threads that ask at the same time share one flush.
class SharedFlush {
public:
    // The folder holds what the caller has put there before.
    platform::Done flush(const std::string& folder);

private:
    std::mutex lock_;
    std::condition_variable done_;
    std::uint64_t begun_ = 0, ended_ = 0, lastFailed_ = 0;
    platform::Cause lastCause_;
};

}  // namespace ovx
