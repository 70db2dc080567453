#pragma once
#include <atomic>
#include <functional>
#include <optional>

#include "accounts/registry/registry_files.h"
#include "accounts/state/account_root.h"
#include "accounts/state/edit_changes.h"
#include "accounts/state/new_passwords.h"
#include "accounts/state/open_accounts.h"
#include "accounts/state/user_source.h"
#include "platform/mutex.h"
namespace ovx {

// The only one who puts another state of the registry in force: it makes a working copy, changes and publishes it,
// tells the open accounts, and keeps the files in step. One operation at a time; those that take a `Turn` need the
// caller to have it.
class RegistryWriter {
public:
    using Errors = std::vector<MessageId>;
    RegistryWriter(RegistryInForce& registry, OpenAccounts& openAccounts,
                   const SettingsStoreIni<MailServerSettings>& general, MailSendUsage& sendUsage, AccountRoot& root,
                   NewPasswords& newPasswords, const Logging& log)
        : registry_(registry),
          openAccounts_(openAccounts),
          general_(general),
          sendUsage_(sendUsage),
          root_(root),
          newPasswords_(newPasswords),
          log_(log),
          files_(log) {}

    bool load(const UserSource::Turn&, const MailServerSettings& settings, Errors& errors,
              RegistryLoad what = RegistryLoad::changed);
    bool save(Errors& errors);  // with the passwords that waited
    bool hasLostFiles() const;

    // Makes a change for a session: it is in force when this returns, or refused.
    using Change = std::function<AccountChange(Registry& next)>;
    enum class Files { savedLater, savedNow };  // with `savedNow` nobody takes it back
    AccountChange change(EditSession::Changes& session, const std::optional<NameChange>& renaming, const Change& make,
                         Files files = Files::savedLater);
    void takeBack(const UserSource::Turn& turn, const EditSession::Changes& session);

    // A password that a user changed is in force at once, and on the disk: unless the database has it, it waits there
    // to be saved with all others. Where it cannot, the former one stays. The user exists.
    Status setPassword(const UserSource::Turn&, std::string_view user, std::string_view domain,
                       const UserPassword& password);
    std::size_t countWaitingPasswords() const { return waitingPasswords_; }  // one for each account; it never waits
    bool savePasswords(Errors& errors);

private:
    std::shared_ptr<const Registry> publish(Registry next) NEEDS_LOCK(lock_);
    void noteWhoHasGone(std::shared_ptr<const Registry> now) NEEDS_LOCK(lock_);
    bool isThere(std::string_view action, const Status& root, Errors& errors) NEEDS_LOCK(lock_);
    bool saveFiles(Errors& errors) NEEDS_LOCK(lock_);
    void forgetPasswordsOfNobody() NEEDS_LOCK(lock_);
    // Open accounts do, who waits to be saved, and what was sent today.
    void follow(const NameChange& renaming) NEEDS_LOCK(lock_);

    RegistryInForce& registry_;
    OpenAccounts& openAccounts_;
    const SettingsStoreIni<MailServerSettings>& general_;
    MailSendUsage& sendUsage_;
    AccountRoot& root_;
    NewPasswords& newPasswords_;
    const Logging& log_;

    mutable platform::Mutex lock_;  // held for the whole of an operation
    RegistryFiles files_ GUARDED_BY(lock_);
    std::atomic<std::size_t> waitingPasswords_ = 0;
    FormerNames savedNames_ GUARDED_BY(lock_);
    std::string toldTrouble_ GUARDED_BY(lock_);                 // with the root; the log tells each once
    std::shared_ptr<const Registry> stored_ GUARDED_BY(lock_);  // as it was loaded or saved last
    unsigned saveCount_ GUARDED_BY(lock_) = 0;  // attempts, since a failed one may have written something
};

}  // namespace ovx
