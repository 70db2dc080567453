#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "accounts/accounts.h"
#include "accounts/edit_changes.h"
#include "accounts/open_accounts.h"
#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "core/files/lock_file.h"
#include "core/logs/log_file.h"
#include "core/logs/logging.h"
namespace ovx {
struct AccountSettings;
struct MailingListMembers;

// One lock for each name, for what only one may work on at a time.
class NamedLocks {
public:
    class Hold {
    public:
        Hold(NamedLocks& locks, std::string_view name);
        ~Hold();
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        NamedLocks& locks_;
        std::map<std::string, std::pair<std::mutex, unsigned>, LessNoCase>::iterator entry_;
    };

private:
    std::mutex lock_;  // guards the map and its counts
    std::map<std::string, std::pair<std::mutex, unsigned>, LessNoCase> entries_;
};

// What the registry's operations work on. They stand in files by subject, accounts_*.cpp.
//
// A look-up takes the state in force (`get`) and needs no lock. A change holds `writing`, makes a working copy, changes
// it and puts it in force (`publish`); then it tells the open accounts.
struct Accounts::State {
    State(Accounts& accounts, GenSystems& systems);

    GenSystems& systems;
    LogFile logFile;
    Logging log;

    std::shared_ptr<const Registry> get() const {
        std::scoped_lock hold(currentLock);
        return current;
    }
    std::shared_ptr<const Registry> publish(Registry next);

    // Held from a change of users until the database has it, or while users are read from there: both keep one order.
    std::mutex userTable;
    // Taken after `userTable` and `listLocks`, before every other lock here. Look-ups never wait for it.
    std::mutex writing;
    RegistryFiles files;
    PendingPasswords pendingPasswords;              // since "users.ini" was saved
    std::atomic<unsigned> passwordChangeCount = 0;  // the same, with those of the database
    Status savePasswordInDatabase(std::string_view user, std::string_view domain, const UserPassword& password);
    // Brings the registry in step with its files and the database. The caller holds `userTable` and `writing`.
    bool load(const MailServerSettings& settings, Errors& errors);
    // Writes all files and drops the passwords that waited. The caller holds `writing`.
    bool save(Errors& errors);
    unsigned saveCount = 0;  // attempts, since a failed one may have written something

    // Edit sessions of this process share the lock file "editsync" of the account root.
    LockFileGateway editLock;
    struct Editing {
        std::mutex lock;  // guards the rest; held for moments only
        unsigned handles = 0, loadHolds = 0;
    } editing;
    bool isEditing() {
        std::scoped_lock hold(editing.lock);
        return editing.handles > 0;
    }
    void closeSession(const EditSession::Changes& changes);  // takes them back
    void endSession();                                       // the last one opens the lock file

    // Makes a change of the registry for a session: it is in force when this returns, or refused.
    using Change = std::function<AccountChange(Registry& next)>;
    enum class Files { savedLater, savedNow };  // with `savedNow` nobody takes it back
    AccountChange change(EditSession::Changes& session, const std::optional<Registry::Renaming>& renaming,
                         const Change& make, Files files = Files::savedLater);
    void follow(const Registry::Renaming& renaming);  // open accounts do, and passwords that wait to be saved
    // Notes in the log that something was created, changed or renamed, or why it was not.
    AccountChange report(std::string_view kind, const std::string& oldName, const std::string& name,
                         AccountChange change) const;
    AccountChange removeRecord(EditSession::Changes& session, bool deleteFiles, const Change& remove);
    AccountChange reportRemoval(std::string_view action, const std::string& details, AccountChange change) const;
    bool deleteFilesOf(const std::vector<std::string>& accountFolders, const std::vector<std::string>& listFiles,
                       const AccountChange& removal);

    void writeUserRow(const std::optional<Registry::Renaming>& renaming, const UserEdit& edit, AccountChange& change);
    void saveAccountSettings(UserEdit& edit, AccountChange& change);
    void takeBackAccountSettings(const EmailAddress& address, const AccountSettings& former,
                                 const AccountSettings& saved);
    void takeBackMembers(const MailingList& former, bool hadFile, const MailingListMembers& saved);

    OpenAccounts openAccounts;
    NamedLocks listLocks;  // by the list's file: held while its members are loaded, changed and saved

    // Texts that the server sets and anybody reads.
    mutable std::mutex textLock;
    std::string baseFolder, defaultLanguage = "en";

private:
    std::vector<EmailAddress> getOnwardAddresses(const EmailAddress& address);

    mutable std::mutex currentLock;
    std::shared_ptr<const Registry> current = std::make_shared<const Registry>();
};

}  // namespace ovx
