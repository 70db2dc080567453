#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "platform/clock.h"
#include "records/store/personal_data.h"

// Shared address books, and what a directory server publishes.
namespace ovx {
namespace {
platform::Outcome<AddressBookEntry> readCard(const User& user) {
    SettingsFileIni file;
    if (const auto read = file.load(user.dir + "personal.ini"); !read) return read.cause();
    return SettingsStoreIni<PersonalData>::read(file).card;
}

// The card that a user made, under the account's own name and address. Users without one are not published, and where
// nobody has checked what users call themselves, no more than that address is.
void publishUser(const Registry& registry, const RegistryDomain& domain, const User& user,
                 const Accounts::TakeDirectoryEntry& take, const Logging& log) {
    auto read = readCard(user);
    if (!read) {
        if (!read.isAbsent())
            log.logResult("Personal Data Load", joinAddress(user.name.str(), domain->name.str()),
                          platform::Done(read.cause()));
        return;
    }
    AddressBookEntry card = registry.groupOf(user).allowOwnName ? std::move(*read) : AddressBookEntry();
    if (card.commonName.empty()) card.commonName = user.name.str();
    card.userId = user.name.str();
    card.domainComponent = domain->name.str();
    take(card);
}
}  // namespace

bool Accounts::sharedAddressBookExists(std::string_view name) const {
    return state_->get()->sharedAddressBooks.contains(name);
}
std::size_t Accounts::getSharedAddressBookEntryCount(std::string_view name) const {
    const auto registry = state_->get();
    const SharedAddressBook* found = registry->sharedAddressBooks.find(name);
    return found ? found->book.entries().size() : 0;
}
Result<SharedAddressBook> Accounts::getSharedAddressBook(std::string_view name) const {
    const auto registry = state_->get();
    const SharedAddressBook* found = registry->sharedAddressBooks.find(name);
    if (!found) return MessageId::sharedAddressBookDoesNotExist;
    return *found;
}
std::vector<std::string> Accounts::getSharedAddressBookNames() const {
    std::vector<std::string> names;
    const auto registry = state_->get();
    for (const SharedAddressBook& book : registry->sharedAddressBooks) names.push_back(book.name);
    return names;
}
std::vector<NameStateEntry> Accounts::listSharedAddressBooks() const {
    std::vector<NameStateEntry> list;
    for (std::string& name : getSharedAddressBookNames()) list.push_back({std::move(name), true});
    return list;
}

Status Accounts::mergeGroupSharedAddressBooks(std::string_view groupName, AddressBook& into) const {
    const auto registry = state_->get();
    const Group* group = registry->findGroup(groupName);
    if (!group) return MessageId::groupDoesNotExist;
    if (!group->useSharedAddressBooks) return {};
    for (const std::string& name : group->sharedAddressBooks.items())
        if (const SharedAddressBook* shared = registry->sharedAddressBooks.find(name)) into.mergeFrom(shared->book);
    return {};
}

Result<AddressBookEntry> Accounts::getUserCard(std::string_view name, std::string_view domain) const {
    const auto registry = state_->get();
    const RegistryDomain* home = registry->findDomain(domain);
    const User* user = registry->findUser(name, domain);
    if (!user) {
        const auto destination = registry->resolveAddress(name, domain);
        home = destination.domain;
        user = destination.localUser;
    }
    if (!user) return MessageId::userDoesNotExist;
    const auto read = readCard(*user);
    if (!read && !read.isAbsent()) return Status(MessageId::accountAccessFailed, read.cause());
    AddressBookEntry card = read ? *read : AddressBookEntry();
    card.setEmailAddress(EmailAddress(joinAddress(user->name.str(), (*home)->name.str())));
    return card;
}

Accounts::People Accounts::findPeople(std::string_view domainName, std::string_view after) const {
    People people;
    const auto registry = state_->get();
    const RegistryDomain* domain = registry->findDomain(domainName);
    if (!domain) return people;
    const auto end = platform::steadyNow() + std::chrono::milliseconds(200);
    for (const User& user : domain->users) {
        if (!lessNoCase(after, user.name.str())) continue;
        const auto card = readCard(user);
        std::string called = card ? card->getFullName() : std::string();
        if (card && called.empty()) called = card->commonName;
        if (!called.empty()) people.names.emplace_back(user.name.str(), std::move(called));
        if (platform::steadyNow() < end) continue;
        people.last = user.name.str();
        break;
    }
    return people;
}

void Accounts::addDomainUsersToDirectory(std::string_view name, const TakeDirectoryEntry& take) const {
    const auto registry = state_->get();
    const RegistryDomain* domain = registry->findDomain(name);
    if (!domain) return;
    for (const User& user : domain->users) publishUser(*registry, *domain, user, take, state_->log);
}
void Accounts::addGroupUsersToDirectory(std::string_view group, const TakeDirectoryEntry& take) const {
    const auto registry = state_->get();
    for (const RegistryDomain& domain : registry->domains)
        for (const User& user : domain.users)
            if (equalsNoCase(user.group.str(), group)) publishUser(*registry, domain, user, take, state_->log);
}
void Accounts::addSharedAddressBookToDirectory(std::string_view name, const TakeDirectoryEntry& take) const {
    const auto registry = state_->get();
    const SharedAddressBook* shared = registry->sharedAddressBooks.find(name);
    if (!shared) return;
    for (const AddressBookEntry& entry : shared->book.entries()) take(entry);
}

}  // namespace ovx
