#pragma once
#include <chrono>
#include <map>
#include <string>
#include <string_view>

#include "platform/mutex.h"
namespace ovx {

// What has failed and is to be tried again, each thing for itself: after `first`, then every time after twice as long,
// up to `most`. Any thread may call it.
class Retries {
public:
    using Time = std::chrono::milliseconds;
    Retries(Time first, Time most) : first_(first), most_(most) {}

    void note(std::string_view name, bool succeeded);  // how its last try went
    bool hasAny() const;                               // the last try of something has failed
    bool isAnyDue() const;
    bool isDue(std::string_view name) const;

private:
    struct Failed {
        Time wait, due;  // of the steady clock
    };
    const Time first_, most_;
    mutable platform::Mutex lock_;
    std::map<std::string, Failed, std::less<>> failed_ GUARDED_BY(lock_);
};

}  // namespace ovx
