#pragma once
#include <map>
#include <string>
#include <string_view>

#include "platform/ascii.h"
#include "platform/mutex.h"
namespace ovx {

// One lock for each mailing list's file, held while its members are loaded, changed and saved.
class ListLocks {
    struct Entry {
        std::mutex lock;
        unsigned users = 0;  // who hold it or wait for it
    };
    using Entries = std::map<std::string, Entry, LessNoCase>;

public:
    class Hold {
    public:
        Hold(ListLocks& locks, std::string_view file);
        ~Hold();
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        ListLocks& locks_;
        Entries::iterator entry_;
    };

private:
    platform::Mutex lock_;  // for the counts too
    Entries entries_ GUARDED_BY(lock_);
};

}  // namespace ovx
