/*
 * Removes and renames records of the registry and carries such a change on to the records that
 * mention the old name. remove and rename both take the record out with takeOut, let the aliases
 * follow, note the addresses that end in formerNames, and finish with follow, which rewrites
 * groups, domain settings, users and mailing lists. Records are changed as copies and put back
 * whole, so loops run over a copy of the list that they change. canRename belongs before rename,
 * which dereferences what it looks up without asking again.
 */
#include <algorithm>

#include "accounts/following.h"
#include "accounts/registry/registry.h"

// Records that get another name or go, and all who name them.
namespace ovx {
namespace {
// Answers whether one of them had to.
template <class Record>
bool followAll(NamedList<Record>& list, const NameChanges& changes) {
    // Asked before the list is copied, so that changes which cannot concern this type of record
    // cost no copy.
    if (!canNameAny<Record>(changes)) return false;
    bool isChanged = false;
    // The loop runs over a copy because put changes the list itself, and a reference into it need
    // not survive that.
    const NamedList<Record> former = list;
    for (const Record& record : former) {
        Record next = record;
        // followNames works on the copy and has to agree that something changed; otherwise the
        // record in the list stays untouched.
        if (!namesAny(record, changes) || !followNames(next, changes)) continue;
        list.put(std::move(next));
        isChanged = true;
    }
    return isChanged;
}
}  // namespace

void Registry::follow(const NameChanges& changes) {
    followAll(groups, changes);
    const NamedList<RegistryDomain> former = domains;
    for (const RegistryDomain& domain : former) {
        RegistryDomain next = domain;
        // Two separate values, since followAll does the work as well as answering: joined by ||
        // the mailing lists would be passed over whenever a user had changed.
        const bool usersFollow = followAll(next.users, changes), listsFollow = followAll(next.mailingLists, changes);
        const bool namesSomebody = ovx::namesAny(*domain.settings, changes);
        if (namesSomebody) {
            // The settings are shared as const, so they are replaced by a changed copy. Whoever
            // still holds the old pointer goes on seeing the old names.
            Domain settings = *domain.settings;
            followNames(settings, changes);
            next.settings = std::make_shared<const Domain>(std::move(settings));
        }
        // The domain is put back once, with its users, lists and settings together, and not at all
        // when none of them changed.
        if (usersFollow || listsFollow || namesSomebody) domains.put(std::move(next));
    }
}

bool Registry::namesAny(const NameChanges& changes) const {
    const auto any = [&](const auto& records) {
        return std::any_of(records.begin(), records.end(),
                           [&](const auto& record) { return ovx::namesAny(record, changes); });
    };
    return any(groups) || std::any_of(domains.begin(), domains.end(), [&](const RegistryDomain& domain) {
               return ovx::namesAny(*domain.settings, changes) || any(domain.mailingLists);
           });
}

bool Registry::contains(RecordKind kind, const RecordKey& key) const {
    // What keptOf holds under this key counts as much as a record, so the answer can be yes where
    // the find methods give nothing.
    if (keptOf(kind).contains(key)) return true;
    switch (kind) {
        case RecordKind::domains: return findDomain(key.name);
        case RecordKind::groups: return findGroup(key.name);
        case RecordKind::sharedAddressBooks: return sharedAddressBooks.contains(key.name);
        case RecordKind::users: return findUser(key.name, key.domain);
        case RecordKind::mailingLists: return findMailingList(key.name, key.domain);
        case RecordKind::aliases: return aliases.lookup(key.name, key.domain);
    }
    return false;
}

// The record with what hangs off it, and what its file has in its place.
void Registry::takeOut(RecordKind kind, const RecordKey& key) {
    forgetKept(kind, key);
    // Users and mailing lists lie inside their domain, so the domain is copied, loses the entry
    // and is put back. The argument is the pointer to the member list meant. An unknown domain or
    // name changes nothing.
    const auto takeOutOfDomain = [&](auto records) {
        const RegistryDomain* domain = findDomain(key.domain);
        if (!domain || !(domain->*records).contains(key.name)) return;
        RegistryDomain next = *domain;
        (next.*records).remove(key.name);
        domains.put(std::move(next));
    };
    switch (kind) {
        case RecordKind::domains: domains.remove(key); break;
        case RecordKind::groups: groups.remove(key); break;
        case RecordKind::sharedAddressBooks: sharedAddressBooks.remove(key); break;
        case RecordKind::mailingLists: takeOutOfDomain(&RegistryDomain::mailingLists); break;
        case RecordKind::users:
            takeOutOfDomain(&RegistryDomain::users);
            // Sections kept for aliases of this user would otherwise go on naming somebody who is
            // gone. The aliases in use are dealt with by aliases.follow in remove and rename.
            forgetKeptAliasesOf(key.name, key.domain);
            break;
        case RecordKind::aliases: break;
    }
}

void Registry::remove(RecordKind kind, const std::vector<std::string>& names, std::string_view domain) {
    NameChanges gone;
    std::vector<NameChange> addresses;  // that nobody has now
    for (const std::string& name : names) {
        // The default group stays whatever the list of names says: removing "crew" and "<default>"
        // together takes out "crew" alone.
        if (kind == RecordKind::groups && equalsNoCase(name, defaultGroupName)) continue;
        // The new domain and the new name stay empty, which is what tells a removal from a
        // renaming.
        const NameChange change{kind, std::string(domain), name};
        // Asked before takeOut, after which the record could not be found any more. A name that
        // nobody had is not noted as a former address.
        if (kind == RecordKind::domains ? findDomain(name) != nullptr
            : kind == RecordKind::users ? findUser(name, domain) != nullptr
                                        : findMailingList(name, domain) != nullptr)
            addresses.push_back(change);
        takeOut(kind, {domain, name});
        // The records in the domain went with it, but sections kept for such records lie outside
        // it and have to be forgotten separately.
        if (kind == RecordKind::domains) forgetKeptOfDomain(name);
        for (const EmailAddress& alias : aliases.follow(change))
            addresses.push_back({RecordKind::users, std::string(alias.getDomain()), std::string(alias.getLocalPart())});
        gone.add(change);
    }
    // Both calls wait until the last name is out, so that one walk through the registry serves the
    // whole list of names.
    formerNames.note(addresses);
    follow(gone);
}

// Expects that canRename has agreed: the find methods are dereferenced below, and null would be
// fatal. An alias is not renamed here.
void Registry::rename(const NameChange& renaming) {
    const auto& [kind, oldDomain, oldName, newDomain, newName] = renaming;
    const RecordKey old{oldDomain, oldName};
    formerNames.note({renaming});
    switch (kind) {
        case RecordKind::domains: {
            // The record is copied before takeOut, since the pointer leads into the list that is
            // about to change. The other cases keep the same order: copy, change the name, take
            // out, put back.
            RegistryDomain domain = *findDomain(oldName);
            Domain settings = *domain.settings;
            settings.name = newName;
            domain.settings = std::make_shared<const Domain>(std::move(settings));
            takeOut(kind, old);
            domains.put(std::move(domain));
            // takeOut has forgotten what was kept for the domain itself; what is kept for records
            // within it moves along to the new name.
            moveKeptToDomain(oldName, newName);
            break;
        }
        case RecordKind::groups: {
            Group group = *findGroup(oldName);
            group.name = newName;
            takeOut(kind, old);
            groups.put(std::move(group));
            break;
        }
        case RecordKind::sharedAddressBooks: {
            SharedAddressBook book = *sharedAddressBooks.find(oldName);
            book.setName(newName);
            takeOut(kind, old);
            sharedAddressBooks.put(std::move(book));
            break;
        }
        case RecordKind::mailingLists: {
            MailingListSettings list = *findMailingList(oldName, oldDomain);
            list.name = newName;
            takeOut(kind, old);
            // The list goes into newDomain, which may differ from the old one, so this case and
            // the one for users also serve for moving between domains.
            putMailingList(newDomain, list);
            break;
        }
        case RecordKind::users: {
            User user = *findUser(oldName, oldDomain);
            user.name = newName;
            takeOut(kind, old);
            putUser(newDomain, user);
            break;
        }
        case RecordKind::aliases: break;
    }
    // By now the record stands under its new name, so follow reaches it as well, and a renamed
    // domain that mentions itself is rewritten with the others.
    aliases.follow(renaming);
    follow(renaming);
}

void Registry::moveGroupUsers(std::string_view fromGroup, std::string_view toGroup) {
    const NamedList<RegistryDomain> former = domains;
    for (const RegistryDomain& domain : former) {
        RegistryDomain next = domain;
        bool isChanged = false;
        // Walks the users of the copy while next takes the changes, so put does not disturb the
        // loop. Groups are compared without regard to case: "Staff" belongs to "staff".
        for (const User& user : domain.users) {
            if (!equalsNoCase(user.group.str(), fromGroup)) continue;
            User moved = user;
            moved.group = toGroup;
            next.users.put(std::move(moved));
            isChanged = true;
        }
        if (isChanged) domains.put(std::move(next));
    }
}

bool Registry::isNameFree(std::string_view name, std::string_view domain) const {
    // Users, mailing lists and aliases of a domain share one set of names, because each of them is
    // an address there.
    return !findUser(name, domain) && !findMailingList(name, domain) && !aliases.lookup(name, domain);
}

// Its addresses under the new name may be others' aliases by now.
AccountChange Registry::checkDomainRenaming(std::string_view oldName, std::string_view newName) const {
    // The domain must exist; canRename makes sure of that first.
    const RegistryDomain& domain = *findDomain(oldName);
    const auto findOther = [&](std::string_view local, std::string_view user, std::string_view userDomain) {
        const Alias* alias = aliases.lookup(local, newName);
        return alias && !alias->leadsTo(user, userDomain) ? alias : nullptr;
    };
    const auto refuse = [](MessageId error, const Alias& alias) {
        AccountChange refusal;
        refusal.detail = "Alias: " + joinAddress(alias.localPart, alias.domain) +
                         ", in account: " + joinAddress(alias.user, alias.userDomain);
        refusal.status = Status(error, refusal.detail);
        return refusal;
    };
    for (const User& user : domain.users)
        if (const Alias* alias = findOther(user.name.str(), user.name.str(), oldName))
            return refuse(MessageId::userExistsAsAlias, *alias);
    // A mailing list is no account that an alias could lead to, so it is asked for with an empty
    // user.
    for (const MailingListSettings& list : domain.mailingLists)
        if (const Alias* alias = findOther(list.name.str(), {}, {}))
            return refuse(MessageId::mailingListExistsAsAlias, *alias);
    for (const Alias& own : aliases.all())
        if (equalsNoCase(own.domain, oldName))
            if (const Alias* alias = findOther(own.localPart, own.user, own.userDomain))
                return refuse(MessageId::aliasExistsForAnotherUser, *alias);
    return {};
}

bool Registry::canRename(const NameChange& renaming) const {
    const auto& [kind, oldDomain, oldName, newDomain, newName] = renaming;
    switch (kind) {
        case RecordKind::domains:
            // The order matters, since checkDomainRenaming dereferences the domain that the first
            // condition looks for.
            return findDomain(oldName) && !findDomain(newName) && checkDomainRenaming(oldName, newName);
        case RecordKind::groups: return findGroup(oldName) && !findGroup(newName);
        case RecordKind::sharedAddressBooks:
            return sharedAddressBooks.contains(oldName) && !sharedAddressBooks.contains(newName);
        case RecordKind::mailingLists:
            return findMailingList(oldName, oldDomain) && findDomain(newDomain) && isNameFree(newName, newDomain);
        case RecordKind::users: {
            // isNameFree would refuse such an alias too, so its three questions are asked one by
            // one here. A user may take a name that has been an alias of his.
            const Alias* alias = aliases.lookup(newName, newDomain);  // perhaps the user's own
            return findUser(oldName, oldDomain) && findDomain(newDomain) && !findUser(newName, newDomain) &&
                   !findMailingList(newName, newDomain) && (!alias || alias->leadsTo(oldName, oldDomain));
        }
        case RecordKind::aliases: break;
    }
    return false;
}

}  // namespace ovx
