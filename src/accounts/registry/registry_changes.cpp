/*
 * Undoes one change and leaves standing what has been done since. Three states are compared:
 * before and after show the registry around the change, and the object itself is the present one.
 * A renaming is reversed first, so that the names in all three match. Then come groups, address
 * books, domains with their users and lists, aliases, and last the kept sections. The order
 * matters, since an alias returns only to an account that exists and a kept section only beside a
 * record that is as it was.
 */
#include "accounts/registry/registry.h"
#include "accounts/registry/without_change.h"

// Changes that are taken back.
namespace ovx {
namespace {
// A record that was changed, created or deleted, and what became of it since. `mayReturn` says whether a deleted one
// still has a place.
template <class Record, class Put, class Remove, class MayReturn>
void takeBackRecord(const Record* before, const Record* after, const Record* now, Put&& put, Remove&& remove,
                    MayReturn&& mayReturn) {
    if (before && after) {
        // Changed: withoutChange gets all three states, because putting back the old record would
        // also drop what was edited later. If it has been deleted since, it stays deleted.
        if (now) put(withoutChange(*before, *after, *now));
    } else if (before) {
        if (!now && mayReturn()) put(*before);
    } else if (now && *now == *after) {
        // Created: it goes only if it is still as it was made, or somebody's later edits would go
        // with it.
        remove();
    }
}

template <class Record>
void takeBackList(NamedList<Record>& list, const NamedList<Record>& before, const NamedList<Record>& after) {
    NamedList<Record>::eachDifference(before, after, [&](const Record* b, const Record* a) {
        // A copy, since put and remove alter the live list. The walk goes over the two older
        // states and is not disturbed by that.
        const std::string name = (b ? b : a)->name;
        takeBackRecord(
            b, a, list.find(name), [&](Record record) { list.put(std::move(record)); }, [&] { list.remove(name); },
            [] { return true; });
    });
}

template <class Record>
bool areEqual(const Record* a, const Record* b) {
    // Two missing records are equal; a missing one and a present one are not.
    return a && b ? *a == *b : a == b;
}
}  // namespace

// True only if a renaming was taken back. Without one the answer is false although the rest has
// been done, so false does not mean that nothing happened.
bool Registry::takeBack(const Registry& before, Registry after, const std::optional<NameChange>& renaming) {
    if (renaming) {
        // Under its old name the rest compares. Somebody else may have deleted the record, or taken the name.
        const NameChange back = renaming->reversed();
        // Both are asked before either is renamed, so a refusal leaves this registry unchanged.
        if (!canRename(back) || !after.canRename(back)) return false;
        rename(back);
        after.rename(back);
    }
    FormerNames names = formerNames;  // nobody is deleted here who has had mail
    names.takeBackDeletions(before.formerNames, after.formerNames);
    takeBackList(groups, before.groups, after.groups);
    takeBackList(sharedAddressBooks, before.sharedAddressBooks, after.sharedAddressBooks);
    NamedList<RegistryDomain>::eachDifference(
        before.domains, after.domains, [&](const RegistryDomain* b, const RegistryDomain* a) { takeBackDomain(b, a); });
    takeBackAliases(before.aliases, after.aliases);
    for (std::size_t kind = 0; kind < recordKinds; ++kind) takeBackKept(RecordKind(kind), before, after);
    // Replaces whatever the steps above have noted in formerNames in the meantime.
    formerNames = std::move(names);
    return renaming.has_value();
}

void Registry::takeBackDomain(const RegistryDomain* before, const RegistryDomain* after) {
    // Stands in for the missing side, so that the accounts of a created or deleted domain show up
    // as differences.
    static const RegistryDomain none;
    const std::string name = (before ? before : after)->settings->name;
    const RegistryDomain* now = findDomain(name);
    if (!after) {
        if (now) return;  // somebody else made a new one
        // The domain returns empty. Its users and lists follow below one by one, if their names
        // are still free.
        domains.put(
            {.settings = before->settings, .users = {}, .mailingLists = {}, .allowedUsers = before->allowedUsers});
    } else if (!now) {
        return;
    } else if (before && before->settings != after->settings) {
        putDomain(withoutChange(*before->settings, *after->settings, *now->settings));
    }
    NamedList<User>::eachDifference(
        (before ? before : &none)->users, (after ? after : &none)->users, [&](const User* b, const User* a) {
            const std::string user = (b ? b : a)->name;
            takeBackRecord(
                b, a, findUser(user, name), [&](const User& u) { putUser(name, u); },
                [&] { remove(RecordKind::users, {user}, name); }, [&] { return isNameFree(user, name); });
        });
    NamedList<MailingListSettings>::eachDifference(
        (before ? before : &none)->mailingLists, (after ? after : &none)->mailingLists,
        [&](const MailingListSettings* b, const MailingListSettings* a) {
            const std::string list = (b ? b : a)->name;
            takeBackRecord(
                b, a, findMailingList(list, name), [&](const MailingListSettings& l) { putMailingList(name, l); },
                [&] { remove(RecordKind::mailingLists, {list}, name); }, [&] { return isNameFree(list, name); });
        });
    // Looked up again, since the steps above may have replaced it. A created domain goes only if
    // it is empty and its settings are untouched: if it came with ann and sam was added later, ann
    // goes but the domain stays for sam.
    now = findDomain(name);
    if (!before && now->users.empty() && now->mailingLists.empty() && *now->settings == *after->settings) {
        // Nobody has lost a domain: aliases may have been in it before it was one here.
        const Aliases allAliases = aliases;
        const auto keptAliases = kept_[std::size_t(RecordKind::aliases)];
        remove(RecordKind::domains, {name});
        aliases = allAliases;
        kept_[std::size_t(RecordKind::aliases)] = keptAliases;
    }
}

void Registry::takeBackAliases(const Aliases& before, const Aliases& after) {
    NamedList<Alias>::eachDifference(before.all(), after.all(), [&](const Alias* b, const Alias* a) {
        const std::string local = (b ? b : a)->localPart, domain = (b ? b : a)->domain;
        const Alias* now = aliases.lookup(local, domain);
        if (a && now && now->leadsTo(a->user, a->userDomain)) {
            aliases.remove(local, domain);
            now = nullptr;
        }
        if (b && !now && isNameFree(local, domain) && findUser(b->user, b->userDomain)) aliases.add(*b);
    });
}

// Whether a section may stand in the file for a record again: nobody changed that meanwhile.
bool Registry::hasSameRecord(RecordKind kind, const RecordKey& key, const Registry& other) const {
    switch (kind) {
        case RecordKind::domains: {
            const RegistryDomain *a = findDomain(key.name), *b = other.findDomain(key.name);
            // Compares the settings alone; a user added to the domain since makes no difference.
            return areEqual(a ? a->settings.get() : nullptr, b ? b->settings.get() : nullptr);
        }
        case RecordKind::groups: return areEqual(findGroup(key.name), other.findGroup(key.name));
        case RecordKind::users: return areEqual(findUser(key.name, key.domain), other.findUser(key.name, key.domain));
        case RecordKind::mailingLists:
            return areEqual(findMailingList(key.name, key.domain), other.findMailingList(key.name, key.domain));
        // Here, as for aliases, the section may return only while no record has the name; the
        // other registry is not looked at.
        case RecordKind::sharedAddressBooks: return !sharedAddressBooks.contains(key.name);
        case RecordKind::aliases: return !aliases.lookup(key.name, key.domain);
    }
    return false;
}
void Registry::takeBackKept(RecordKind kind, const Registry& before, const Registry& after) {
    auto& kept = kept_[std::size_t(kind)];
    NamedList<KeptSections>::eachDifference(
        before.keptOf(kind), after.keptOf(kind), [&](const KeptSections* b, const KeptSections*) {
            // What is kept now is not overwritten, and sections that the change itself added are
            // left alone.
            if (b && !kept.contains(b->key()) && hasSameRecord(kind, b->key(), before)) kept.put(*b);
        });
}

}  // namespace ovx
