#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/registry/record_files.h"
#include "platform/files.h"

// How administrators delete records, with or without what they have on disk.
namespace ovx {
namespace {
std::string detailsOf(std::string_view name, bool deleteFiles) {
    return std::string(name) + (deleteFiles ? ": Files deleted." : ": Files not deleted.");
}
// The registry is saved before the files go: a crash in between must not leave accounts without their mail.
RegistryWriter::Files savingFor(bool deleteFiles) {
    return deleteFiles ? RegistryWriter::Files::savedNow : RegistryWriter::Files::savedLater;
}
}  // namespace

AccountChange Accounts::deleteDomain(EditSession& session, std::string_view name, bool deleteFiles) {
    std::vector<std::string> folders, lists, domainFolders;
    AccountChange made;
    {
        const UserSource::Turn turn(state_->userSource);
        made = state_->writer.change(
            *session.changes_, {},
            [&](Registry& next) {
                if (const RegistryDomain* domain = next.findDomain(name)) {
                    for (const User& user : domain->users) folders.push_back(user.dir);
                    for (const MailingListSettings& list : domain->mailingLists) lists.push_back(list.file);
                    domainFolders = (*domain)->dirs.items();
                }
                next.removeDomainRecord(name);
                return AccountChange();
            },
            savingFor(deleteFiles));
        turn.follow(made, "Delete Domain", "Delete records",
                    [&](ODBCAccess& access) { return access.deleteDomainUsers(name); });
    }
    if (made && deleteFiles) {
        made.filesNotDeleted = !deleteFilesOf(made, folders, lists);
        if (!made.warning)
            for (const std::string& folder : domainFolders) (void)platform::removeFolder(folder);  // an empty one
    }
    return state_->report("Delete Domain", detailsOf(name, deleteFiles), std::move(made));
}

AccountChange Accounts::deleteUser(EditSession& session, std::string_view user, std::string_view domain,
                                   bool deleteFiles) {
    std::vector<std::string> folders;
    AccountChange made;
    {
        const UserSource::Turn turn(state_->userSource);
        made = state_->writer.change(
            *session.changes_, {},
            [&](Registry& next) {
                if (const User* found = next.findUser(user, domain)) folders.push_back(found->dir);
                next.removeUserRecord(user, domain);
                return AccountChange();
            },
            savingFor(deleteFiles));
        turn.follow(made, "Delete User", "Delete records",
                    [&](ODBCAccess& access) { return access.deleteUser(user, domain); });
    }
    if (made && deleteFiles) made.filesNotDeleted = !deleteFilesOf(made, folders, {});
    return state_->report("Delete User", detailsOf(joinAddress(user, domain), deleteFiles), std::move(made));
}

AccountChange Accounts::deleteMailingList(EditSession& session, std::string_view name, std::string_view domain,
                                          bool deleteFiles) {
    std::vector<std::string> lists;
    AccountChange made = state_->writer.change(
        *session.changes_, {},
        [&](Registry& next) {
            if (const MailingListSettings* found = next.findMailingList(name, domain)) lists.push_back(found->file);
            next.removeMailingListRecord(name, domain);
            return AccountChange();
        },
        savingFor(deleteFiles));
    if (made && deleteFiles) made.filesNotDeleted = !deleteFilesOf(made, {}, lists);
    return state_->report("Delete Mailing List", detailsOf(joinAddress(name, domain), deleteFiles), std::move(made));
}

AccountChange Accounts::deleteGroup(EditSession& session, std::string_view name) {
    AccountChange made = state_->writer.change(*session.changes_, {}, [&](Registry& next) {
        next.removeGroupRecord(name);
        return AccountChange();
    });
    return state_->report("Delete Group", std::string(name), std::move(made));
}
AccountChange Accounts::deleteSharedAddressBook(EditSession& session, std::string_view name) {
    AccountChange made = state_->writer.change(*session.changes_, {}, [&](Registry& next) {
        next.removeSharedAddressBookRecord(name);
        return AccountChange();
    });
    return state_->report("Delete Shared Address Book", std::string(name), std::move(made));
}

bool Accounts::deleteFilesOf(const AccountChange& removal, const std::vector<std::string>& accountFolders,
                             const std::vector<std::string>& listFiles) {
    // Users that the database still has come back with the next load, and so must their mail.
    if (removal.warning) return false;
    const ServerPlaces places = getServerPlaces();
    const auto registry = state_->get();
    bool areGone = true;
    const auto note = [&](const std::string& path, platform::Done gone) {
        if (!gone) state_->log.logResult("Delete Files", path, gone);
        areGone = areGone && gone;
    };
    for (const std::string& folder : accountFolders) note(folder, deleteAccountFolder(*registry, places, folder));
    for (const std::string& file : listFiles) {
        const ListLocks::Hold hold(state_->listLocks, file);
        note(file, deleteListFile(*registry, places, file));
    }
    return areGone;
}

}  // namespace ovx
