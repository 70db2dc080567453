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
void Aliases::removeForUser(std::string_view user, std::string_view domain) {
    const auto owner = byAccount_.remove({domain, user});
    if (!owner) return;
    for (const Alias& alias : owner->aliases) byAddress_.remove(alias.key());
}

std::vector<std::shared_ptr<const Alias>> Aliases::leadingInto(std::string_view domain) const {
    std::vector<std::shared_ptr<const Alias>> found;
    for (auto alias = byAddress_.begin(); alias != byAddress_.end(); ++alias)
        if (equalsNoCase(alias->userDomain, domain)) found.push_back(alias.shared());
    return found;
}
void Aliases::removeForDomain(std::string_view domain) {
    for (const auto& alias : leadingInto(domain)) remove(alias);
}
void Aliases::retargetDomain(std::string_view oldDomain, std::string_view newDomain) {
    for (const auto& alias : leadingInto(oldDomain)) {
        remove(alias);
        Alias moved = *alias;
        moved.userDomain = newDomain;
        add(std::move(moved));
    }
}

AccountChange Aliases::moveUserAliases(std::string_view oldUser, std::string_view oldDomain, std::string_view user,
                                       std::string_view domain, const std::vector<EmailAddress>& aliases) {
    for (const EmailAddress& address : aliases) {
        const Alias* taken = lookup(address.getLocalPart(), address.getDomain());
        if (taken && !taken->leadsTo(user, domain) && !taken->leadsTo(oldUser, oldDomain))
            return AccountChange::refuse(MessageId::aliasExistsForAnotherUser, "Alias: " + address.getAddress());
    }
    removeForUser(user, domain);
    for (const EmailAddress& address : aliases)
        add({std::string(address.getLocalPart()), std::string(address.getDomain()), std::string(user),
             std::string(domain)});
    return {};
}

}  // namespace ovx
