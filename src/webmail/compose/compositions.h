#pragma once
#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>

#include "core/text/json.h"
#include "platform/mutex.h"
namespace ovx {

// Each mail that somebody begins to write has a number, under which it is sent once. A browser whose connection breaks
// before the answer posts the form again by itself, and so may its owner, even after another login: he gets the first
// one's answer. It lives in memory only. Any thread may call.
class Compositions {
public:
    Compositions();
    std::uint64_t begin() { return ++last_; }

    // What was posted last, and what that was answered.
    struct Finished {
        std::string composition;  // whose, its number, and what was to be done with it
        std::uint32_t text = 0;   // for what may be done again with another text
        JsonValue answer = {};
    };
    std::optional<JsonValue> findAnswer(const Finished& form) const;
    void keep(Finished form);

private:
    static constexpr std::size_t most = 10000;
    std::atomic<std::uint64_t> last_;  // never again after a restart either: it begins with the time
    mutable platform::Mutex lock_;
    std::deque<Finished> finished_ GUARDED_BY(lock_);  // the oldest first
};

}  // namespace ovx
