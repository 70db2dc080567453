#pragma once
#include <string>
#include <string_view>

#include "platform/mutex.h"
namespace ovx {

// A text that one thread sets and any other reads.
class SharedText {
public:
    explicit SharedText(std::string_view text = {}) : text_(text) {}
    std::string get() const {
        const std::scoped_lock hold(lock_);
        return text_;
    }
    void set(std::string_view text) {
        const std::scoped_lock hold(lock_);
        text_ = text;
    }

private:
    mutable platform::Mutex lock_;
    std::string text_ GUARDED_BY(lock_);
};

}  // namespace ovx
