#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/lists/mailing_list.h"
#include "accounts/server_places.h"
#include "accounts/user_edit.h"
#include "core/text/strings.h"
#include "message/authors.h"

// What others want to know of the registry. Each answer comes from one state of it.
namespace ovx {
namespace {
template <class Record>
std::vector<std::string> namesOf(const NamedList<Record>& list) {
    std::vector<std::string> names;
    names.reserve(list.size());
    for (const Record& record : list) names.emplace_back(keyOf(record).name);
    return names;
}
template <class Record>
std::vector<NameStateEntry> statesOf(const NamedList<Record>& list, auto&& isEnabled) {
    std::vector<NameStateEntry> states;
    states.reserve(list.size());
    for (const Record& record : list) states.push_back({std::string(keyOf(record).name), isEnabled(record)});
    return states;
}
const NamedList<User>& usersOf(const Registry& registry, std::string_view domain) {
    static const NamedList<User> none;
    const RegistryDomain* found = registry.findDomain(domain);
    return found ? found->users : none;
}
// One entry for each user of the domain, or for those of a group.
template <class Entry>
std::vector<Entry> listOf(const NamedList<User>& users, const std::string_view* group, auto&& make) {
    std::vector<Entry> list;
    if (!group) list.reserve(users.size());
    for (const User& user : users)
        if (!group || equalsNoCase(user.group.str(), *group)) list.push_back(make(user));
    return list;
}
NameStateEntry toState(const User& user) { return {user.name, user.enabled}; }
UserListEntry toListEntry(const User& user) { return {user.name, user.group, user.enabled}; }
std::string toName(const User& user) { return user.name; }
}  // namespace

Reach Accounts::reachOf(const EmailAddress& address) const {
    return state_->get()->resolveRecipient(address.getLocalPart(), address.getDomain()).reach;
}
bool Accounts::isCaught(const EmailAddress& address) const {
    return state_->get()->resolveRecipient(address.getLocalPart(), address.getDomain()).isCaught;
}
bool Accounts::belongsHere(const EmailAddress& address) const {
    const Reach reach = reachOf(address);
    return isHere(reach) || reach == Reach::switchedOff;
}
bool Accounts::isLocalAddress(const EmailAddress& address) const {
    return address.isValid() && state_->get()->resolveRecipient(address.getLocalPart(), address.getDomain());
}

std::optional<EmailAddress> Accounts::findBackedUp(const EmailAddress& address) const {
    const auto destination = state_->get()->resolveRecipient(address.getLocalPart(), address.getDomain());
    if (destination.reach != Reach::firstServer) return {};
    return EmailAddress(joinAddress(destination.user, destination.domainName));
}

bool Accounts::lookupRecipient(const EmailAddress& address, std::string* group) const {
    if (!address.isValid()) return false;
    const auto registry = state_->get();
    const auto destination = registry->resolveRecipient(address.getLocalPart(), address.getDomain());
    if (!destination.localUser && !destination.mailingList) return false;
    if (group) *group = destination.localUser ? destination.localUser->group.str() : std::string();
    return true;
}

bool Accounts::isStandardLocalDomain(std::string_view domain) const {
    return state_->get()->isStandardLocalDomain(domain);
}
bool Accounts::isBackupDomain(std::string_view domain) const {
    const auto registry = state_->get();
    const RegistryDomain* found = registry->findDomain(domain);
    return found && (*found)->enabled && (*found)->mode == DomainMode::backup;
}
std::vector<EmailAddress> Accounts::getReceivingAddresses(const EmailAddress& account) const {
    return state_->get()->collectAddressesOf(account.getLocalPart(), account.getDomain());
}

bool Accounts::speaksFor(const EmailAddress& login, const EmailAddress& address) const {
    return state_->get()->speaksFor(login, address);
}
bool Accounts::speaksForSendersOf(const EmailAddress& login, const Email& mail) const {
    const auto authors = findAuthors(mail);
    const auto isHis = [&](const EmailAddress& one) { return speaksFor(login, one); };
    return authors && std::ranges::all_of(*authors, isHis) && isHis(mail.getEnvelopeSender());
}

bool Accounts::domainExists(std::string_view name) const { return state_->get()->findDomain(name); }
bool Accounts::groupExists(std::string_view name) const { return state_->get()->findGroup(name); }
bool Accounts::userExists(std::string_view user, std::string_view domain) const {
    return state_->get()->findUser(user, domain);
}
bool Accounts::mailingListExists(std::string_view name, std::string_view domain) const {
    return state_->get()->findMailingList(name, domain);
}
std::size_t Accounts::getDomainCount() const { return state_->get()->domains.size(); }
std::size_t Accounts::getGroupCount() const { return state_->get()->groups.size(); }
std::size_t Accounts::getUserCount() const { return state_->get()->countUsers(); }
std::size_t Accounts::getDomainUserCount(std::string_view domain) const {
    return usersOf(*state_->get(), domain).size();
}
std::size_t Accounts::getGroupUserEstimate(std::string_view) const { return getUserCount(); }
std::size_t Accounts::getMailingListCount() const { return state_->get()->countMailingLists(); }
std::size_t Accounts::getSharedAddressBookCount() const { return state_->get()->sharedAddressBooks.size(); }

Result<Domain> Accounts::getDomain(std::string_view name) const {
    const auto registry = state_->get();
    const RegistryDomain* domain = registry->findDomain(name);
    if (!domain) return MessageId::domainDoesNotExist;
    return *domain->settings;
}
Result<Group> Accounts::getGroup(std::string_view name) const {
    const auto registry = state_->get();
    const Group* group = registry->findGroup(name);
    if (!group) return MessageId::groupDoesNotExist;
    return *group;
}
Result<User> Accounts::getUserRecord(std::string_view user, std::string_view domain) const {
    const auto registry = state_->get();
    if (!registry->findDomain(domain)) return MessageId::domainDoesNotExist;
    const User* found = registry->findUser(user, domain);
    if (!found) return MessageId::userDoesNotExist;
    return *found;
}
Result<Group> Accounts::getUserGroup(std::string_view user, std::string_view domain) const {
    const auto registry = state_->get();
    const User* found = registry->findUser(user, domain);
    if (!found) return MessageId::userDoesNotExist;
    return registry->groupOf(*found);
}

// Whoever edits what was not read would save an empty one over it: such reads fail.
Result<MailingList> Accounts::getMailingList(std::string_view name, std::string_view domain) const {
    const auto registry = state_->get();
    if (!registry->findDomain(domain)) return MessageId::domainDoesNotExist;
    const MailingListSettings* found = registry->findMailingList(name, domain);
    if (!found) return MessageId::mailingListDoesNotExist;
    MailingList list(*found);
    if (const auto read = state_->loadMembers(list); !read) return statusOf(read, MessageId::mailingListsNotLoaded);
    return list;
}
Result<UserEdit> Accounts::getUser(std::string_view user, std::string_view domain) {
    const auto registry = state_->get();
    const RegistryDomain* foundDomain = registry->findDomain(domain);
    if (!foundDomain) return MessageId::domainDoesNotExist;
    const User* found = foundDomain->users.find(user);
    if (!found) return MessageId::userDoesNotExist;
    UserEdit edit;
    edit.user = *found;
    edit.domain = foundDomain->settings->name;
    for (const EmailAddress& alias : registry->aliases.getAliasesOf(user, domain)) edit.aliases.put(alias);
    const auto account = openAccount("Accounts", user, domain, false);
    if (!account) return account.status();
    if (const Status loaded = (*account)->loadAllSettings(edit.settings); !loaded) return loaded;
    edit.asRead = std::make_shared<const UserEdit>(edit);
    return edit;
}

std::vector<std::string> Accounts::getDomainNames() const { return namesOf(state_->get()->domains); }
std::vector<std::string> Accounts::getFilteredDomainNames(bool enabledOnly, bool skipBackupDomains) const {
    std::vector<std::string> names;
    const auto registry = state_->get();
    for (const RegistryDomain& domain : registry->domains)
        if ((domain->enabled || !enabledOnly) && (domain->mode != DomainMode::backup || !skipBackupDomains))
            names.push_back(domain->name);
    return names;
}
std::vector<std::string> Accounts::getGroupNames() const { return namesOf(state_->get()->groups); }
std::vector<std::string> Accounts::getUserNames(std::string_view domain) const {
    return namesOf(usersOf(*state_->get(), domain));
}
std::vector<std::string> Accounts::getGroupUserNames(std::string_view domain, std::string_view group) const {
    return listOf<std::string>(usersOf(*state_->get(), domain), &group, toName);
}

std::vector<NameStateEntry> Accounts::listDomains() const {
    return statesOf(state_->get()->domains, [](const RegistryDomain& domain) { return domain->enabled; });
}
std::vector<NameStateEntry> Accounts::listGroups() const {
    return statesOf(state_->get()->groups, [](const Group& group) { return group.enableUsers; });
}
std::vector<NameStateEntry> Accounts::listMailingLists(std::string_view domain) const {
    const auto registry = state_->get();
    const RegistryDomain* found = registry->findDomain(domain);
    if (!found) return {};
    return statesOf(found->mailingLists, [](const MailingListSettings& list) { return list.enabled; });
}
std::vector<NameStateEntry> Accounts::listUserStates(std::string_view domain) const {
    return listOf<NameStateEntry>(usersOf(*state_->get(), domain), nullptr, toState);
}
std::vector<NameStateEntry> Accounts::listGroupUserStates(std::string_view domain, std::string_view group) const {
    return listOf<NameStateEntry>(usersOf(*state_->get(), domain), &group, toState);
}
std::vector<UserListEntry> Accounts::listUsers(std::string_view domain) const {
    return listOf<UserListEntry>(usersOf(*state_->get(), domain), nullptr, toListEntry);
}
std::vector<UserListEntry> Accounts::listGroupUsers(std::string_view domain, std::string_view group) const {
    return listOf<UserListEntry>(usersOf(*state_->get(), domain), &group, toListEntry);
}

Accounts::AdminScope Accounts::getDomainAdminScope(std::string_view name) const {
    AdminScope scope;
    const auto registry = state_->get();
    const auto add = [&](std::string_view domainName) -> const Domain* {
        const RegistryDomain* domain = registry->findDomain(domainName);
        if (!domain || !(*domain)->enabled || !(*domain)->isStandard()) return nullptr;
        scope.domains.push_back((*domain)->name);
        for (const std::string& admin : (*domain)->domainAdmins.items())
            scope.admins.emplace_back(joinAddress(admin, (*domain)->name.str()));
        return domain->settings.get();
    };
    const RegistryDomain* domain = registry->findDomain(name);
    if (!domain || !(*domain)->useDomainAdmins || !add(name)) return scope;
    if ((*domain)->useMultiDomainAdmin)
        for (const std::string& other : (*domain)->multiDomainAdmin.items()) add(other);
    return scope;
}

std::optional<std::string> Accounts::getAccountLogFolder(std::string_view user, std::string_view domain) const {
    const auto registry = state_->get();
    const User* found = registry->findUser(user, domain);
    if (!found) return {};
    return found->dir + "@@@logs\\";
}
std::string Accounts::getAccountRoot() const { return state_->get()->accountRoot; }
bool Accounts::isMailboxMissing(const std::string& folder) const { return state_->accountRoot.isMissing(folder); }
ServerPlaces Accounts::getServerPlaces() const {
    return {state_->baseFolder.get(), state_->systems.general.get()->accountPath.str(),
            state_->findPlacesInSettings ? state_->findPlacesInSettings() : PlacesInSettings(), state_->get()};
}

void Accounts::writeStatistics(FileAccessTxt& report) const {
    const auto registry = state_->get();
    const auto line = [&](std::string_view text) { (void)report.writeLine(text); };
    const auto count = [&](std::string_view what, std::size_t number) {
        line(std::string(what) + " Count: " + std::to_string(number));
    };
    line("Accounts");
    line("********");
    line("");
    count("Group", registry->groups.size());
    count("Shared Address Book", registry->sharedAddressBooks.size());
    count("Domain", registry->domains.size());
    count("User", registry->countUsers());
    count("Mailing List", registry->countMailingLists());
}

}  // namespace ovx
