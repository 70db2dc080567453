// What people and services do to the folders of an account.
#include "store/account_access.h"
#include "store/mailbox_files.h"
namespace ovx {
namespace {

void keepFirstFailure(platform::Done& all, platform::Done one) {
    if (all) all = one;
}
// Message files never change, so that a copy of a mail folder needs no second copy of their content.
platform::Done copyTree(const std::string& from, const std::string& to, bool canShare) {
    const auto entries = platform::listFolder(from);
    if (!entries) return entries.cause();
    platform::Done whole = makeMailboxFolder(to);
    if (!whole) return whole;
    for (const auto& entry : *entries) {
        const std::string source = from + "\\" + entry.name, target = to + "\\" + entry.name;
        if (entry.isFolder)
            keepFirstFailure(whole,
                             platform::isLink(source) ? platform::Cause::forbidden() : copyTree(source, target, false));
        else if (!canShare || !platform::linkOrCopy(source, target))
            keepFirstFailure(whole, platform::copyFile(source, target, true));
    }
    keepFirstFailure(whole, platform::flushFolder(to));
    return whole;
}
platform::Done copyAccountFolder(const std::string& from, const std::string& to) {
    const auto entries = platform::listFolder(from);
    if (!entries) return entries.cause();
    platform::Done whole;
    for (const auto& [name, isFolder, size, time] : *entries) {
        if (isFolder && !equalsNoCase(name, logsFolderName))
            keepFirstFailure(whole, copyTree(from + name, to + name, !name.starts_with("@@@")));
        else if (!isFolder && !equalsNoCase(name, "sync"))
            keepFirstFailure(whole, platform::copyFile(from + name, to + name, true));
    }
    return whole;
}
}  // namespace

// --- Making, deleting and renaming ---

DirChange AccountControl::createDirectory(std::string_view client, std::string_view given) {
    const auto name = cleanNewDirName(given);
    return perform({client, "Create Directory"}, name ? *name : given, [&](Access& account) {
        return name ? account->folders.create(*name) : DirChange{MessageId::illegalDirectory};
    });
}

Status AccountControl::deleteDirectory(std::string_view client, std::string_view given, bool recursive) {
    std::string name(given);
    return perform({client, "Delete Directory"}, name, [&](Access& account) -> Status {
        const auto folder = account->folders.find(given);
        if (!folder) return folder.status();
        name = folder->entry.name;
        const Status removed = account->folders.remove(*folder, recursive);
        if (removed) followFolder(account, name, {});
        return removed;
    });
}

Status AccountControl::emptyAndDeleteDirectory(std::string_view client, std::string_view given) {
    std::string name(given);
    return perform({client, "Delete Directory"}, name, [&](Access& account) -> Status {
        const auto folder = account->folders.find(given);
        if (!folder) return folder.status();
        name = folder->entry.name;
        if (account->folders.isPermanent(name)) return MessageId::permanentDirectoryNotDeleted;
        const MailChange emptied = remove(account, name, nullptr, false, false);
        const Status removed = emptied ? account->folders.remove(*folder, true) : emptied.status;
        if (removed) followFolder(account, name, {});
        return removed;
    });
}

DirChange AccountControl::renameDirectory(std::string_view client, std::string_view givenOld,
                                          std::string_view givenNew) {
    const auto oldName = cleanStoreName(givenOld), newName = cleanNewDirName(givenNew);
    const bool areLegal = oldName && !oldName->empty() && newName;
    const std::string details = "From=" + (areLegal ? *oldName : std::string(givenOld)) +
                                ", To=" + (areLegal ? *newName : std::string(givenNew));
    return perform({client, "Rename Directory"}, details, [&](Access& account) {
        const DirChange renamed =
            areLegal ? account->folders.rename(*oldName, *newName) : DirChange{MessageId::illegalDirectory};
        if (renamed || renamed.partial) followFolder(account, *oldName, *newName);
        return renamed;
    });
}

// --- Looking ---

Result<std::uint32_t> AccountControl::directoryExists(std::string_view name) {
    Access account(*this, Access::reading);
    if (!account) return account.status();
    const auto folder = account->folders.find(name);
    if (folder) return folder->entry.uid;
    if (folder.error() == MessageId::accountDirectoryDoesNotExist) return 0u;
    return folder.status();
}

Result<DirList> AccountControl::listAllFolders(std::string_view client, Access& account) {
    const Status adopted = account->folders.adoptUnlisted([&](const std::string& name, Status status) {
        (void)state_->report(client, "Restore Directory", name, status);
    });
    if (!adopted) return adopted;
    return account->folders.list();
}
Result<DirList> AccountControl::viewDirectoryListing(std::string_view client) {
    return perform({client, "View Directory Listing", Access::reading}, "",
                   [&](Access& account) { return listAllFolders(client, account); });
}
Result<DirListEx> AccountControl::viewDirectoryListingEx(std::string_view client) {
    return perform({client, "View Directory Listing", Access::reading}, "", [&](Access& account) -> Result<DirListEx> {
        const auto dirs = listAllFolders(client, account);
        if (!dirs) return dirs.status();
        DirListEx list;
        for (const DirListEntry& dir : *dirs) {
            // A folder that cannot be read hides no other; whoever opens it hears why.
            const auto totals = account->mails.getTotals(account->folders.folderOf(dir));
            list.add(totals ? *totals : DirListExEntry{dir.name, dir.uid});
        }
        return list;
    });
}
Result<DirList> AccountControl::forceViewDirectoryListing(std::string_view client) {
    return perform({client, "Force View Directory Listing", Access::reading, true}, "",
                   [](Access& account) { return Result(account->folders.list()); });
}

Result<AccountSubDirState> AccountControl::viewDirectory(std::string_view client, std::string_view given) {
    std::string name(given);
    const Operation view{client, "View Directory", Access::reading};
    return perform(view, name, [&](Access& account) -> Result<AccountSubDirState> {
        const auto folder = account->folders.find(given);
        if (!folder) return folder.status();
        name = folder->entry.name;
        return account->mails.getListing(*folder);
    });
}

void AccountControl::inTurn(const std::function<void()>& work) {
    std::scoped_lock hold(state_->turn);
    work();
}

// --- Subscriptions ---

Result<SubscribedDirsList> AccountControl::viewSubscribedDirectories(std::string_view client) {
    return perform({client, "View Subscribed Directories", Access::reading}, "",
                   [](Access& account) { return Result(account->data->choices.subscribedDirs); });
}
Status AccountControl::changeSubscribedDirectories(std::string_view client,
                                                   const std::function<bool(SubscribedDirsList&)>& change) {
    std::size_t count = 0;
    const auto details = [&](const Status&) { return std::to_string(count) + " directories."; };
    return perform({client, "Updated Subscribed Directories"}, details, [&](Access& account) -> Status {
        SubscribedDirsList& stored = account->data->choices.subscribedDirs;
        SubscribedDirsList list = stored;
        const bool isChanged = change(list);
        if (isChanged) stored = std::move(list);
        count = stored.getItemCount();
        return isChanged ? account->data.save() : Status();
    });
}

// --- Copies of accounts ---

// Nobody works on the new account yet, so that each of the two is locked on its own.
Status AccountControl::forceCopyContentsFrom(std::string_view client, AccountControl& source) {
    const auto copy = [&]() -> Status {
        std::string folder;
        {
            const Access account(*this, Access::changing, true);
            if (!account) return account.status();
            folder = account->data.accountFolder();
        }
        const Access from(source, Access::changing, true);
        return from ? accessStatus(copyAccountFolder(from->data.accountFolder(), folder)) : from.status();
    };
    const auto takeOver = [&] {
        const Access account(*this, Access::changing, true);
        return account ? account->data.save() : account.status();
    };
    Status status = copy();
    if (const Status taken = takeOver(); status) status = taken;
    (void)source.state_->report(client, "Force Copy Contents To", getEmailAddress().getAddress(), status);
    return state_->report(client, "Force Copy Contents From", source.getEmailAddress().getAddress(), status);
}

}  // namespace ovx
