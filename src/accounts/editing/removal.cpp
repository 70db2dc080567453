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
    // Notes what a record leaves on disk.
    using Note = std::function<void(const Registry& registry, const std::string& name)>;
    using RemoveRows = std::function<std::string(ODBCAccess& access, const std::string& name)>;

    Removal(EditSession& session, std::string_view action, RecordKind kind, const Names& names,
            std::string_view domain = {})
        : session_(session), state_(session.state_), action_(action), kind_(kind), names_(names), domain_(domain) {}

    AccountChange run(bool deleteFiles, const Note& note, const RemoveRows& removeRows = {}) {
        NameChanges gone;
        for (const std::string& name : names_) gone.add({kind_, std::string(domain_), name});
        const std::string whoNeeds = state_.namesElsewhere.findNeed(gone);
        AccountChange made;
        if (whoNeeds.empty())
            made = removeRecords(deleteFiles, note, removeRows);
        else
            made.status = Status(MessageId::recordInUse, whoNeeds);
        const bool isSaved = deleteFiles && !made.warning;
        if (made) session_.followElsewhere(gone, !isSaved);
        for (const std::string& folder : accountFolders) state_.noteFormerMailbox(folder);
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
    AccountChange removeRecords(bool deleteFiles, const Note& note, const RemoveRows& removeRows) {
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
                for (const std::string& name : names_) note(next, name);
                const FormerNames formerNames = next.formerNames;
                next.remove(kind_, names_, domain_);
                if (inDatabase.warning) next.formerNames = formerNames;  // they come back with the next load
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
            const NamedTurns::Hold hold(state_.listTurns, file);
            note(file, deleteListFile(*registry, places, file));
        }
        for (const std::string& folder : domainFolders) (void)platform::removeFolder(folder);  // an empty one
        return areGone;
    }

    EditSession& session_;
    Accounts::State& state_;
    const std::string_view action_;
    const RecordKind kind_;
    const Names& names_;
    const std::string_view domain_;
};

AccountChange EditSession::deleteDomains(const Names& names, bool deleteFiles) {
    Removal removal(*this, "Delete Domain", RecordKind::domains, names);
    const auto note = [&](const Registry& registry, const std::string& name) {
        const RegistryDomain* domain = registry.findDomain(name);
        if (!domain) return;
        for (const User& user : domain->users) removal.accountFolders.push_back(user.dir);
        for (const MailingListSettings& list : domain->mailingLists) removal.listFiles.push_back(list.file);
        for (const std::string& folder : (*domain)->dirs.items()) removal.domainFolders.push_back(folder);
    };
    return removal.run(deleteFiles, note,
                       [](ODBCAccess& access, const std::string& name) { return access.deleteDomainUsers(name); });
}

AccountChange EditSession::deleteUsers(const Names& names, std::string_view domain, bool deleteFiles) {
    Removal removal(*this, "Delete User", RecordKind::users, names, domain);
    const auto note = [&](const Registry& registry, const std::string& name) {
        if (const User* found = registry.findUser(name, domain)) removal.accountFolders.push_back(found->dir);
    };
    return removal.run(deleteFiles, note,
                       [&](ODBCAccess& access, const std::string& name) { return access.deleteUser(name, domain); });
}

AccountChange EditSession::deleteMailingLists(const Names& names, std::string_view domain, bool deleteFiles) {
    Removal removal(*this, "Delete Mailing List", RecordKind::mailingLists, names, domain);
    return removal.run(deleteFiles, [&](const Registry& registry, const std::string& name) {
        if (const auto* found = registry.findMailingList(name, domain)) removal.listFiles.push_back(found->file);
    });
}

AccountChange EditSession::deleteRecord(std::string_view action, RecordKind kind, std::string_view name) {
    const std::string record(name);
    AccountChange made = state_.writer.change(*changes_, {}, [&](Registry& next) {
        next.remove(kind, {record});
        return AccountChange();
    });
    if (made) followElsewhere(NameChange{kind, {}, record});
    return state_.report(action, record, std::move(made));
}
AccountChange EditSession::deleteGroup(std::string_view name) {
    return deleteRecord("Delete Group", RecordKind::groups, name);
}
AccountChange EditSession::deleteSharedAddressBook(std::string_view name) {
    return deleteRecord("Delete Shared Address Book", RecordKind::sharedAddressBooks, name);
}

}  // namespace ovx
