#pragma once
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/ascii.h"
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
    std::mutex lock_;  // guards the map and its counts
    Entries entries_;
};

}  // namespace ovx
