#pragma once
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/registry/registry.h"
#include "store/account_control.h"
namespace ovx {

// The accounts that somebody works on, each opened once and shared, and those that stay open a while for the next mail.
// They never see a record change in place: the new ones are parked with them and taken over at their next operation.
// Any thread may call it; it waits for no account at work.
class OpenAccounts {
public:
    using OpenAccount = Accounts::OpenAccount;
    using CurrentRegistry = std::function<std::shared_ptr<const Registry>()>;
    OpenAccounts(CurrentRegistry current, AccountControl::Surroundings surroundings);

    enum class Purpose { session, mail };  // opened for mail on its way, it stays open for the next
    // Null when there is no such user.
    OpenAccount open(std::string_view user, std::string_view domain, Purpose purpose);
    // For mail, the account that an address leads to. Null when it leads to none.
    OpenAccount open(const Registry::Destination& to) {
        return to.localUser ? open(to.localUser->name.str(), (*to.domain)->name.str(), Purpose::mail) : nullptr;
    }
    std::vector<OpenAccountEntry> getEntries() const;  // without those that only wait
    void closeIdle();

    void setLogSettings(const AccountControl::AccessLogSettings& settings, bool applyToOpen);

    // To be called once a changed registry is in force: gives the accounts their new records, and marks those removed
    // whose user or domain is gone.
    void refreshAll();
    void refreshAccount(std::string_view oldUser, std::string_view oldDomain, std::string_view newUser,
                        std::string_view newDomain);  // with empty new names it is gone
    void renameDomain(std::string_view oldDomain, std::string_view newDomain);

private:
    struct Entry;
    struct State;
    std::shared_ptr<State> state_;  // outlives the registry as long as somebody holds an account
};

}  // namespace ovx
