#pragma once
#include <chrono>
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

}  // namespace ovx
