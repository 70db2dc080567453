#pragma once
#include <chrono>

#include "platform/clock.h"
namespace ovx {

// Something that is due once a period has passed.
class TimedEvent {
public:
    explicit TimedEvent(std::chrono::milliseconds period, bool expiredAtOnce = false)
        : period_(period), start_(platform::steadyNow()) {
        if (expiredAtOnce) start_ -= period + std::chrono::milliseconds(1);
    }
    bool isExpired() const { return platform::steadyNow() - start_ > period_; }
    void set() { start_ = platform::steadyNow(); }  // the period begins anew
    // Until it is expired.
    std::chrono::milliseconds remaining() const {
        const auto passed = platform::steadyNow() - start_;
        return passed > period_ ? std::chrono::milliseconds(0) : period_ - passed + std::chrono::milliseconds(1);
    }

private:
    std::chrono::milliseconds period_, start_;
};

}  // namespace ovx
