#include "accounts/registry/aliases.h"

namespace ovx {

std::vector<EmailAddress> Aliases::getAliasesOf(std::string_view user, std::string_view domain) const {
    std::vector<EmailAddress> found;
    if (const Owner* owner = byAccount_.find({domain, user}))
        for (const Alias& alias : owner->aliases) found.emplace_back(joinAddress(alias.localPart, alias.domain));
    return found;
}

bool Aliases::add(Alias alias) {
    if (alias.leadsTo(alias.localPart, alias.domain)) return false;
    if (const auto former = byAddress_.get(alias.key())) {
        alias.localPart = former->localPart;  // the spelling stays
        alias.domain = former->domain;
        remove(former);
    }
    enter(std::make_shared<const Alias>(std::move(alias)));
    return true;
}

void Aliases::enter(std::shared_ptr<const Alias> alias) {
    Owner owner{alias->user, alias->userDomain, {}};
    if (const Owner* former = byAccount_.find(owner.key())) owner.aliases = former->aliases;
    owner.aliases.put(alias);
    byAccount_.put(std::move(owner));
    byAddress_.put(std::move(alias));
}

void Aliases::remove(const std::shared_ptr<const Alias>& alias) {
    byAddress_.remove(alias->key());
    Owner owner = *byAccount_.find({alias->userDomain, alias->user});
    owner.aliases.remove(alias->key());
    if (owner.aliases.empty())
        byAccount_.remove(owner.key());
    else
        byAccount_.put(std::move(owner));
}

void Aliases::remove(std::string_view localPart, std::string_view domain) {
    if (const auto alias = byAddress_.get({domain, localPart})) remove(alias);
}

std::vector<std::shared_ptr<const Alias>> Aliases::concernedBy(const NameChange& change) const {
    std::vector<std::shared_ptr<const Alias>> found;
    const auto note = [&](const NamedList<Alias>& aliases, auto&& concerns) {
        for (auto alias = aliases.begin(); alias != aliases.end(); ++alias)
            if (concerns(*alias)) found.push_back(alias.shared());
    };
    if (change.kind == RecordKind::users) {
        if (const Owner* owner = byAccount_.find({change.oldDomain, change.oldName}))
            note(owner->aliases, [](const Alias&) { return true; });
    } else if (change.kind == RecordKind::domains) {
        note(byAddress_, [&](const Alias& alias) {
            return equalsNoCase(alias.userDomain, change.oldName) || equalsNoCase(alias.domain, change.oldName);
        });
    }
    return found;
}

std::vector<EmailAddress> Aliases::follow(const NameChange& change) {
    const auto concerned = concernedBy(change);
    std::vector<EmailAddress> gone;
    for (const auto& alias : concerned) {
        remove(alias);
        if (change.isRemoval()) gone.emplace_back(joinAddress(alias->localPart, alias->domain));
    }
    if (change.isRemoval()) return gone;
    for (const auto& alias : concerned) {
        Alias moved = *alias;
        if (change.kind == RecordKind::users) {
            moved.user = change.newName;
            moved.userDomain = change.newDomain;
        } else {
            for (std::string* domain : {&moved.domain, &moved.userDomain})
                if (equalsNoCase(*domain, change.oldName)) *domain = change.newName;
        }
        add(std::move(moved));
    }
    return gone;
}

AccountChange Aliases::canHave(std::string_view user, std::string_view domain,
                               const std::vector<EmailAddress>& aliases) const {
    for (const EmailAddress& address : aliases) {
        const Alias* taken = lookup(address.getLocalPart(), address.getDomain());
        if (taken && !taken->leadsTo(user, domain))
            return AccountChange::refuse(MessageId::aliasExistsForAnotherUser, "Alias: " + address.getAddress());
    }
    return {};
}
void Aliases::setUserAliases(std::string_view user, std::string_view domain, const std::vector<EmailAddress>& aliases) {
    follow({RecordKind::users, std::string(domain), std::string(user)});
    for (const EmailAddress& address : aliases)
        add({std::string(address.getLocalPart()), std::string(address.getDomain()), std::string(user),
             std::string(domain)});
}

}  // namespace ovx
