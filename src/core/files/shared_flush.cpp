#include "core/files/shared_flush.h"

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

}  // namespace ovx
