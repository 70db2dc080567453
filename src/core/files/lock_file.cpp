#include "core/files/lock_file.h"

#include <algorithm>
#include <thread>

namespace ovx {

bool LockFileGateway::acquire(std::chrono::milliseconds limit) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::microseconds longestPause = std::chrono::milliseconds(50);
    if (isHeld()) return true;
    if (path_.empty()) return false;
    const auto end = Clock::now() + limit;
    // The system offers no wait for a lock that ends in time, so the attempts grow apart.
    for (auto pause = std::chrono::microseconds(500);; pause = std::min(pause * 2, longestPause)) {
        if (file_.open(path_, platform::File::Open::create)) return true;
        const auto now = Clock::now();
        if (now >= end || !platform::fileExists(path_)) return false;  // a file that cannot be made is not worth a wait
        std::this_thread::sleep_for(std::min<Clock::duration>(pause, end - now));
    }
}

}  // namespace ovx
