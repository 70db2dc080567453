#pragma once
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/registry/registry.h"
#include "accounts/state/places_note.h"
#include "core/logs/logging.h"
#include "core/result.h"
namespace ovx {

// Says whether the folder of all accounts, a mailbox or the file of a mailing list is new or missing: it may lie on a
// disk that is not there yet, or no more, or somebody is moving it. A note among the settings says what has been there.
// What is noted and not there is missing: nothing is made or written in its place, nobody's mail is refused for good,
// and all goes on when it is there.
class AccountRoot {
public:
    explicit AccountRoot(const Logging& log) : log_(log) {}
    void keepNoteIn(std::string_view folder) { note_.keepIn(folder); }

    Status check(const std::string& root) const;    // a failure when its accounts are missing
    Status provide(const std::string& root) const;  // makes the folder, too, for a new installation

    // Records whose files went with the accounts from a former root to this one follow them. After each load; true when
    // there were any.
    bool follow(Registry& loaded);
    // To be shown each state of the registry before it is in force. One call at a time.
    void learn(const Registry& next);
    void saveNote(const std::string& root);  // which holds accounts, if it does

    // Of a mailbox or a mailing list's file. The log tells once what is not there.
    bool isMissing(const std::string& place) const;
    // Whether a mailbox or a list has been in the folder: then it is not made again.
    bool hasHeld(const std::string& folder) const { return note_.hasSeenInside(folder); }
    // Makes a mailbox's own folder, unless it is there or missing.
    platform::Done provideMailbox(const std::string& folder);
    platform::Done keepNewMailboxes(std::vector<std::string> folders);  // all that were made with `FlushesLater`

private:
    bool isDiskGone(const std::string& folder) const;  // the one that was mounted on it
    void tellMissing(const std::string& place) const;
    std::set<std::string> findThose(const std::set<std::string>& places) const;

    const Logging& log_;
    PlacesNote note_;
    NamedList<RegistryDomain> learned_;
    bool hasLearned_ = false;

    mutable platform::Mutex lock_;
    mutable std::set<std::string> told_ GUARDED_BY(lock_);
};

}  // namespace ovx
