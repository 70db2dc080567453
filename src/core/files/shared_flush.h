#pragma once
#include <condition_variable>
#include <cstdint>
#include <future>
#include <map>
#include <string>

#include "platform/mutex.h"
#include "platform/outcome.h"
namespace ovx {

// Makes the names in one folder survive a power cut. Threads that ask at the same time share one flush.
class SharedFlush {
public:
    // The folder holds what the caller has put there before.
    platform::Done flush(const std::string& folder);

private:
    platform::Mutex lock_;
    std::condition_variable done_;
    std::uint64_t begun_ GUARDED_BY(lock_) = 0;
    std::uint64_t ended_ GUARDED_BY(lock_) = 0;
    std::uint64_t lastFailed_ GUARDED_BY(lock_) = 0;
    platform::Cause lastCause_ GUARDED_BY(lock_);
};

// Makes what was written into a file survive a power cut.
platform::Done flushFile(const std::string& path);

// The same for files to which much is added, one after the other: all who ask for one within a moment share a flush.
class GatheredFlushes {
public:
    platform::Done flush(const std::string& path);

private:
    platform::Mutex lock_;
    std::map<std::string, std::shared_future<platform::Done>> next_ GUARDED_BY(lock_);  // those that did not begin yet
};

}  // namespace ovx
