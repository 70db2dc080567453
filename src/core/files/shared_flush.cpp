#include "core/files/shared_flush.h"

#include <thread>

#include "platform/files.h"
namespace ovx {

platform::Done SharedFlush::flush(const std::string& folder) {
    std::unique_lock hold(lock_);
    // One that runs already may have passed by what the caller has just put there: only the next one counts.
    const std::uint64_t mine = begun_ + 1;
    while (ended_ < mine) {
        if (begun_ > ended_) {
            done_.wait(hold);
            continue;
        }
        ++begun_;
        hold.unlock();
        const platform::Done flushed = platform::flushFolder(folder);
        hold.lock();
        ended_ = begun_;
        if (!flushed) {
            lastFailed_ = ended_;
            lastCause_ = flushed.cause();
        }
        done_.notify_all();
    }
    return lastFailed_ < mine ? platform::Cause() : lastCause_;
}

platform::Done flushFile(const std::string& path) {
    platform::File file(path, platform::File::Open::read);
    return file.isOpen() ? file.flushData() : platform::Done(file.whyNotOpen());
}

platform::Done GatheredFlushes::flush(const std::string& path) {
    constexpr std::chrono::milliseconds moment{50};
    std::promise<platform::Done> mine;
    std::unique_lock hold(lock_);
    const auto [place, isFirst] = next_.try_emplace(path);
    if (!isFirst) {
        const std::shared_future<platform::Done> theirs = place->second;
        hold.unlock();
        return theirs.get();
    }
    place->second = mine.get_future().share();
    hold.unlock();
    std::this_thread::sleep_for(moment);
    hold.lock();
    next_.erase(path);  // it may pass by what comes from now on
    hold.unlock();
    const platform::Done flushed = flushFile(path);
    mine.set_value(flushed);
    return flushed;
}

}  // namespace ovx
