#pragma once
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file_time.h"
#include "platform/mutex.h"
namespace ovx {

// "accountroot.txt" among the settings says which folder holds the accounts, on its first line, and then a line each:
//
//     formerly OTHER\            held them before
//     mailbox FOLDER\            has been there, and so has
//     list FILE                  with the members of a mailing list
//     FOLDER\                    had a disk mounted on it
//     left FOLDER\ ADDRESS       was somebody's mailbox when a restore began that has not ended
//
// Somebody may delete lines, or the file, at any time, to begin anew there. Any thread may ask. Without a file nothing
// is known.
class PlacesNote {
public:
    void keepIn(std::string_view folder);
    std::string file() const;

    std::string root() const;                      // empty when none has held accounts
    std::vector<std::string> formerRoots() const;  // the one before first
    void setRoot(const std::string& root);
    void addFormerRoot(const std::string& root);  // accounts come from there

    using Places = std::set<std::string>;
    bool hasSeen(const std::string& place) const;
    bool hasSeenInside(const std::string& folder) const;  // or the folder itself
    bool isDisk(const std::string& folder) const;
    void noteDisk(const std::string& folder);
    void noteNew(const std::string& place);  // is in the file at once
    // These two are there with the next `save`.
    void change(const Places& gone, const Places& seen);
    void keepOnly(const Places& places);  // of what was seen; and disks that hold one of them

    struct Mailbox {
        std::string folder, address;
        auto operator<=>(const Mailbox&) const = default;
    };
    std::vector<Mailbox> leftMailboxes() const;
    void setLeftMailboxes(std::vector<Mailbox> left);
    void save();

private:
    void followFile() const NEEDS_LOCK(lock_);
    std::string text() const NEEDS_LOCK(lock_);

    mutable platform::Mutex lock_;
    std::string file_ GUARDED_BY(lock_);
    struct Content {
        std::string root;
        std::vector<std::string> formerRoots;
        Places seen, disks;
        std::vector<Mailbox> left;
    };
    mutable Content now_ GUARDED_BY(lock_);
    Places unsaved_ GUARDED_BY(lock_);                       // of what was seen
    mutable platform::FileTime time_ GUARDED_BY(lock_) = 0;  // of the file as it is here; 0: there is none
    bool isChanged_ GUARDED_BY(lock_) = false;
};

}  // namespace ovx
