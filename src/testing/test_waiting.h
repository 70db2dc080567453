#pragma once
#include <chrono>
#include <thread>
namespace ovx {

// For tests: waits for what another thread or process is about to do. False when it has not happened after a minute.
template <class Condition>
bool waitUntil(Condition&& condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace ovx
