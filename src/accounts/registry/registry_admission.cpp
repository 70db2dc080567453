/*
 * Checks new and changed domains, groups, address books, mailing lists and users and, if nothing
 * speaks against them, enters them at once. In the validate methods the checks stand before the
 * first write, so a refusal leaves the registry as it was. An accepted record with a new name is
 * renamed first, so that what refers to it follows, and then overwritten with its new state. Empty
 * old names mean a new record, and a name that differs only in case is still the same name.
 * takeAliasesFromOthers stands apart: it clears addresses before a user is checked.
 */
#include <algorithm>

#include "accounts/following.h"
#include "accounts/registry/registry.h"

// How a record enters the registry when somebody creates, changes or renames it.
namespace ovx {
namespace {
constexpr auto refuseRecord = AccountChange::refuse;
// Other servers refuse an address with a dot there. Whoever has one keeps it.
bool isNewWithDotAtAnEnd(std::string_view former, std::string_view name) {
    // Whoever was "eve." may be "EVE." too, but "eve" cannot become "eve.". A new record has an
    // empty former name and is refused as well.
    return (name.starts_with('.') || name.ends_with('.')) && !equalsNoCase(former, name);
}
}  // namespace

// Looks for the name among the kinds other than its own. Clashes within a kind are left to the
// callers, those between aliases to aliases.canHave. The detail names the alias that was asked for
// or, when an alias is in the way, the account it leads to.
AccountChange Registry::canHaveName(RecordKind kind, std::string_view name, std::string_view domain) const {
    const bool isAlias = kind == RecordKind::aliases;
    const std::string detail = isAlias ? "Alias: " + joinAddress(name, domain) : "";
    if (kind != RecordKind::users && findUser(name, domain))
        return refuseRecord(isAlias ? MessageId::aliasExistsAsUser : MessageId::mailingListExistsAsUser, detail);
    if (kind != RecordKind::mailingLists && findMailingList(name, domain))
        return refuseRecord(isAlias ? MessageId::aliasExistsAsMailingList : MessageId::userExistsAsMailingList, detail);
    const Alias* alias = isAlias ? nullptr : aliases.lookup(name, domain);
    if (!alias) return {};
    return refuseRecord(kind == RecordKind::users ? MessageId::userExistsAsAlias : MessageId::mailingListExistsAsAlias,
                        "In account: " + joinAddress(alias->user, alias->userDomain));
}

AccountChange Registry::validateDomain(std::string_view oldName, const Domain& domain) {
    if (const Status valid = domain.validate(); !valid) return refuseRecord(valid.error(), {});
    const std::string& name = domain.name;
    const bool renamed = !oldName.empty() && !equalsNoCase(oldName, name);
    // Writing b.com as B.com is no renaming, so the domain does not collide with itself here.
    if ((oldName.empty() || renamed) && findDomain(name)) return refuseRecord(MessageId::domainAlreadyExists, {});
    // Their mail would be refused, or leave. One that is so in its file can be changed as any other.
    const RegistryDomain* former = oldName.empty() ? nullptr : findDomain(oldName);
    const bool hasAccounts = former && !(former->users.empty() && former->mailingLists.empty());
    if (hasAccounts && (*former)->isStandard() && !domain.isStandard())
        return refuseRecord(MessageId::domainModeAllowsNoUsers, {});
    // A copy, because names inside it may have to follow the renaming: rename reaches the records
    // in the registry, not the one passed in.
    Domain entered = domain;
    // If the old name is not there any more, nothing is renamed and the domain enters as a new
    // one. checkDomainRenaming has to come before rename, or a refusal would leave the change half
    // done.
    if (renamed && former) {
        const NameChange renaming{RecordKind::domains, {}, std::string(oldName), {}, name};
        if (AccountChange free = checkDomainRenaming(oldName, name); !free) return free;
        rename(renaming);
        followNames(entered, renaming);  // it may name itself
    }
    forgetKept(RecordKind::domains, name);
    // Replaces the settings; the users and lists of the domain stay.
    putDomain(entered);
    return {};
}

AccountChange Registry::validateGroup(std::string_view oldName, const Group& group) {
    if (const Status valid = group.validate(); !valid) return refuseRecord(valid.error(), {});
    const std::string& name = group.name;
    const bool renamed = !oldName.empty() && !equalsNoCase(oldName, name);
    if (renamed && equalsNoCase(oldName, defaultGroupName)) return refuseRecord(MessageId::defaultGroupNotRenamed, {});
    if ((oldName.empty() || renamed) && findGroup(name)) return refuseRecord(MessageId::groupAlreadyExists, {});
    forgetKept(RecordKind::groups, name);
    // Put alone would leave the old group beside the new one, so the old one takes the new name
    // first and is then overwritten.
    if (renamed && findGroup(oldName)) rename({RecordKind::groups, {}, std::string(oldName), {}, name});
    groups.put(group);
    return {};
}

AccountChange Registry::validateSharedAddressBook(std::string_view oldName, const SharedAddressBook& book) {
    if (const Status valid = book.validate(); !valid) return refuseRecord(valid.error(), {});
    const std::string& name = book.name;
    const bool renamed = !oldName.empty() && !equalsNoCase(oldName, name);
    // Asked for a renamed book too, or put would overwrite the book that already has the name.
    if ((oldName.empty() || renamed) && sharedAddressBooks.contains(name))
        return refuseRecord(MessageId::sharedAddressBookAlreadyExists, {});
    forgetKept(RecordKind::sharedAddressBooks, name);
    if (renamed && sharedAddressBooks.contains(oldName))
        rename({RecordKind::sharedAddressBooks, {}, std::string(oldName), {}, name});
    sharedAddressBooks.put(book);
    return {};
}

AccountChange Registry::validateMailingList(std::string_view oldName, std::string_view oldDomain,
                                            std::string_view domainName, const MailingListSettings& list) {
    if (const Status valid = list.validate(); !valid) return refuseRecord(valid.error(), {});
    const RegistryDomain* domain = findDomain(domainName);
    if (!domain) return refuseRecord(MessageId::domainDoesNotExist, {});
    const std::string& name = list.name;
    const bool isNew = oldName.empty() && oldDomain.empty();
    // A move counts as a renaming even if the name stays: news going from a.com to b.com is
    // checked against the lists there and carried over by rename.
    const bool moved = !isNew && !equalsNoCase(oldDomain, domainName);
    const bool renamed = moved || (!isNew && !equalsNoCase(oldName, name));

    if (isNewWithDotAtAnEnd(oldName, name)) return refuseRecord(MessageId::invalidMailingListUserName, {});
    if ((isNew || renamed) && domain->mailingLists.contains(name))
        return refuseRecord(MessageId::mailingListAlreadyExists, {});
    if (AccountChange free = canHaveName(RecordKind::mailingLists, name, domainName); !free) return free;
    // The limit matters only if the domain gets one more list. Renaming news to more within a.com
    // looks for news, finds it and adds none; moving news to b.com looks for it there, finds
    // nothing and has to ask canAddMailingList. So a list in a full domain can still be edited and
    // renamed.
    const bool addsOne = !domain->mailingLists.contains(renamed && !moved ? oldName : std::string_view(name));
    if (const Status can = addsOne ? canAddMailingList(domainName) : Status(); !can) return refuseRecord(can, {});

    MailingListSettings entered = list;
    if (renamed && findMailingList(oldName, oldDomain)) {
        const NameChange renaming{RecordKind::mailingLists, std::string(oldDomain), std::string(oldName),
                                  std::string(domainName), name};
        rename(renaming);
        followNames(entered, renaming);  // it may name itself
    }
    forgetKept(RecordKind::mailingLists, {domainName, name});
    putMailingList(domainName, entered);
    return {};
}

std::vector<std::string> Registry::takeAliasesFromOthers(std::string_view domain,
                                                         const std::vector<EmailAddress>& names) {
    std::vector<std::string> taken;
    for (const EmailAddress& name : names) {
        const Alias* alias = aliases.lookup(name.getLocalPart(), name.getDomain());
        if (!alias || equalsNoCase(alias->userDomain, domain)) continue;
        const std::string own = customerOf(domain);
        if (customerOf(alias->domain) != own || customerOf(alias->userDomain) == own) continue;
        // alias points to the entry that goes below, so its names have to be read before remove.
        taken.push_back(name.getAddress() + ", of " + joinAddress(alias->user, alias->userDomain));
        formerNames.note({{RecordKind::users, alias->domain, alias->localPart}});  // what waits there is no mail of his
        aliases.remove(name.getLocalPart(), name.getDomain());
    }
    return taken;
}

AccountChange Registry::checkUserAliases(std::string_view oldUser, std::string_view oldDomain,
                                         std::string_view domainName, const User& user,
                                         const std::vector<EmailAddress>& addresses) const {
    for (const EmailAddress& address : addresses) {
        const std::string_view local = address.getLocalPart(), domain = address.getDomain();
        if (user.hasName(local) && equalsNoCase(domain, domainName)) continue;
        if (equalsNoCase(local, oldUser) && equalsNoCase(domain, oldDomain)) continue;
        if (AccountChange free = canHaveName(RecordKind::aliases, local, domain); !free) return free;
    }
    return {};
}

AccountChange Registry::validateUser(std::string_view oldUser, std::string_view oldDomain, std::string_view domainName,
                                     const User& user, const std::vector<EmailAddress>& addresses) {
    // Null for a new user, and also if the old one is gone by now; then there is nothing to rename
    // and the group has to exist.
    const User* before = findUser(oldUser, oldDomain);
    if (const Status valid = user.validate(before); !valid) return refuseRecord(valid.error(), {});
    const RegistryDomain* domain = findDomain(domainName);
    if (!domain) return refuseRecord(MessageId::domainDoesNotExist, {});
    const std::string& name = user.name;
    const bool isNew = oldUser.empty() && oldDomain.empty();
    const bool moved = !isNew && !equalsNoCase(oldDomain, domainName);
    const bool renamed = moved || (!isNew && !equalsNoCase(oldUser, name));

    if (isNewWithDotAtAnEnd(oldUser, name)) return refuseRecord(MessageId::invalidUserName, {});
    if ((isNew || renamed) && domain->users.contains(name)) return refuseRecord(MessageId::userAlreadyExists, {});
    if (AccountChange free = canHaveName(RecordKind::users, name, domainName); !free) return free;
    if (AccountChange free = checkUserAliases(oldUser, oldDomain, domainName, user, addresses); !free) return free;
    // Whoever is in a group that no longer exists can still be changed as long as he stays in it.
    // Only another group has to be there.
    const bool keepsGroup = before && before->group == user.group;
    if (!keepsGroup && !findGroup(user.group.str())) return refuseRecord(MessageId::groupDoesNotExist, {});

    const Domain& limits = *domain->settings;
    // Whoever has more than the limit may keep as many, but not add to them: with a limit of 1 and
    // 3 aliases so far, 3 pass and 4 are refused.
    const std::size_t hadAliases = before ? aliases.getAliasesOf(oldUser, oldDomain).size() : 0;
    if (limits.useMaxAliasesPerUser && addresses.size() > std::max<std::size_t>(limits.maxAliasesPerUser, hadAliases))
        return refuseRecord(MessageId::maxAliasesReached, {});
    // As with lists, a renaming within the domain takes no new place, so canAddUser is not asked,
    // neither about the limit nor about the mode of the domain.
    const bool addsOne = !domain->users.contains(renamed && !moved ? oldUser : std::string_view(name));
    if (const Status can = addsOne ? canAddUser(domainName) : Status(); !can) return refuseRecord(can, {});

    // Asked under the old name, to which his aliases lead until rename. Under the new one they
    // would seem to be somebody else's.
    if (AccountChange free = aliases.canHave(isNew ? name : oldUser, isNew ? domainName : oldDomain, addresses); !free)
        return free;
    // From here on nothing is refused. The renaming has to precede setUserAliases, which works
    // under the new name and replaces the aliases that came along with those given.
    if (renamed && before)
        rename({RecordKind::users, std::string(oldDomain), std::string(oldUser), std::string(domainName), name});
    if (isNew) formerNames.noteNew(joinAddress(name, domainName));
    aliases.setUserAliases(name, domainName, addresses);
    forgetKept(RecordKind::users, {domainName, name});
    putUser(domainName, user);
    return {};
}

}  // namespace ovx
