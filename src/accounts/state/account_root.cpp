/*
 * Tells accounts that are missing from accounts that are new, and lets records follow when the
 * root of all accounts has changed. The note of places seen before decides: `learn` keeps it in
 * step with each state of the registry, `provideMailbox` adds a mailbox once its folder is made,
 * and `check` and `isMissing` ask it. `follow` compares a load with `learned_`, so it has to run
 * before `learn` is shown that load. The lock here guards only the set of places the log has
 * already told of.
 */
#include "accounts/state/account_root.h"

#include <algorithm>
#include <unordered_set>

#include "accounts/registry/folder_index.h"
#include "accounts/registry/registry_files.h"
#include "accounts/state/mailbox_folders.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "store/account_data.h"
#include "store/mailbox_files.h"
namespace ovx {
namespace {
bool holdsDomains(const std::string& root) {
    return platform::fileExists(root + std::string(textsOf(RecordKind::domains).file));
}
// A domains file without a single `{` counts as new. One that cannot be read does not, so an
// unreadable root is treated as one in use.
bool isStillNew(const std::string& root) {
    const auto domains = platform::readFile(root + std::string(textsOf(RecordKind::domains).file));
    return domains && domains->find('{') == domains->npos;
}
bool isOfRegistry(const std::string& name) {
    for (std::size_t kind = 0; kind < recordKinds; ++kind)
        if (textsOf(RecordKind(kind)).file == name) return true;
    return false;
}

bool isAbsent(const std::string& place) {  // for certain
    // A trailing backslash marks a folder, such as a mailbox; without it the place is a file, such
    // as that of a mailing list.
    return place.ends_with('\\') ? platform::folderIsAbsent(place) : platform::fileIsAbsent(place);
}
}  // namespace

// --- The folder of all accounts ---

Status AccountRoot::check(const std::string& root) const {
    if (holdsDomains(root)) return {};
    const std::string known = note_.root();
    // With no root given or none noted, there is nothing that could be missed.
    if (root.empty() || known.empty()) return {};
    const std::string toBegin = "To begin anew, delete " + note_.file();
    if (!equalsNoCase(known, root)) {
        // The settings name another root than the note. If nothing was ever begun in the former
        // one, nothing is left behind there and the new one may be used.
        if (isStillNew(known)) return {};
        return {MessageId::accountsDirectoryAccessFailed,
                "the accounts are not in " + root + ", but were in " + known + ": move them first. " + toBegin};
    }
    const auto names = platform::listNames(root);
    // A root that is absent goes on to the failure at the end. One that is there but cannot be
    // listed fails with its own cause.
    if (!names && !names.isAbsent()) return {MessageId::accountsDirectoryAccessFailed, names.cause()};
    // Even without the domains file this is the right root if another registry file lies in it, or
    // a folder in which something was seen before. An empty mount point has neither.
    if (names && std::ranges::any_of(*names, [&](const std::string& name) {
            return isOfRegistry(name) || note_.hasSeenInside(root + name + "\\");
        }))
        return {};
    return {MessageId::accountsDirectoryAccessFailed,
            "the accounts are not in " + root + ", is its disk mounted? " + toBegin};
}
Status AccountRoot::provide(const std::string& root) const {
    // Checking comes first, or else a new folder would be made where the accounts of an unmounted
    // disk are awaited.
    const Status there = check(root);
    return there ? statusOf(createFolderPath(root), MessageId::accountsDirectoryAccessFailed) : there;
}

void AccountRoot::saveNote(const std::string& root) {
    // A root without a domains file is not noted, so that `check` does not later miss accounts
    // that never were there.
    if (holdsDomains(root)) note_.setRoot(root);
    note_.save();
}

// --- What lies in it, or elsewhere ---

bool AccountRoot::isMissing(const std::string& place) const {
    const std::string above = folderAbove(place);
    // A place is missing in three cases: it is gone together with the folder above it or that
    // folder's disk; it alone is gone, but was noted; or it is there, but only as the bare mount
    // point of its disk. If it is gone, its folder is there and nothing was noted, it is new.
    const bool isGone = isAbsent(place), isAboveGone = isGone && (platform::folderIsAbsent(above) || isDiskGone(above));
    // The first mail to a new mailbox makes it, and then notes it. So where it was not and is noted, it may be there.
    const bool isMissing = isAboveGone || (isGone ? note_.hasSeen(place) && isAbsent(place) : isDiskGone(place));
    if (isMissing) {
        // When the folder above is gone, that one is told, so a lost disk with a thousand
        // mailboxes in one folder gives one entry in the log.
        tellMissing(isAboveGone ? above : place);
    } else {
        const std::scoped_lock hold(lock_);
        // Forgetting both lets the log tell again if the place is lost another time.
        if (!told_.empty()) told_.erase(place), told_.erase(above);
    }
    return isMissing;
}
// Without it its folder is there, with what lies below the disk. That is no mailbox: those are folders, and have some.
bool AccountRoot::isDiskGone(const std::string& folder) const {
    // A folder that was never noted as a mount point cannot have lost its disk. If it cannot be
    // listed, the disk does not count as gone.
    if (!note_.isDisk(folder) || platform::isMountPoint(folder)) return false;
    const auto entries = platform::listKinds(folder);
    return entries && std::ranges::count(*entries, platform::KindOfEntry::folder, &platform::KindOfEntry::kind) == 0;
}
void AccountRoot::tellMissing(const std::string& place) const {
    {
        const std::scoped_lock hold(lock_);
        // Only the thread that inserts the place goes on to log it, and it does so after the lock
        // is released.
        if (!told_.insert(place).second) return;
    }
    log_.logError("Find Accounts", place,
                  {MessageId::accountsDirectoryAccessFailed,
                   "it is not there, is its disk mounted? Its mail waits. To begin anew there, delete what " +
                       note_.file() + " says of it"});
}

platform::Done AccountRoot::provideMailbox(const std::string& folder) {
    if (isMissing(folder)) return platform::Cause::absent();
    if (platform::FlushesLater::isOn()) return makeMailboxFolder(folder);  // see `keepNewMailboxes`
    // The disk may be mounted on the mailbox itself or on the folder that holds it. Noting it lets
    // `isDiskGone` know the bare mount point later.
    for (const std::string& place : {folder, folderAbove(folder)})
        if (platform::isMountPoint(place)) note_.noteDisk(place);
    // This has to be asked before the folder is made, since afterwards it is there in either case.
    const bool isNew = !platform::folderExists(folder);
    platform::Done made = makeMailboxFolder(folder);
    // It must outlive a power cut, or else it would be awaited as one that is missing.
    if (made && isNew) made = platform::flushFolder(folderAbove(folder));
    // The note comes last: a folder that was noted but never made would count as missing from then
    // on.
    if (made) note_.noteNew(folder);
    return made;
}
platform::Done AccountRoot::keepNewMailboxes(std::vector<std::string> folders) {
    std::erase_if(folders, platform::folderIsAbsent);  // deleted since
    platform::Done kept = platform::flushDisksOf(folders);
    // The folders are there and flushed, so this mainly adds them to the note. `FlushesLater` must
    // be off by now, or `provideMailbox` would return before noting anything. The first failure
    // ends the loop.
    for (auto folder = folders.begin(); kept && folder != folders.end(); ++folder) kept = provideMailbox(*folder);
    return kept;
}

namespace {
// The places that one state of the registry names and the other does not.
struct PlaceChanges {
    std::set<std::string> gone, added;

    PlaceChanges(const NamedList<RegistryDomain>& before, const NamedList<RegistryDomain>& after) {
        // Stands for the side that is lacking when a domain was added or removed, so that all its
        // places land in `added` or in `gone`.
        static const RegistryDomain none;
        NamedList<RegistryDomain>::eachDifference(
            before, after, [&](const RegistryDomain* was, const RegistryDomain* is) {
                const RegistryDomain &old = was ? *was : none, &now = is ? *is : none;
                compare(old.users, now.users, [](const User& user) { return user.dir; });
                compare(old.mailingLists, now.mailingLists,
                        [](const MailingListSettings& list) { return list.file.str(); });
            });
        // If user ann becomes anna and keeps the folder, it is in `gone` for ann and in `added`
        // for anna. Taking it out of both leaves its note as it is.
        for (auto place = added.begin(); place != added.end();)  // another's now, as after a renaming
            place = gone.erase(*place) > 0 ? added.erase(place) : std::next(place);
    }

private:
    template <class Record, class PlaceOf>
    void compare(const NamedList<Record>& before, const NamedList<Record>& after, PlaceOf&& placeOf) {
        NamedList<Record>::eachDifference(before, after, [&](const Record* was, const Record* is) {
            const std::string old = was ? placeOf(*was) : std::string(), now = is ? placeOf(*is) : std::string();
            if (old == now) return;
            if (!old.empty()) gone.insert(old);
            if (!now.empty()) added.insert(now);
        });
    }
};
}  // namespace

void AccountRoot::learn(const Registry& next) {
    // In a state known only in part, the records that could not be read would look deleted and
    // their places would be forgotten. `learned_` stays at the last whole state.
    if (!next.isWhollyKnown()) return;
    const PlaceChanges changes(learned_, next.domains);
    learned_ = next.domains;
    // The first time `learned_` was empty, so `added` has all places that the registry names. What
    // the note has beyond them is from an earlier run.
    if (!std::exchange(hasLearned_, true)) note_.keepOnly(changes.added);
    note_.change(changes.gone, findThose(changes.added));
}
// Answers which of them are there. A hundred thousand mailboxes lie in a few folders: those are read, which costs no
// look at each.
std::set<std::string> AccountRoot::findThose(const std::set<std::string>& places) const {
    constexpr std::ptrdiff_t few = 50;
    std::set<std::string> there;
    for (auto first = places.begin(); first != places.end();) {
        const std::string folder = folderAbove(*first);
        // The set is sorted, so places in one folder form runs, and `first` to `end` is one of
        // them. For more than 50 the folder is read once; for fewer, or if reading fails, each
        // place is looked at.
        const auto end =
            std::find_if(first, places.end(), [&](const std::string& place) { return folderAbove(place) != folder; });
        std::unordered_set<std::string> names;
        const bool areRead = std::distance(first, end) > few &&
                             platform::eachName(folder, [&](std::string_view name) { names.emplace(name); });
        for (; first != end; ++first) {
            // With the folder `d:\x\`, both `d:\x\ann\` and `d:\x\ann` give `ann`: where no
            // further backslash is found, `substr` stops at the end.
            const std::string name = first->substr(folder.size(), first->find('\\', folder.size()) - folder.size());
            if (areRead ? names.contains(name) : !isAbsent(*first))
                there.insert(*first);
            else
                (void)isMissing(*first);  // the log tells
        }
    }
    return there;
}

// --- From one root to another ---

namespace {
class MovedPlaces {
public:
    MovedPlaces(PlacesNote& note, const std::string& root, const Logging& log)
        : note_(note), log_(log), root_(withBackslashes(root)), realRoot_(canonical_(root)) {
        std::vector<std::string> former = note.formerRoots();
        // Before there was a note they lay beside the settings, unless somebody had put them elsewhere.
        const std::string last = note.root(), first = folderAbove(note.file()) + "accounts\\";
        // The last root goes before the older ones, because `nowOf` takes the first that fits.
        former.insert(former.begin(), last.empty() ? first : last);
        for (const std::string& one : former)
            if (!equalsNoCase(one, root)) former_.push_back(canonical_(one));
    }
    bool mayBeAny() const { return !former_.empty(); }

    // Each answers whether it has put another place there. `before` is where the last load has found it: a database
    // names the former place each time.
    bool follow(std::string& place, std::string_view before, std::string_view owner) {
        const std::string now = nowOf(place);
        if (now.empty()) return false;
        // The last load has already settled on the new place, so the disk is not asked again.
        // `count` stays as it is, and the log does not tell of the same move after each load.
        if (now == before) {
            place = now;
            return true;
        }
        const bool isHere = !isAbsent(now), isThere = !isAbsent(place);
        if (!isHere && isThere) return false;
        // Neither place is there now. While the folder above the former one is still there, the
        // record stays. If that is gone too, the record moves, and the new place is noted so that
        // it is awaited there and not begun anew.
        if (!isHere && note_.hasSeen(place)) {  // it is awaited, where its neighbours are
            if (!platform::folderIsAbsent(folderAbove(place))) return false;
            note_.noteNew(now);
        }
        // Both are there, as after copying, and the one changed later wins. With equal times, as
        // when the copy kept them, the new place is taken.
        if (isHere && isThere && changedAt(place) > changedAt(now)) {
            log_.logResult("Follow Accounts",
                           std::string(owner) + ": It stays in " + place +
                               ", which has changed since it was copied to " + now + ".",
                           false);
            return false;
        }
        place = now;
        ++count;
        return true;
    }
    bool followFolder(std::string& folder) {
        const std::string now = nowOf(folder);
        // The former folder is kept only if the new one is not there and the former is not known
        // for certain to be absent.
        if (now.empty() || (!platform::folderExists(now) && !platform::folderIsAbsent(folder))) return false;
        folder = now;
        return true;
    }
    bool followFile(std::string& file) {
        const std::string now = nowOf(file);
        if (now.empty() || !platform::fileExists(now)) return false;
        file = now;
        return true;
    }
    unsigned count = 0;

private:
    // Answers the same place below the new root, or nothing if it was below no former one. From
    // `d:\old\` to `e:\new\`, `d:\old\example.com\ann\` becomes `e:\new\example.com\ann\`.
    std::string nowOf(const std::string& place) {
        if (place.empty()) return {};
        const std::string real = canonical_(place);
        for (const std::string& one : former_) {
            // The new root may lie inside a former one. From `d:\mail\` to `d:\mail\new\`, a place
            // that has moved already still begins with `d:\mail\` and would otherwise become
            // `d:\mail\new\new\`.
            const bool isInNewOne = realRoot_.size() > one.size() && startsWithNoCase(real, realRoot_);
            if (startsWithNoCase(real, one) && !isInNewOne) return root_ + real.substr(one.size());
        }
        return {};
    }
    // A mailbox is judged by its `config.ini`, a list by its own file. Without a time it counts as
    // oldest.
    static platform::FileTime changedAt(const std::string& place) {
        return platform::lastWriteTime(place.ends_with('\\') ? place + "config.ini" : place).value_or(0);
    }

    static std::string withBackslashes(std::string path) {
        replaceChar(path, '/', '\\');
        return path;
    }

    PlacesNote& note_;
    const Logging& log_;
    // Has to stand before `realRoot_`, which is initialised by calling it.
    CanonicalPaths canonical_;
    const std::string root_, realRoot_;
    std::vector<std::string> former_;
};
}  // namespace

bool AccountRoot::follow(Registry& loaded) {
    MovedPlaces places(note_, loaded.accountRoot, log_);
    if (!places.mayBeAny()) return false;
    // The loop walks over this copy, because it puts changed records into `loaded` on its way.
    const NamedList<RegistryDomain> domains = loaded.domains;
    const auto followDomain = [&](const RegistryDomain* before, const RegistryDomain& domain) {
        const std::string& name = domain->name;
        for (User user : domain.users) {
            const User* was = before ? before->users.find(user.name.str()) : nullptr;
            if (places.follow(user.dir, was ? was->dir : "", joinAddress(user.name.str(), name)))
                loaded.putUser(name, user);
        }
        for (MailingListSettings list : domain.mailingLists) {
            const auto followed = [&](auto& text, auto&& follow) {
                std::string path = text.str();
                const bool isOther = follow(path);
                if (isOther) text = path;
                return isOther;
            };
            // Lists pass no earlier place, so the disk is asked about them each time.
            bool isOther = followed(list.file, [&](std::string& path) {
                return places.follow(path, {}, joinAddress(list.name.str(), name));
            });
            for (auto* text :
                 {&list.addedMessageBodyFilePath, &list.removedMessageBodyFilePath, &list.notifyBodyFilePath})
                isOther |= followed(*text, [&](std::string& path) { return places.followFile(path); });
            if (isOther) loaded.putMailingList(name, list);
        }
        Domain settings = *domain.settings;
        ExtensionList folders;
        for (std::string folder : settings.dirs.items()) {
            (void)places.followFolder(folder);
            folders.add(folder);
        }
        settings.setDirs(folders);
        const bool isListElsewhere = places.followFile(settings.backupAllowUsersFile);
        if (settings != *domain.settings) loaded.putDomain(settings);
        // Comes after `putDomain`, because the call passes only the domain's name and the new path
        // has to be in the registry by then.
        if (isListElsewhere) (void)loaded.loadAllowedUsers(name);
    };
    NamedList<RegistryDomain>::eachDifference(learned_, domains,
                                              [&](const RegistryDomain* was, const RegistryDomain* is) {
                                                  if (is) followDomain(was, *is);
                                              });
    // Only mailboxes and lists that moved just now count. Changed folders and message files alone
    // are put into `loaded`, but the answer is still false.
    if (places.count == 0) return false;
    log_.logResult("Follow Accounts",
                   std::to_string(places.count) + " mailboxes and lists are in " + loaded.accountRoot + " now.", true);
    return true;
}

}  // namespace ovx
