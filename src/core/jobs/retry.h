#pragma once
#include <chrono>
#include <optional>
#include <thread>

#include "platform/clock.h"
namespace ovx {

// For files that somebody else may hold for a moment: tries until it works or the time is up, once in any case.
template <class Attempt>
bool retryFor(std::chrono::milliseconds limit, Attempt&& attempt) {
    const auto end = platform::steadyNow() + limit;
    while (!attempt()) {
        if (platform::steadyNow() >= end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(250));
    }
    return true;
}

// The same for what answers its cause: nothing but a holder is worth a wait. Answers the last attempt.
template <class Attempt>
auto retryWhileLocked(std::chrono::milliseconds limit, Attempt&& attempt) {
    std::optional<decltype(attempt())> last;
    retryFor(limit, [&] { return !last.emplace(attempt()).cause().isLocked(); });
    return std::move(*last);
}

}  // namespace ovx
