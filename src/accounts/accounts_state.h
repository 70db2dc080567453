#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "accounts/accounts.h"
#include "accounts/open_accounts.h"
#include "accounts/registry.h"
#include "accounts/registry_files.h"
#include "core/lock_file.h"
#include "core/log_file.h"
#include "core/logging.h"
namespace ovx {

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

    std::mutex writing;  // taken before every other lock here; look-ups never wait for it
    RegistryFiles files;
    PendingPasswords pendingPasswords;              // since "users.ini" was saved
    std::atomic<unsigned> passwordChangeCount = 0;  // the same, with those of the database
    // Writes all files and drops the passwords that waited. The caller holds `writing`.
    bool save(Errors& errors);

    // Edit sessions of this process share the lock file "editsync" of the account root.
    struct Editing {
        std::mutex lock;  // guards the rest; held for moments only
        LockFileGateway file;
        unsigned handles = 0, loadHolds = 0;
    } editing;
    bool isEditing() {
        std::scoped_lock hold(editing.lock);
        return editing.file.isHeld();
    }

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
