#pragma once
#include <chrono>
#include <cstdlib>
#include <thread>
namespace ovx {

// For tests: waits for what another thread or process is about to do. False when it has not happened after a minute, or
// after five seconds in a test program that somebody runs by itself: he may be waiting for a test to fail.
template <class Condition>
bool waitUntil(Condition&& condition) {
    const bool isAmongMany = std::getenv("CTEST_INTERACTIVE_DEBUG_MODE");  // ctest sets it
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(isAmongMany ? 60 : 5);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace ovx
