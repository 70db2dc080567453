#include "accounts/editing/settings_changes.h"
namespace ovx {

void takeBackAccountSettings(OpenAccounts& accounts, const EmailAddress& address, const AccountSettings& before,
                             AccountSettings after) {
    const auto account = accounts.open(address.getLocalPart(), address.getDomain(), OpenAccounts::Purpose::session);
    AccountSettings now;
    if (!account || !account->loadAllSettings(now)) return;
    after.personalData.card.setEmailAddress(now.personalData.card.getEmailAddress());  // he has his old name again
    AccountSettings::eachPart([&](auto part) {
        if (now.*part == after.*part) now.*part = before.*part;
    });
    (void)account->saveAllSettings(now, &before);
}

}  // namespace ovx
