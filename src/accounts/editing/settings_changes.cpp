#include "accounts/editing/settings_changes.h"

#include "core/settings/edited_record.h"
namespace ovx {
namespace {
template <class Work>
void eachPart(Work&& work) {
    work(&AccountSettings::autoResponses);
    work(&AccountSettings::personalData);
    work(&AccountSettings::addressBook);
    work(&AccountSettings::signatures);
    work(&AccountSettings::pop3Retrievals);
    work(&AccountSettings::redirection);
    work(&AccountSettings::filter);
    work(&AccountSettings::options);
}
}  // namespace

void putChange(const AccountSettings& shown, const AccountSettings& made, AccountSettings& now) {
    eachPart([&](auto part) { ovx::putChange(shown.*part, made.*part, now.*part); });
}

void takeBackAccountSettings(OpenAccounts& accounts, const EmailAddress& address, const AccountSettings& before,
                             AccountSettings after) {
    const auto account = accounts.open(address.getLocalPart(), address.getDomain(), OpenAccounts::Purpose::session);
    AccountSettings now;
    if (!account || !account->loadAllSettings(now)) return;
    after.personalData.card.setEmailAddress(now.personalData.card.getEmailAddress());  // he has his old name again
    eachPart([&](auto part) {
        if (now.*part == after.*part) now.*part = before.*part;
    });
    (void)account->saveAllSettings(now, &before);
}

}  // namespace ovx
