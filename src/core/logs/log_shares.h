#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/mutex.h"
namespace ovx {
class LogFile;

// What each client may write into the logs, over all services. One who connects anew all the time would fill the disk
// and hide what others did. Beyond his share his lines are left out, and once a minute each log tells how many.
class LogShares {
public:
    static constexpr unsigned linesPerMinute = 1000;
    // Nor more bytes than these, of which he gets back some each minute: they make 100 MB a day.
    static constexpr std::int64_t mostBytes = 8 << 20, bytesPerMinute = 64 << 10;

    // False when a line is to be left out. One that must be written counts all the same.
    bool take(const std::string& client, std::size_t bytes, bool isNeeded, const LogFile& log);
    // "5400 lines of 127.0.0.9, 12 lines of ann@example.com": what this log left out since it was last told; empty when
    // there is nothing to tell now.
    std::string takeNews(const LogFile& log);

private:
    using Time = std::chrono::milliseconds;
    struct Share {
        Time since{0}, filledUpTo{0};  // since then the lines count; by then the bytes are given back
        unsigned lines = 0;
        std::int64_t bytes = 0;
        void giveBack(Time now);
    };
    void forgetOthers(Time now) NEEDS_LOCK(lock_);
    struct LeftOut {
        Time since;
        std::map<std::string, std::uint64_t> lines;  // by client
    };

    platform::Mutex lock_;
    std::unordered_map<std::string, Share> shares_ GUARDED_BY(lock_);
    std::unordered_map<const LogFile*, LeftOut> leftOut_ GUARDED_BY(lock_);
    Time lastForgotten_ GUARDED_BY(lock_){0};
};

}  // namespace ovx
