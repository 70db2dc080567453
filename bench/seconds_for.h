#pragma once
#include <chrono>

// How long `work` takes, done so many times in a row.
template <class Work>
double secondsFor(int times, Work&& work) {
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < times; ++i) work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}
