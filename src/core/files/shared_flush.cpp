#include "core/files/shared_flush.h"

#include "platform/files.h"
namespace ovx {

bool SharedFlush::flush(const std::string& folder) {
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
        const bool isFlushed = platform::flushFolder(folder);
        hold.lock();
        ended_ = begun_;
        if (!isFlushed) lastFailed_ = ended_;
        done_.notify_all();
    }
    return lastFailed_ < mine;
}

}  // namespace ovx
