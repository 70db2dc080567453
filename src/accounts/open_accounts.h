#pragma once
#include <memory>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/registry.h"
#include "store/account_control.h"
namespace ovx {

// The accounts that somebody works on, each opened once and shared, and those that stay open a while for the next mail.
// They never see a record change in place: the new ones are parked with them and taken over at their next operation.
// Any thread may call it; it waits for no account at work.
class OpenAccounts {
public:
    using OpenAccount = Accounts::OpenAccount;
    explicit OpenAccounts(AccountControl::Surroundings surroundings);

    enum class Purpose { session, delivery };  // after a delivery it stays open
    OpenAccount open(const Registry& registry, const RegistryDomain& domain, const User& user, Purpose purpose);
    std::vector<OpenAccountEntry> getEntries() const;  // without those that only wait
    void closeIdle();

    void setLogSettings(const AccountControl::AccessLogSettings& settings, bool applyToOpen);

    // After a change of the registry: accounts whose user or domain is gone are marked removed.
    void refreshAll(const Registry& registry);
    // With empty new names the account is gone.
    void refreshAccount(const Registry& registry, std::string_view oldUser, std::string_view oldDomain,
                        std::string_view newUser, std::string_view newDomain);
    void renameDomain(const Registry& registry, std::string_view oldDomain, std::string_view newDomain);

private:
    struct Entry;
    struct State;
    std::shared_ptr<State> state_;  // outlives the registry as long as somebody holds an account
};

}  // namespace ovx
