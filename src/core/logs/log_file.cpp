#include "core/logs/log_file.h"

#include <algorithm>

#include "core/files/paths.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "platform/clock.h"
namespace ovx {

LogFile::~LogFile() { flush(); }

void LogFile::setBaseName(std::string_view base) {
    std::scoped_lock hold(lock_);
    if (base_ == base) return;
    base_ = base;
    rebuildPath();
}
void LogFile::setPath(std::string_view path) {
    std::scoped_lock hold(lock_);
    base_.clear();
    changePath(std::string(path));
}
void LogFile::setFileNumber(std::uint32_t number) {
    std::scoped_lock hold(lock_);
    if (number_ == number) return;
    number_ = number;
    if (!base_.empty()) rebuildPath();
}
std::uint32_t LogFile::getFileNumber() const {
    std::scoped_lock hold(lock_);
    return number_;
}
void LogFile::setMaxSizeKB(std::uint32_t kb) {
    std::scoped_lock hold(lock_);
    maxSizeKB_ = std::max(kb, 2u);
}
void LogFile::setCacheKB(std::uint32_t kb) {
    std::scoped_lock hold(lock_);
    cacheKB_ = kb;
}
void LogFile::setLevel(Level level) {
    std::scoped_lock hold(lock_);
    level_ = level;
}
bool LogFile::writeLine(std::string_view text, bool debugLine) {
    constexpr std::size_t fullCache = 25600;
    const std::string clean = controlCharactersToBlanks(text);
    std::scoped_lock hold(lock_);
    if (level_ == Level::nothing || (level_ == Level::normal && debugLine)) return true;
    cache_.append(timeText()).append(" -> ").append(clean).append("\r\n");
    if (cache_.size() <= std::min(std::size_t(cacheKB_) * 1024, fullCache)) return true;
    const bool direct = cacheKB_ == 0;
    const bool written = write(cache_);
    cache_.clear();
    return written || !direct;
}
void LogFile::flush() {
    std::scoped_lock hold(lock_);
    if (!cache_.empty()) (void)write(cache_);
    cache_.clear();
}

// The file stays open. Whoever removes or renames it (an administrator, the clean-up of old logs) makes it begin anew.
bool LogFile::open() {
    const auto tryToOpen = [this]() NEEDS_LOCK(lock_) { return file_.open(path_, platform::File::Open::append); };
    // Somebody may have removed its folder as well. What lies above that is not the log's.
    const bool opened =
        tryToOpen() || (file_.whyNotOpen().isAbsent() && platform::makeFolder(getFolderPart(path_)) && tryToOpen());
    if (!opened) return false;
    fileSize_ = file_.size();
    return true;
}
bool LogFile::write(std::string_view text) {
    if (!file_.isStillAt(path_) && !open()) return false;
    while (!base_.empty() && (fileSize_ + 512) / 1024 > maxSizeKB_) {
        ++number_;
        path_ = base_ + std::to_string(number_) + ".txt";
        if (!open()) return false;
    }
    fileSize_ += text.size();
    return file_.write(text);
}
void LogFile::rebuildPath() { changePath(base_ + std::to_string(number_) + ".txt"); }
void LogFile::changePath(std::string path) {
    if (path_ == path) return;
    if (!cache_.empty()) (void)write(cache_);
    cache_.clear();
    file_.close();
    path_ = std::move(path);
}
const std::string& LogFile::timeText() {
    const platform::FileTime now = platform::now();
    const std::int64_t second = now / 1'000'000'000;
    if (second != timeSecond_) {
        timeText_ = formatRfc822Date(platform::toLocal(now), true, false);
        timeSecond_ = second;
    }
    return timeText_;
}

}  // namespace ovx
