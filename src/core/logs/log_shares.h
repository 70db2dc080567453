#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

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

    // Whoever does the same over and over is told of once: a failure at its first time, all else after so many within a
    // minute. True when the line is to be left out for that. The key is the line without what changes each time.
    static constexpr unsigned mostAlike = 20;
    bool isRepeated(const std::string& key, const std::string& line, bool isFailure, const LogFile& log);
    // Once a minute for each of them: the line, and how often it was left out.
    struct Repeats {
        std::string line;
        std::uint64_t count = 0;
    };
    std::vector<Repeats> takeRepeats(const LogFile& log);

    // False when a line is to be left out. One that is needed has twice the share, one that must be written has no end;
    // both count.
    enum class Need { usual, needed, always };
    bool take(const std::string& client, std::size_t bytes, Need need, const LogFile& log);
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

    static constexpr std::size_t mostRepeated = 100'000;  // lines at a time; more are not compared
    struct Alike {
        Time since;
        unsigned written = 0;
        Repeats leftOut;
    };

    platform::Mutex lock_;
    std::unordered_map<const LogFile*, std::unordered_map<std::string, Alike>> alike_ GUARDED_BY(lock_);
    std::size_t alikeCount_ GUARDED_BY(lock_) = 0;
    std::unordered_map<std::string, Share> shares_ GUARDED_BY(lock_);
    std::unordered_map<const LogFile*, LeftOut> leftOut_ GUARDED_BY(lock_);
    Time lastForgotten_ GUARDED_BY(lock_){0};
};

}  // namespace ovx
