#pragma once
#include <functional>
#include <string>
#include <vector>

#include "core/jobs/named_turns.h"
#include "accounts/settings_with_names.h"
#include "accounts/state/open_accounts.h"
#include "core/logs/logging.h"
namespace ovx {

// Those who name records of the registry and are not in it: the members of mailing lists, the mailboxes' settings, and
// those of the server and its services. They follow once the registry has the change. Each call walks over all lists
// and mailboxes, so give it many changes at once; hold neither a list's lock nor an account.
class NamesElsewhere {
public:
    NamesElsewhere(NamedTurns& listTurns, OpenAccounts& openAccounts, const Logging& log)
        : listTurns_(listTurns), openAccounts_(openAccounts), log_(log) {}
    SettingsWithNames* settings = nullptr;  // set before anything runs

    std::string findNeed(const NameChanges& gone) const { return settings ? settings->findNeed(gone) : std::string(); }
    bool hasAny(const Registry& registry, const NameChanges& changes) const;
    using TakeBacks = std::vector<std::function<void()>>;
    void follow(const Registry& registry, const NameChanges& changes, TakeBacks& takeBacks) const;

private:
    void followInList(const MailingListSettings& list, const NameChanges& changes, TakeBacks& takeBacks) const;
    void followInMailbox(const EmailAddress& address, const NameChanges& changes, TakeBacks& takeBacks) const;

    NamedTurns& listTurns_;
    OpenAccounts& openAccounts_;
    const Logging& log_;
};

}  // namespace ovx
