#pragma once
#include <vector>

#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {

// Those who want to hear when an account changes. Any thread may call it.
class Watchers {
public:
    void add(platform::WakeUp& wake) {
        const std::scoped_lock hold(lock_);
        all_.push_back(&wake);
    }
    void remove(platform::WakeUp& wake) {
        const std::scoped_lock hold(lock_);
        std::erase(all_, &wake);
    }
    void wake() {
        const std::scoped_lock hold(lock_);
        for (platform::WakeUp* one : all_) one->set();
    }

private:
    platform::Mutex lock_;
    std::vector<platform::WakeUp*> all_ GUARDED_BY(lock_);
};

}  // namespace ovx
