#pragma once
#include <memory>

#include "records/accounts/user.h"
#include "records/store/account_settings.h"
namespace ovx {

// One user account with all that pages edit of it. A plain value: `Accounts::getUser` fills it,
// `Accounts::saveUser` checks it and writes it back.
struct UserEdit {
    User user;
    CutText<100> domain;
    AddressesInOrder aliases;  // add them with `addAlias`
    AccountSettings settings;
    // What `getUser` found, which tells what the editor changed; so whoever goes on editing after a save gets it anew.
    std::shared_ptr<const UserEdit> asRead = {};

    // Whether it shows the same account; how the remote mailboxes came to be what they are does not count.
    bool operator==(const UserEdit& other) const;
    EmailAddress getAddress() const { return EmailAddress(joinAddress(user.name.str(), domain.str())); }

    Status addAlias(const EmailAddress& address);  // takes the place of the same one in other letters
    void removeAlias(const EmailAddress& address) { aliases.remove(address.getAddress()); }
    std::vector<EmailAddress> getAliases() const { return {aliases.begin(), aliases.end()}; }

    // The account alone, not the registry around it. What is as it was stored passes, whatever is allowed now.
    Status validate(const User* userBefore = nullptr, const AccountSettings* settingsBefore = nullptr) const;
};

}  // namespace ovx
