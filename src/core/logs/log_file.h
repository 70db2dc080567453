#pragma once
#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files.h"
#include "platform/mutex.h"
namespace ovx {

// One text log: either numbered (base name, number, ".txt"; a new number once a file has grown past its size) or one
// fixed path. Each line gets the local time in front. Lines of many threads never mix, and control characters in them
// become blanks.
class LogFile {
public:
    enum class Level { all = 0, nothing = 1, normal = 2, debug = 3 };
    LogFile() = default;
    ~LogFile();
    LogFile(const LogFile&) = delete;
    LogFile& operator=(const LogFile&) = delete;

    void setBaseName(std::string_view base);  // numbered; by custom it ends in "_"
    void setPath(std::string_view path);      // fixed
    void setFileNumber(std::uint32_t number);
    std::uint32_t getFileNumber() const;  // grows; its owner keeps it in the settings
    void setMaxSizeKB(std::uint32_t kb);  // 2 at least
    void setCacheKB(std::uint32_t kb);    // 0: every line is written at once
    void setLevel(Level level);
    Level getLevel() const { return level_; }  // asked for each line that a client sends

    bool writeLine(std::string_view text, bool debugLine = false);
    void flush();

private:
    bool write(std::string_view text) NEEDS_LOCK(lock_);
    bool open() NEEDS_LOCK(lock_);
    void rebuildPath() NEEDS_LOCK(lock_);
    void changePath(std::string path) NEEDS_LOCK(lock_);  // what is cached still goes to the old file
    const std::string& timeText() NEEDS_LOCK(lock_);

    std::atomic<Level> level_{Level::all};
    mutable platform::Mutex lock_;
    std::string path_ GUARDED_BY(lock_);
    std::string base_ GUARDED_BY(lock_);
    std::uint32_t number_ GUARDED_BY(lock_) = 0;
    std::uint32_t maxSizeKB_ GUARDED_BY(lock_) = 50;
    std::uint32_t cacheKB_ GUARDED_BY(lock_) = 0;
    std::string cache_ GUARDED_BY(lock_);
    platform::File file_ GUARDED_BY(lock_);
    std::uint64_t fileSize_ GUARDED_BY(lock_) = 0;
    std::int64_t timeSecond_ GUARDED_BY(lock_) = -1;  // of the text below, which is made once a second
    std::string timeText_ GUARDED_BY(lock_);
};

}  // namespace ovx
