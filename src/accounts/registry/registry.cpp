#include "accounts/registry/registry.h"

#include <algorithm>

#include "accounts/registry/folder_index.h"
#include "core/files/folders.h"
#include "core/jobs/retry.h"

namespace ovx {

Registry::Registry() : folderIndex_(std::make_shared<FolderIndex>()) { provideDefaultGroup(); }

bool Registry::isWhollyKnown() const { return std::ranges::all_of(known_, std::identity()); }

void Registry::provideDefaultGroup() {
    if (findGroup(defaultGroupName)) return;
    Group standard;
    standard.name = defaultGroupName;
    groups.put(std::move(standard));
}

const User* Registry::findUser(std::string_view user, std::string_view domain) const {
    const RegistryDomain* found = findDomain(domain);
    return found ? found->users.find(user) : nullptr;
}
const MailingListSettings* Registry::findMailingList(std::string_view name, std::string_view domain) const {
    const RegistryDomain* found = findDomain(domain);
    return found ? found->mailingLists.find(name) : nullptr;
}
const Group& Registry::groupOf(const User& user) const {
    const Group* group = findGroup(user.group.str());
    return group ? *group : *findGroup(defaultGroupName);
}
bool Registry::mayTakeAccounts(std::string_view domain) const {
    const RegistryDomain* found = findDomain(domain);
    return !found || (*found)->isStandard();
}
Status Registry::canAddUser(std::string_view name) const {
    const RegistryDomain* domain = findDomain(name);
    if (!domain) return MessageId::domainDoesNotExist;
    if ((*domain)->useMaxUsers && domain->users.size() >= (*domain)->maxUsers) return MessageId::maxUsersReached;
    return mayTakeAccounts(name) ? Status() : MessageId::domainModeAllowsNoUsers;
}
Status Registry::canAddMailingList(std::string_view name) const {
    const RegistryDomain* domain = findDomain(name);
    if (!domain) return MessageId::domainDoesNotExist;
    if ((*domain)->useMaxMailingLists && domain->mailingLists.size() >= (*domain)->maxMailingLists)
        return MessageId::maxMailingListsReached;
    return mayTakeAccounts(name) ? Status() : MessageId::domainModeAllowsNoUsers;
}
std::size_t Registry::countUsers() const {
    std::size_t count = 0;
    for (const RegistryDomain& domain : domains) count += domain.users.size();
    return count;
}
std::size_t Registry::countMailingLists() const {
    std::size_t count = 0;
    for (const RegistryDomain& domain : domains) count += domain.mailingLists.size();
    return count;
}

void Registry::putDomain(const Domain& domain) {
    RegistryDomain next;
    if (const RegistryDomain* former = findDomain(domain.name.str())) next = *former;
    Domain settings = domain;
    std::string admins;  // by their names alone, though people also write "bob@example.com"
    for (const std::string& admin : domain.domainAdmins.items()) {
        const EmailAddress address(admin);
        (admins += domain.hasName(address.getDomain()) ? address.getLocalPart() : admin) += ';';
    }
    settings.domainAdmins = ExtensionList(admins);
    next.settings = std::make_shared<const Domain>(std::move(settings));
    domains.put(std::move(next));
}
void Registry::putUser(std::string_view domain, const User& user) {
    RegistryDomain next = *findDomain(domain);
    next.users.put(user);
    domains.put(std::move(next));
}
void Registry::putMailingList(std::string_view domain, const MailingListSettings& list) {
    RegistryDomain next = *findDomain(domain);
    next.mailingLists.put(list);
    domains.put(std::move(next));
}

void Registry::forgetUsers() {
    const NamedList<RegistryDomain> former = domains;
    for (const RegistryDomain& domain : former) {
        if (domain.users.empty()) continue;
        RegistryDomain next = domain;
        next.users.clear();
        domains.put(std::move(next));
    }
    forgetAllKept(RecordKind::users);
    setKnown(RecordKind::users, false);
}

platform::Done Registry::loadAllowedUsers(std::string_view domain) {
    const RegistryDomain* found = findDomain(domain);
    if (!found || !found->settings->usesBackupAllowList() || !found->settings->namesRecipients()) return {};
    const std::string file = platform::findAnyCase(found->settings->backupAllowUsersFile);
    (void)createFilePath(file);  // a new domain's owner finds an empty file to fill
    auto list =
        retryWhileLocked(std::chrono::seconds(10), [&] { return AllowedUsers::load(file, found->allowedUsers); });
    if (!list) return list.cause();
    if (*list != found->allowedUsers) {
        RegistryDomain next = *found;
        next.allowedUsers = std::move(*list);
        domains.put(std::move(next));
    }
    return {};
}

}  // namespace ovx
