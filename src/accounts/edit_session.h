#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/account_change.h"
#include "accounts/accounts.h"
#include "accounts/name_changes.h"
namespace ovx {
struct PersonalData;

// How administrators change the registry, in a session that `Accounts::beginEdit` opens:
//
//     EditHandle session = accounts.beginEdit(true, errors);
//     if (session && session->addDomain(initNewDomain(accounts, "example.com"))) accounts.endEdit(session, errors);
//
// All sessions work on the one live registry. A change is in force at once, and saved when the session ends. Each keeps
// the former state of what it changed: whoever drops it without `Accounts::endEdit` cancels it, and what nobody else
// has changed since is put back.
class EditSession {
public:
    // A domain can name administrators whom there is not. Only the server's own gives such a name to somebody. And only
    // who administers a domain takes names there from others. A visitor makes his own account: what he enters is his,
    // and from an account that he clones he gets the settings and folders alone.
    enum class Editor { serverAdministrator, domainAdministrator, visitor };
    Editor editor = Editor::serverAdministrator;

    using Names = std::vector<std::string>;
    explicit EditSession(Accounts& accounts);  // through `Accounts::beginEdit` alone
    ~EditSession();
    EditSession(const EditSession&) = delete;
    EditSession& operator=(const EditSession&) = delete;

    // The old name tells which record it was; a new name renames it. A new record without a folder or file gets one.
    AccountChange saveDomain(std::string_view oldName, const Domain& domain);
    AccountChange saveGroup(std::string_view oldName, const Group& group);
    AccountChange saveMailingList(std::string_view oldName, std::string_view oldDomain, std::string_view domain,
                                  MailingList& list);
    AccountChange saveSharedAddressBook(std::string_view oldName, const SharedAddressBook& book);
    // Of an edit that came from `Accounts::getUser`, what the editor left alone stays as it is now.
    AccountChange saveUser(std::string_view oldUser, std::string_view oldDomain, const UserEdit& edit);
    AccountChange addDomain(const Domain& domain) { return saveDomain({}, domain); }
    AccountChange addGroup(const Group& group) { return saveGroup({}, group); }
    AccountChange addMailingList(std::string_view domain, MailingList& list);
    AccountChange addSharedAddressBook(const SharedAddressBook& book) { return saveSharedAddressBook({}, book); }
    AccountChange addUser(const UserEdit& edit) { return saveUser({}, {}, edit); }
    AccountChange moveUsersToGroup(std::string_view fromGroup, std::string_view toGroup);
    struct CloneOptions {
        std::string_view newUser, newDomain, newGroup = defaultGroupName;
        std::optional<std::string_view> newPassword = {};  // the source's without it
        const PersonalData* personalData = nullptr;
    };
    AccountChange cloneUser(std::string_view user, std::string_view domain, const CloneOptions& clone);

    AccountChange deleteGroup(std::string_view name);
    AccountChange deleteSharedAddressBook(std::string_view name);
    // With their files, the registry is saved once, and then they go. That is never taken back. Where the database
    // keeps its users, the change has a warning and the files stay.
    AccountChange deleteDomains(const Names& names, bool deleteFiles);
    AccountChange deleteMailingLists(const Names& names, std::string_view domain, bool deleteFiles);
    AccountChange deleteUsers(const Names& names, std::string_view domain, bool deleteFiles);

    // While one lives, users that are saved in the session share one connection to the database, the session does not
    // remember every state between them, and those who name them elsewhere follow once, at its end.
    class ManyUsers {
    public:
        explicit ManyUsers(EditSession& session);
        ~ManyUsers();
        ManyUsers(const ManyUsers&) = delete;
        ManyUsers& operator=(const ManyUsers&) = delete;

    private:
        EditSession& session_;
    };

    struct Changes;  // accounts/state/edit_changes.h

private:
    friend class Accounts;
    class Removal;   // accounts/editing/removal.cpp
    class UserSave;  // accounts/editing/user_changes.cpp
    // Those who name a record and are not in the registry; not while a list or an account is held.
    void followElsewhere(const NameChanges& changes, bool canBeTakenBack = true);
    AccountChange deleteRecord(std::string_view action, RecordKind kind, std::string_view name);
    // The folder was made for an account of this session. It goes when that is cancelled, unless something came into
    // it.
    void takeBackNewFolder(const std::string& folder);

    Accounts& accounts_;
    Accounts::State& state_;
    std::unique_ptr<Changes> changes_;  // null once it is saved
};

// What a new record starts with. Nothing of it is in the registry before it is added.
Domain initNewDomain(const Accounts& accounts, std::string_view name);
MailingList initNewMailingList(const Accounts& accounts, std::string_view name, std::string_view domain);
UserEdit initNewUser(const Accounts& accounts, std::string_view user, std::string_view domain);
// Whether the domain takes one more.
Status canAddUser(const Accounts& accounts, std::string_view domain);
Status canAddMailingList(const Accounts& accounts, std::string_view domain);
std::vector<MessageId> getDomainWarnings(const Accounts& accounts, const Domain& domain);

}  // namespace ovx
