#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/odbc/user_table.h"
#include "accounts/registry/record_files.h"
#include "platform/files.h"

// How administrators delete records, with or without what they have on disk.
namespace ovx {
namespace {
std::string detailsOf(std::string_view name, bool deleteFiles) {
    return std::string(name) + (deleteFiles ? ": Files deleted." : ": Files not deleted.");
}
}  // namespace

// The registry is saved before the files go: a crash in between must not leave accounts without their mail.
AccountChange Accounts::State::removeRecord(EditSession::Changes& session, bool deleteFiles, const Change& remove) {
    return change(session, {}, remove, deleteFiles ? Files::savedNow : Files::savedLater);
}

AccountChange Accounts::deleteDomain(EditSession& session, std::string_view name, bool deleteFiles) {
    std::vector<std::string> folders, lists, domainFolders;
    AccountChange made;
    {
        std::scoped_lock table(state_->userTable);
        made = state_->removeRecord(*session.changes_, deleteFiles, [&](Registry& next) {
            if (const RegistryDomain* domain = next.findDomain(name)) {
                for (const User& user : domain->users) folders.push_back(user.dir);
                for (const MailingListSettings& list : domain->mailingLists) lists.push_back(list.file);
                domainFolders = (*domain)->dirs.items();
            }
            next.removeDomainRecord(name);
            return AccountChange();
        });
        if (made && state_->get()->useODBC) {
            UserTable users(*state_->systems.general.get(), state_->log, "Delete Domain");
            users.run("Delete records", [&](ODBCAccess& access) { return access.deleteDomainUsers(name); });
            users.warn(made);
        }
    }
    if (made && deleteFiles) {
        made.filesNotDeleted = !state_->deleteFilesOf(folders, lists, made);
        if (!made.warning)
            for (const std::string& folder : domainFolders) (void)platform::removeFolder(folder);  // an empty one
    }
    return state_->reportRemoval("Delete Domain", detailsOf(name, deleteFiles), std::move(made));
}

AccountChange Accounts::deleteUser(EditSession& session, std::string_view user, std::string_view domain,
                                   bool deleteFiles) {
    std::vector<std::string> folders;
    AccountChange made;
    {
        std::scoped_lock table(state_->userTable);
        made = state_->removeRecord(*session.changes_, deleteFiles, [&](Registry& next) {
            if (const User* found = next.findUser(user, domain)) folders.push_back(found->dir);
            next.removeUserRecord(user, domain);
            return AccountChange();
        });
        if (made && state_->get()->useODBC) {
            UserTable users(*state_->systems.general.get(), state_->log, "Delete User");
            users.run("Delete records", [&](ODBCAccess& access) { return access.deleteUser(user, domain); });
            users.warn(made);
        }
    }
    if (made && deleteFiles) made.filesNotDeleted = !state_->deleteFilesOf(folders, {}, made);
    return state_->reportRemoval("Delete User", detailsOf(joinAddress(user, domain), deleteFiles), std::move(made));
}

AccountChange Accounts::deleteMailingList(EditSession& session, std::string_view name, std::string_view domain,
                                          bool deleteFiles) {
    std::vector<std::string> lists;
    AccountChange made = state_->removeRecord(*session.changes_, deleteFiles, [&](Registry& next) {
        if (const MailingListSettings* found = next.findMailingList(name, domain)) lists.push_back(found->file);
        next.removeMailingListRecord(name, domain);
        return AccountChange();
    });
    if (made && deleteFiles) made.filesNotDeleted = !state_->deleteFilesOf({}, lists, made);
    return state_->reportRemoval("Delete Mailing List", detailsOf(joinAddress(name, domain), deleteFiles),
                                 std::move(made));
}

AccountChange Accounts::deleteGroup(EditSession& session, std::string_view name) {
    AccountChange made = state_->change(*session.changes_, {}, [&](Registry& next) {
        next.removeGroupRecord(name);
        return AccountChange();
    });
    return state_->reportRemoval("Delete Group", std::string(name), std::move(made));
}
AccountChange Accounts::deleteSharedAddressBook(EditSession& session, std::string_view name) {
    AccountChange made = state_->change(*session.changes_, {}, [&](Registry& next) {
        next.removeSharedAddressBookRecord(name);
        return AccountChange();
    });
    return state_->reportRemoval("Delete Shared Address Book", std::string(name), std::move(made));
}

// False when something stays. Users that the database still has come back with the next load, and so must their mail.
bool Accounts::State::deleteFilesOf(const std::vector<std::string>& accountFolders,
                                    const std::vector<std::string>& listFiles, const AccountChange& removal) {
    if (removal.warning) return false;
    std::string base;
    {
        std::scoped_lock hold(textLock);
        base = baseFolder;
    }
    const auto registry = get();
    bool areGone = true;
    for (const std::string& folder : accountFolders) areGone &= deleteAccountFolder(*registry, base, folder);
    for (const std::string& file : listFiles) {
        const NamedLocks::Hold hold(listLocks, file);
        areGone &= deleteListFile(*registry, file);
    }
    return areGone;
}

AccountChange Accounts::State::reportRemoval(std::string_view action, const std::string& details,
                                             AccountChange change) const {
    if (change)
        log.logResult(action, details, true);
    else
        log.logError(action, details, change.error());
    return change;
}

}  // namespace ovx
