#pragma once
#include <chrono>

#include "platform/clock.h"
namespace ovx {

// Something that is due once a period has passed.
class TimedEvent {
public:
    explicit TimedEvent(std::chrono::milliseconds period, bool expiredAtOnce = false)
        : period_(period), start_(platform::steadyNow() - (expiredAtOnce ? period + std::chrono::milliseconds(1) : std::chrono::milliseconds(0))) {}
    bool isExpired() const { return platform::steadyNow() - start_ > period_; }
    void set() { start_ = platform::steadyNow(); }  // the period begins anew
    std::chrono::milliseconds remaining() const {
        const auto left = period_ - (platform::steadyNow() - start_);
        return left.count() > 0 ? left : std::chrono::milliseconds(0);
    }

private:
    std::chrono::milliseconds period_, start_;
};

}  // namespace ovx
