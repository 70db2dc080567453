#pragma once
#include <memory>

#include "core/not_compared.h"
#include "records/accounts/user.h"
#include "records/store/account_settings.h"
namespace ovx {

// One user account with all that pages edit of it. A plain value: `Accounts::getUser` fills it,
// `EditSession::saveUser` checks it and writes it back.
struct UserEdit {
    User user;
    CutText<100> domain;
    AddressesInOrder aliases;  // add them with `addAlias`
    AccountSettings settings;
    NotCompared<std::shared_ptr<const UserEdit>> asRead = {};  // by `getUser`: tells what was changed since

    bool operator==(const UserEdit&) const = default;
    EmailAddress getAddress() const { return EmailAddress(joinAddress(user.name.str(), domain.str())); }

    Status addAlias(const EmailAddress& address);  // takes the place of the same one in other letters
    void removeAlias(const EmailAddress& address) { aliases.remove(address.getAddress()); }
    std::vector<EmailAddress> getAliases() const { return {aliases.begin(), aliases.end()}; }

    // The account alone, not the registry around it. What is as it was stored passes, whatever is allowed now.
    Status validate(const User* userBefore = nullptr, const AccountSettings* settingsBefore = nullptr) const;
};

// What an editor has changed, into the user as he is by then.
void putChange(const UserEdit& shown, const UserEdit& made, UserEdit& now);
bool changesList(const UserEdit& now, const UserEdit& made);

}  // namespace ovx
