#include <functional>

#include "accounts/accounts_state.h"
#include "accounts/edit_session.h"
#include "accounts/registry/record_files.h"
#include "platform/files.h"

// How administrators delete records, with or without what they have on disk.
namespace ovx {

// Of any number of records of one kind.
class EditSession::Removal {
public:
    // Takes a record out of the registry and notes what it leaves on disk.
    using Remove = std::function<void(Registry& next, const std::string& name)>;
    using RemoveRows = std::function<std::string(ODBCAccess& access, const std::string& name)>;

    Removal(EditSession& session, std::string_view action, const Names& names, std::string_view domain = {})
        : session_(session), state_(session.state_), action_(action), names_(names), domain_(domain) {}

    AccountChange run(bool deleteFiles, const Remove& remove, const RemoveRows& removeRows = {}) {
        AccountChange made = removeRecords(deleteFiles, remove, removeRows);
        // Users that the database still has come back with the next load, and so must their mail.
        if (made && deleteFiles) made.filesNotDeleted = made.warning || !deleteWhatIsLeft();
        for (const std::string& name : names_)
            state_.report(action_,
                          (domain_.empty() ? name : joinAddress(name, domain_)) +
                              (deleteFiles ? ": Files deleted." : ": Files not deleted."),
                          made);
        return made;
    }

    std::vector<std::string> accountFolders, listFiles, domainFolders;

private:
    AccountChange removeRecords(bool deleteFiles, const Remove& remove, const RemoveRows& removeRows) {
        const UserSource::Turn turn(state_.userSource);
        AccountChange inDatabase;
        if (removeRows)
            turn.follow(inDatabase, action_, "Delete records", [&](ODBCAccess& access) {
                std::string error = access.beginTransaction();
                for (const std::string& name : names_)
                    if (error.empty()) error = removeRows(access, name);
                return error.empty() ? access.commit() : error;
            });

        // The registry is saved before the files go: a crash in between must not leave accounts without their mail.
        using Files = RegistryWriter::Files;
        Registry without;
        const AccountChange made = state_.writer.change(
            *session_.changes_, {},
            [&](Registry& next) {
                for (const std::string& name : names_) remove(next, name);
                without = next;
                return inDatabase;
            },
            deleteFiles && !inDatabase.warning ? Files::savedNow : Files::savedLater);
        if (const auto table = made ? nullptr : turn.openTable("Cancel Edit")) table->follow(without, *state_.get());
        return made;
    }

    bool deleteWhatIsLeft() const {  // false when something stays
        const ServerPlaces places = session_.accounts_.getServerPlaces();
        const auto registry = state_.get();
        bool areGone = true;
        const auto note = [&](const std::string& path, platform::Done gone) {
            if (!gone) state_.log.logResult("Delete Files", path, gone);
            areGone = areGone && gone;
        };
        for (const std::string& folder : accountFolders) note(folder, deleteAccountFolder(*registry, places, folder));
        for (const std::string& file : listFiles) {
            const ListLocks::Hold hold(state_.listLocks, file);
            note(file, deleteListFile(*registry, places, file));
        }
        for (const std::string& folder : domainFolders) (void)platform::removeFolder(folder);  // an empty one
        return areGone;
    }

    EditSession& session_;
    Accounts::State& state_;
    const std::string_view action_;
    const Names& names_;
    const std::string_view domain_;
};

AccountChange EditSession::deleteDomains(const Names& names, bool deleteFiles) {
    Removal removal(*this, "Delete Domain", names);
    const auto remove = [&](Registry& next, const std::string& name) {
        if (const RegistryDomain* domain = next.findDomain(name)) {
            for (const User& user : domain->users) removal.accountFolders.push_back(user.dir);
            for (const MailingListSettings& list : domain->mailingLists) removal.listFiles.push_back(list.file);
            for (const std::string& folder : (*domain)->dirs.items()) removal.domainFolders.push_back(folder);
        }
        next.removeDomainRecord(name);
    };
    return removal.run(deleteFiles, remove,
                       [](ODBCAccess& access, const std::string& name) { return access.deleteDomainUsers(name); });
}

AccountChange EditSession::deleteUsers(const Names& names, std::string_view domain, bool deleteFiles) {
    Removal removal(*this, "Delete User", names, domain);
    const auto remove = [&](Registry& next, const std::string& name) {
        if (const User* found = next.findUser(name, domain)) removal.accountFolders.push_back(found->dir);
        next.removeUserRecord(name, domain);
    };
    return removal.run(deleteFiles, remove,
                       [&](ODBCAccess& access, const std::string& name) { return access.deleteUser(name, domain); });
}

AccountChange EditSession::deleteMailingLists(const Names& names, std::string_view domain, bool deleteFiles) {
    Removal removal(*this, "Delete Mailing List", names, domain);
    return removal.run(deleteFiles, [&](Registry& next, const std::string& name) {
        if (const auto* found = next.findMailingList(name, domain)) removal.listFiles.push_back(found->file);
        next.removeMailingListRecord(name, domain);
    });
}

AccountChange EditSession::deleteGroup(std::string_view name) {
    AccountChange made = state_.writer.change(*changes_, {}, [&](Registry& next) {
        next.removeGroupRecord(name);
        return AccountChange();
    });
    return state_.report("Delete Group", std::string(name), std::move(made));
}
AccountChange EditSession::deleteSharedAddressBook(std::string_view name) {
    AccountChange made = state_.writer.change(*changes_, {}, [&](Registry& next) {
        next.removeSharedAddressBookRecord(name);
        return AccountChange();
    });
    return state_.report("Delete Shared Address Book", std::string(name), std::move(made));
}

}  // namespace ovx
