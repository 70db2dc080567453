#include "core/files/lock_file.h"

#include <algorithm>
#include <thread>

namespace ovx {

platform::Done LockFileGateway::acquire(std::chrono::milliseconds limit) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::microseconds longestPause = std::chrono::milliseconds(50);
    if (isHeld()) return {};
    if (path_.empty()) return platform::Cause::absent();
    const auto end = Clock::now() + limit;
    // The system offers no wait for a lock that ends in time, so the attempts grow apart.
    for (auto pause = std::chrono::microseconds(500);; pause = std::min(pause * 2, longestPause)) {
        const auto opened = file_.open(path_, platform::File::Open::create);
        const auto now = Clock::now();
        if (now >= end || !opened.cause().isLocked()) return opened;  // nothing but a holder is worth a wait
        std::this_thread::sleep_for(std::min<Clock::duration>(pause, end - now));
    }
}

}  // namespace ovx
