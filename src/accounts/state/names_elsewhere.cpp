#include "accounts/state/names_elsewhere.h"

#include <algorithm>

#include "accounts/editing/settings_changes.h"
#include "accounts/following.h"
#include "accounts/lists/mailing_list.h"
#include "records/store/delivery_control.h"
namespace ovx {
namespace {

// One that is missing says nothing, and who opens the account or the list finds out about the rest.
SettingsFileIni readFile(const std::string& path) {
    SettingsFileIni file;
    (void)file.load(path);
    return file;
}
MailingListMembers readMembers(const MailingListSettings& list) {
    return SettingsStoreIni<MailingListState>::read(readFile(list.file)).members;
}

// Looks into the files, since most mailboxes name nobody and need not be opened.
bool mailboxNamesAny(const User& user, const NameChanges& changes) {
    AccountSettings settings;
    DeliveryControl delivery = SettingsStoreIni<DeliveryControl>::read(readFile(user.dir + "delivery.ini"));
    settings.autoResponses = std::move(delivery.autoResponses);
    settings.redirection = std::move(delivery.redirection);
    settings.filter = std::move(delivery.filter);
    readValue(readFile(user.dir + "config.ini"), "options", settings.options);
    return namesAny(settings, changes);
}

template <class Work>
void eachList(const Registry& registry, Work&& work) {
    for (const RegistryDomain& domain : registry.domains)
        for (const MailingListSettings& list : domain.mailingLists) work(list);
}

}  // namespace

bool NamesElsewhere::hasAny(const Registry& registry, const NameChanges& changes) const {
    bool has = settings && settings->nameAny(changes);
    eachList(registry, [&](const MailingListSettings& list) { has = has || namesAny(readMembers(list), changes); });
    for (const RegistryDomain& domain : registry.domains)
        has = has || std::any_of(domain.users.begin(), domain.users.end(),
                                 [&](const User& user) { return mailboxNamesAny(user, changes); });
    return has;
}

void NamesElsewhere::follow(const Registry& registry, const NameChanges& changes, TakeBacks& takeBacks) const {
    if (auto takeBack = settings ? settings->follow(changes) : nullptr) takeBacks.push_back(std::move(takeBack));
    eachList(registry, [&](const MailingListSettings& list) { followInList(list, changes, takeBacks); });
    if (!changes.isAbout(Names::account)) return;
    for (const RegistryDomain& domain : registry.domains)
        for (const User& user : domain.users)
            if (mailboxNamesAny(user, changes))
                followInMailbox(EmailAddress(joinAddress(user.name.str(), domain->name.str())), changes, takeBacks);
}

void NamesElsewhere::followInList(const MailingListSettings& settings, const NameChanges& changes,
                                  TakeBacks& takeBacks) const {
    if (!namesAny(readMembers(settings), changes)) return;
    const auto change = [this, settings](const std::function<void(MailingList&)>& make) {
        const NamedTurns::Hold hold(listTurns_, settings.file.str());
        MailingList list(settings);
        platform::Done done = list.loadState();
        if (done) make(list);
        if (done) done = list.saveEditedState();
        if (!done) log_.logResult("Update Mailing List", settings.file.str(), done);
    };
    MailingListMembers before, after;
    change([&](MailingList& list) {
        before = list.getMembers();
        followNames(list.editMembers(), changes);
        after = list.getMembers();
    });
    takeBacks.push_back(
        [change, before, after] { change([&](MailingList& list) { list.applyMemberChanges(after, before); }); });
}

void NamesElsewhere::followInMailbox(const EmailAddress& address, const NameChanges& changes,
                                     TakeBacks& takeBacks) const {
    const auto account =
        openAccounts_.open(address.getLocalPart(), address.getDomain(), OpenAccounts::Purpose::session);
    if (!account) return;
    AccountSettings before;
    Status done = account->loadAllSettings(before);
    AccountSettings after = before;
    if (done && !followNames(after, changes)) return;
    if (done) done = account->saveAllSettings(after, &before);
    if (!done) return log_.logError("Update User", address.getAddress(), done);
    const EmailAddress former(
        changes.reversed().follow(Names::address, address.getAddress()).value_or(address.getAddress()));
    takeBacks.push_back([this, address, former, before, after] {
        const bool hasFormerName =
            openAccounts_.open(former.getLocalPart(), former.getDomain(), OpenAccounts::Purpose::session) != nullptr;
        takeBackAccountSettings(openAccounts_, hasFormerName ? former : address, before, after);
    });
}

}  // namespace ovx
