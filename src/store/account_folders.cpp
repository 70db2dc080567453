// The folders of an account: a place on disk for each, and a number that changes whenever the folder is another one.
#include <algorithm>

#include "core/files/folders.h"
#include "store/account_access.h"
namespace ovx {
namespace {

// The names of new folders are ASCII; IMAP writes others in its own way.
Result<std::string> cleanNewName(std::string_view given) {
    const auto name = cleanStoreName(given);
    if (!name || name->empty() || containsNonAscii(*name)) return MessageId::illegalDirectory;
    return *name;
}

// Message files never change, so that a copy of a mail folder needs no second copy of their content.
bool copyTree(const std::string& from, const std::string& to, bool canShare) {
    const auto entries = platform::listFolder(from);
    if (!entries || !createFolderPath(to)) return false;
    bool whole = true;
    for (const auto& entry : *entries) {
        const std::string source = from + "\\" + entry.name, target = to + "\\" + entry.name;
        if (entry.isFolder)
            whole = !platform::isLink(source) && copyTree(source, target, false) && whole;
        else
            whole = ((canShare && platform::linkOrCopy(source, target)) || platform::copyFile(source, target, true)) &&
                    whole;
    }
    return platform::flushFolder(to) && whole;
}
}  // namespace

bool AccountControl::Access::isPermanent(std::string_view name) const {
    if (equalsNoCase(name, inboxName)) return true;
    const Group& group = records().group;
    return group.usePermanentDirs && listContainsNoCase(getUsableDirNames(group.permanentDirs), name);
}

// --- Making and deleting ---

DirChange AccountControl::createDirectory(std::string_view client, std::string_view given) {
    std::string name(given);
    return perform({client, "Create Directory"}, name, [&](Access& account) -> DirChange {
        const auto clean = cleanNewName(given);
        if (!clean) return {clean.error()};
        name = *clean;
        const AccountData before = account.data();
        const auto folder = account.ensureDirectory(name, true);
        if (!folder) return {folder.error()};
        const Status parents = account.createParentDirectories(name);
        if (account.save()) return {parents, !parents, folder->entry.uid};
        account.data() = before;
        (void)platform::removeFolder(folder->path);
        return {MessageId::accountAccessFailed};
    });
}

Status AccountControl::deleteDirectory(std::string_view client, std::string_view given, bool recursive) {
    std::string name(given);
    return perform({client, "Delete Directory"}, name, [&](Access& account) -> Status {
        const auto folder = account.findFolder(given);
        if (!folder) return folder.error();
        name = folder->entry.name;
        if (account.isPermanent(name)) return MessageId::permanentDirectoryNotDeleted;

        const bool wasOnDisk = platform::folderExists(folder->path);
        account.folders().forget(name);
        if (wasOnDisk && recursive && !deleteFolder(folder->path)) return MessageId::directoryNotDeleted;
        if (wasOnDisk && !recursive && !platform::removeFolder(folder->path)) return MessageId::directoryNotEmpty;
        account.data().removeDir(name);
        if (account.save()) return {};
        account.data().setDir(name, folder->entry.uid);
        if (wasOnDisk) (void)platform::makeFolder(folder->path);
        return MessageId::accountAccessFailed;
    });
}

// --- Renaming ---

// One folder without those below it. `moved` gets what was done on disk.
Status AccountControl::Access::renameDirectoryEntry(const std::string& oldName, const std::string& newName,
                                                    Moves& moved) {
    const DirListEntry* old = data().findDir(oldName);
    if (!old && !data().hasSubDirs(oldName)) return MessageId::accountDirectoryDoesNotExist;
    if (data().findDir(newName) && !equalsNoCase(oldName, newName)) return MessageId::accountDirectoryAlreadyExists;
    if (!old) return {};  // a mere step on the way to others
    if (!data().canNumberDir()) return MessageId::maxDirectoriesReached;

    const std::string from = accountFolder() + old->name, to = accountFolder() + newName;
    if (from != to && platform::folderExists(from)) {
        (void)platform::removeFolder(to);  // an empty one that is in no list; anything else stays and is in the way
        if (!platform::moveFile(from, to)) return MessageId::directoryNotRenamed;
        moved.emplace_back(from, to);
    } else if (!platform::folderExists(to) && !platform::makeFolder(to)) {
        return MessageId::directoryNotRenamed;
    }
    folders().forget(oldName);
    folders().forget(newName);
    data().removeDir(oldName);
    data().addDir(newName);
    return {};
}

DirChange AccountControl::renameDirectory(std::string_view client, std::string_view givenOld,
                                          std::string_view givenNew) {
    std::string oldName(givenOld), newName(givenNew);
    const auto details = [&](const DirChange&) { return "From=" + oldName + ", To=" + newName; };
    return perform({client, "Rename Directory"}, details, [&](Access& account) -> DirChange {
        const auto cleanOld = cleanStoreName(givenOld);
        const auto cleanNew = cleanNewName(givenNew);
        if (!cleanOld || cleanOld->empty() || !cleanNew) return {MessageId::illegalDirectory};
        oldName = *cleanOld;
        newName = *cleanNew;
        if (account.isPermanent(oldName)) return {MessageId::permanentDirectoryNotRenamed};

        const AccountData before = account.data();
        Access::Moves moved;
        DirChange change{account.renameDirectoryEntry(oldName, newName, moved)};
        if (!change) return change;
        for (const DirListEntry& dir : before.choices.dirs)
            if (change && isBelowDir(dir.name, oldName))
                change.status =
                    account.renameDirectoryEntry(dir.name, newName + dir.name.substr(oldName.size()), moved);
        if (change) change.status = account.createParentDirectories(newName);
        change.partial = !change;
        if (const DirListEntry* renamed = account.data().findDir(newName)) change.dirUid = renamed->uid;
        if (account.save()) return change;

        account.data() = before;
        for (auto move = moved.rbegin(); move != moved.rend(); ++move)
            (void)platform::moveFile(move->second, move->first);
        account.folders().clear();
        return {MessageId::accountAccessFailed};
    });
}

// --- Looking ---

Result<std::uint32_t> AccountControl::directoryExists(std::string_view name) {
    Access account(*this, Access::reading);
    if (!account) return account.error();
    const auto folder = account.findFolder(name);
    if (folder) return folder->entry.uid;
    if (folder.error() == MessageId::accountDirectoryDoesNotExist) return 0u;
    return folder.error();
}

Status AccountControl::Access::restoreDirectories(std::string_view client) {
    if (std::exchange(state_.restoredFolders, true)) return {};
    const auto onDisk = platform::listFolder(accountFolder(), platform::Entries::folders);
    const auto isUnknown = [&](const platform::FolderEntry& folder) {
        return !folder.name.starts_with("@@@") && !data().findDir(folder.name);
    };
    if (!onDisk || std::none_of(onDisk->begin(), onDisk->end(), isUnknown)) return {};

    const FolderHold hold(state_.lock);
    if (!hold || !loadData()) return MessageId::accountAccessFailed;
    const std::uint32_t before = counters().nextDirUid;
    for (const auto& folder : *onDisk) {
        const auto name = cleanNewName(folder.name);
        if (!isUnknown(folder) || !name || *name != folder.name) continue;
        const auto adopted = ensureDirectory(*name, true);
        if (adopted) (void)createParentDirectories(*name);
        (void)state_.report(client, "Restore Directory", *name, adopted ? Status() : adopted.error());
    }
    return counters().nextDirUid == before || save() ? Status() : Status(MessageId::accountAccessFailed);
}

DirList AccountControl::Access::listFolders() {
    DirList list;
    for (const DirListEntry& dir : data().choices.dirs) list.add(dir);
    return list;
}
Result<DirList> AccountControl::viewDirectoryListing(std::string_view client) {
    return perform({client, "View Directory Listing", Access::reading}, "", [&](Access& account) -> Result<DirList> {
        if (const Status restored = account.restoreDirectories(client); !restored) return restored.error();
        return account.listFolders();
    });
}
Result<DirListEx> AccountControl::viewDirectoryListingEx(std::string_view client) {
    return perform({client, "View Directory Listing", Access::reading}, "", [&](Access& account) -> Result<DirListEx> {
        if (const Status restored = account.restoreDirectories(client); !restored) return restored.error();
        DirListEx list;
        for (const DirListEntry& dir : account.listFolders())
            list.add(account.getFolderStats(account.folderOf(dir)).value_or(DirListExEntry{dir.name, dir.uid}));
        return list;
    });
}
Result<DirList> AccountControl::forceViewDirectoryListing(std::string_view client) {
    return perform({client, "Force View Directory Listing", Access::reading, true}, "",
                   [](Access& account) { return Result(account.listFolders()); });
}

Result<AccountSubDirState> AccountControl::viewDirectory(std::string_view client, std::string_view given) {
    std::string name(given);
    const Operation view{client, "View Directory", Access::reading};
    return perform(view, name, [&](Access& account) -> Result<AccountSubDirState> {
        const auto folder = account.findFolder(given);
        if (!folder) return folder.error();
        name = folder->entry.name;
        auto listing = account.loadDirectoryListing(*folder);
        if (!listing) return MessageId::accountAccessFailed;
        return std::move(*listing);
    });
}

// --- Subscriptions ---

Result<SubscribedDirsList> AccountControl::viewSubscribedDirectories(std::string_view client) {
    return perform({client, "View Subscribed Directories", Access::reading}, "",
                   [](Access& account) { return Result(account.data().choices.subscribedDirs); });
}
Status AccountControl::changeSubscribedDirectories(std::string_view client,
                                                   const std::function<bool(SubscribedDirsList&)>& change) {
    std::size_t count = 0;
    const auto details = [&](const Status&) { return std::to_string(count) + " directories."; };
    return perform({client, "Updated Subscribed Directories"}, details, [&](Access& account) -> Status {
        SubscribedDirsList& stored = account.data().choices.subscribedDirs;
        SubscribedDirsList list = stored;
        const bool isChanged = change(list);
        count = isChanged ? list.getItemCount() : stored.getItemCount();
        if (!isChanged) return {};
        std::swap(stored, list);
        if (account.save()) return {};
        std::swap(stored, list);
        return MessageId::accountAccessFailed;
    });
}

// --- Copies of accounts ---

// Nobody works on the new account yet, so that each of the two is locked on its own.
Status AccountControl::forceCopyContentsFrom(std::string_view client, AccountControl& source) {
    const auto copy = [&]() -> Status {
        std::string folder;
        {
            const Access account(*this, Access::changing, true);
            if (!account) return account.error();
            folder = account.accountFolder();
        }
        const Access from(source, Access::changing, true);
        if (!from) return from.error();
        const auto entries = platform::listFolder(from.accountFolder());
        bool whole = entries.has_value();
        for (std::size_t i = 0; entries && i < entries->size(); ++i) {
            const auto& [name, isFolder, size, time] = (*entries)[i];
            const std::string original = from.accountFolder() + name;
            if (isFolder && !equalsNoCase(name, "@@@logs"))
                whole = copyTree(original, folder + name, !name.starts_with("@@@")) && whole;
            else if (!isFolder && !equalsNoCase(name, "sync"))
                whole = platform::copyFile(original, folder + name, true) && whole;
        }
        return whole ? Status() : Status(MessageId::accountAccessFailed);
    };
    const auto takeOver = [&]() -> Status {
        Access account(*this, Access::changing, true);
        return account && account.save() ? Status() : Status(MessageId::accountAccessFailed);
    };
    Status status = copy();
    if (const Status taken = takeOver(); status) status = taken;
    (void)source.state_->report(client, "Force Copy Contents To", getEmailAddress().getAddress(), status);
    return state_->report(client, "Force Copy Contents From", source.getEmailAddress().getAddress(), status);
}

}  // namespace ovx
