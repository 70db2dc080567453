#pragma once
#include <atomic>

#include "accounts/accounts.h"
#include "accounts/lists/list_days.h"
#include "core/jobs/named_turns.h"
#include "accounts/state/account_root.h"
#include "accounts/state/edit_lock.h"
#include "accounts/state/names_elsewhere.h"
#include "accounts/state/open_accounts.h"
#include "accounts/state/registry_in_force.h"
#include "accounts/state/registry_writer.h"
#include "accounts/state/shared_text.h"
#include "accounts/state/user_source.h"
#include "core/logs/log_file.h"
#include "core/logs/logging.h"
namespace ovx {

// What the registry's operations work with; they stand in files by subject, accounts_*.cpp. Each member guards itself.
// A list's lock or the turn at the user source is taken before the writer works; the others are held for moments.
struct Accounts::State {
    State(Accounts& accounts, GenSystems& systems);
    std::shared_ptr<const Registry> get() const { return registry.get(); }

    // Notes in the log that something was done, or why it was not.
    AccountChange report(std::string_view action, std::string_view details, AccountChange change) const;
    // The same for a record that was created, changed or renamed.
    AccountChange reportSave(std::string_view kind, const std::string& oldName, const std::string& name,
                             AccountChange change) const;
    void reportTaken(const std::vector<std::string>& aliases) const {  // see `Registry::takeAliasesFromOthers`
        for (const std::string& alias : aliases) log.logResult("Remove Alias", alias, true);
    }
    platform::Done loadMembers(MailingList& list) const;  // a failure while its file is missing

    GenSystems& systems;
    LogFile logFile;
    const Logging log;
    SharedText baseFolder, defaultLanguage{"en"};
    std::function<PlacesInSettings()> findPlacesInSettings;  // set before anything runs

    RegistryInForce registry;
    OpenAccounts openAccounts;
    UserSource userSource;
    AccountRoot accountRoot{log};
    NewPasswords newPasswords;
    RegistryWriter writer;
    EditLock editLock;
    NamedTurns listTurns;
    ListDays listDays;
    NamesElsewhere namesElsewhere;
    void noteFormerMailbox(const std::string& folder);  // its user is deleted, or has another name or mailbox
    std::atomic<std::uint32_t> formerMailUids{0};       // no mail in those had a higher number then

private:
    std::vector<EmailAddress> getOnwardAddresses(const EmailAddress& address);
};

}  // namespace ovx
