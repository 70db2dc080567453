#pragma once
#include <map>
#include <string>
#include <string_view>

#include "platform/ascii.h"
#include "platform/mutex.h"
namespace ovx {

// A lock for each name, whatever its letter case: who holds it is alone with what has that name.
class NamedTurns {
    struct Turn {
        std::mutex lock;
        unsigned users = 0;  // who hold it or wait for it
    };
    using Turns = std::map<std::string, Turn, LessNoCase>;

public:
    class Hold {
    public:
        Hold(NamedTurns& turns, std::string_view name);
        ~Hold();
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        NamedTurns& all_;
        Turns::iterator turn_;
    };

private:
    platform::Mutex lock_;  // for the counts too
    Turns turns_ GUARDED_BY(lock_);
};

}  // namespace ovx
