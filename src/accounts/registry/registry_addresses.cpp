#include <set>

#include "accounts/registry/registry.h"

// Where an address leads: aliases first, then the domain's users, its lists, and whoever catches the rest.
namespace ovx {
namespace {
// Domains may convert into each other; no address is followed further than this.
constexpr int mostPasses = 200;
constexpr platform::FileTime renamingTime = 10'000'000'000;  // 10 seconds

void collect(const Registry& registry, std::string_view user, std::string_view domain, int depth,
             std::set<std::string, LessNoCase>& seen, std::vector<EmailAddress>& out) {
    if (++depth == mostPasses) return;
    std::vector<EmailAddress> found = registry.aliases.getAliasesOf(user, domain);
    for (const RegistryDomain& other : registry.domains)
        if (other->enabled && other->mode == DomainMode::alias && other->useConvertDomain &&
            equalsNoCase(other->convertDomain.str(), domain))
            found.emplace_back(joinAddress(user, other->name.str()));
    for (const EmailAddress& address : found) {
        if (!seen.insert(address.getAddress()).second) continue;
        out.push_back(address);
        collect(registry, address.getLocalPart(), address.getDomain(), depth, seen, out);
    }
}
}  // namespace

bool Registry::isUsable(const User& user, const RegistryDomain& domain) const {
    return user.enabled && domain->enabled && domain->isStandard() && groupOf(user).enableUsers;
}
bool Registry::isUsable(const MailingListSettings& list, const RegistryDomain& domain) {
    return list.enabled && domain->enabled && domain->isStandard();
}

bool Registry::followAlias(Destination& address) const {
    const Alias* alias = aliases.lookup(address.user, address.domainName);
    const RegistryDomain* domain = alias ? findDomain(alias->userDomain) : nullptr;
    const User* user = domain ? domain->users.find(alias->user) : nullptr;
    if (!user) return false;
    if (!isUsable(*user, *domain)) {
        address.isSwitchedOff = true;
        return false;
    }
    address.domain = domain;
    address.localUser = user;
    return true;
}

bool Registry::lookUpStandard(Destination& address) const {
    const RegistryDomain& domain = *findDomain(address.domainName);
    const auto lookUp = [&](std::string_view name) {
        const User* user = domain.users.find(name);
        const MailingListSettings* list = domain.mailingLists.find(name);
        if (user && isUsable(*user, domain)) {
            address.localUser = user;
        } else if (list && isUsable(*list, domain)) {
            address.mailingList = list;
        } else {
            address.isSwitchedOff = address.isSwitchedOff || user || list;
            return false;
        }
        address.domain = &domain;
        return true;
    };
    if (lookUp(address.user)) return true;
    // Whoever catches the rest reads nobody else's mail.
    address.isCaught = !address.isSwitchedOff && domain->useCatchAllUser && lookUp(domain->catchAllUser.str());
    address.isGathered = address.isGathered || address.isCaught;
    return address.isCaught;
}

Registry::Destination Registry::resolveAddress(std::string_view user, std::string_view domainName) const {
    Destination address{.user = std::string(user), .domainName = std::string(domainName)};
    if (followAlias(address)) return address;
    for (int pass = 0; pass < mostPasses; ++pass) {
        const RegistryDomain* domain = findDomain(address.domainName);
        if (!domain) return address;
        const Domain& settings = *domain->settings;
        if (!settings.enabled) {
            address.isSwitchedOff = address.isSwitchedOff || settings.mode != DomainMode::backup;
            return address;
        }
        switch (settings.mode) {
            case DomainMode::standard: lookUpStandard(address); return address;
            case DomainMode::backup:
                if (!settings.useBackupAllowUsers ||
                    (domain->allowedUsers && domain->allowedUsers->contains(address.user)))
                    address.domain = domain;
                return address;
            case DomainMode::alias:
                if (!settings.namesRecipients()) return address;
                if (settings.useConvertDomain) {
                    address.domainName = settings.convertDomain;
                } else {
                    if (!address.isGathered) address.gatheredFor = joinAddress(address.user, address.domainName);
                    address.user = settings.convertAddress.getLocalPart();
                    address.domainName = settings.convertAddress.getDomain();
                    address.isGathered = true;
                }
                address.converted = true;
                if (followAlias(address)) return address;
        }
    }
    return address;
}

Registry::Destination Registry::resolveRecipient(std::string_view user, std::string_view domain) const {
    Destination address = resolveAddress(user, domain);
    if (address.localUser && !groupOf(*address.localUser).allowMailRecv) {
        address.domain = nullptr;
        address.localUser = nullptr;
        address.isSwitchedOff = true;
    }
    address.reach = reachOf(address);
    return address;
}
Registry::Destination Registry::resolveWritten(EmailAddress& address, platform::FileTime writtenAt) const {
    const Destination today = resolveRecipient(address.getLocalPart(), address.getDomain());
    // Mail that was accepted in the middle of a renaming may be a moment younger, and is for nobody now.
    const EmailAddress renamed(formerNames.follow(address.getAddress(), writtenAt - (today ? 0 : renamingTime)));
    const std::string inItsDomain = joinAddress(today.user, today.domainName);  // as domains convert it
    if (renamed.empty() || formerNames.follow(inItsDomain, writtenAt).empty())
        return resolveRecipient({}, today.domainName);  // as a name that nobody has
    if (renamed.isSameAddress(address)) return today;
    const Destination next = resolveRecipient(renamed.getLocalPart(), renamed.getDomain());
    if (!next && next.reach != Reach::switchedOff) return today;
    address = renamed;
    return next;
}
Reach Registry::reachOf(const Destination& address) const {
    if (address.localUser) return Reach::mailbox;
    if (address.mailingList) return Reach::mailingList;
    if (address) return Reach::firstServer;
    const RegistryDomain* domain = findDomain(address.domainName);
    if (!isWhollyKnown() || (domain && domain->hasUnknownRecipients())) return Reach::notKnown;
    if (address.isSwitchedOff) return Reach::switchedOff;
    const bool isOurs = domain && (*domain)->enabled && (*domain)->isStandard() && !(*domain)->relayMails;
    return isOurs ? Reach::nobody : Reach::elsewhere;
}

bool Registry::isStandardLocalDomain(std::string_view name) const {
    std::string current(name);
    for (int pass = 0; pass < mostPasses; ++pass) {
        const RegistryDomain* domain = findDomain(current);
        if (!domain || !(*domain)->enabled) return false;
        const Domain& settings = *domain->settings;
        if (settings.mode != DomainMode::alias) return settings.isStandard();
        current =
            settings.useConvertDomain ? settings.convertDomain.str() : std::string(settings.convertAddress.getDomain());
    }
    return false;
}

std::vector<EmailAddress> Registry::collectAddressesOf(std::string_view user, std::string_view domain) const {
    std::vector<EmailAddress> found;
    std::set<std::string, LessNoCase> seen;
    collect(*this, user, domain, 0, seen, found);
    return found;
}

// Whoever has a domain has those below it, too.
bool Registry::speaksFor(const EmailAddress& account, const EmailAddress& address) const {
    std::string_view name = address.getDomain();
    while (!findDomain(name)) {
        const auto dot = name.find('.');
        if (dot == name.npos) return true;
        name.remove_prefix(dot + 1);
    }
    const Destination to = resolveAddress(address.getLocalPart(), name);
    const RegistryDomain* own = findDomain(account.getDomain());
    const User* user = own ? own->users.find(account.getLocalPart()) : nullptr;
    if (!user) return false;
    if (to.localUser == user || equalsNoCase(to.domainName, account.getDomain())) return true;
    const Domain& settings = *own->settings;
    return settings.useDomainAdmins && settings.useMultiDomainAdmin &&
           settings.domainAdmins.contains(user->name.str()) && settings.multiDomainAdmin.contains(to.domainName);
}

bool Registry::isAdministrator(const EmailAddress& name) const {
    const RegistryDomain* domain = findDomain(name.getDomain());
    return domain && (*domain)->domainAdmins.contains(name.getLocalPart());
}

std::string Registry::customerOf(std::string_view domain) const {
    using DomainNames = std::set<std::string, LessNoCase>;
    const auto hasOthers = [&](const DomainNames& his) {
        return std::ranges::any_of(domains, [&](const RegistryDomain& one) {
            return one->enabled && one->isStandard() && !one.users.empty() && !his.contains(one->name.str());
        });
    };
    std::vector<DomainNames> customers;
    DomainNames ofCustomers, ofProvider;
    bool hasProvider = false;
    for (const RegistryDomain& one : domains) {
        if (!one->useDomainAdmins) continue;
        const std::vector<std::string>& linked = one->multiDomainAdmin.items();
        DomainNames his{one->name.str()};
        if (one->useMultiDomainAdmin) his.insert(linked.begin(), linked.end());
        const bool isCustomer = hasOthers(his);
        hasProvider |= !isCustomer;
        if (!isCustomer) continue;
        ofCustomers.insert(his.begin(), his.end());
        customers.push_back(std::move(his));
    }
    for (const RegistryDomain& one : domains)
        if (hasProvider && !ofCustomers.contains(one->name.str())) ofProvider.insert(one->name.str());
    customers.push_back(std::move(ofProvider));
    DomainNames own{std::string(domain)};
    for (std::size_t before = 0; before != own.size();) {
        before = own.size();
        for (const DomainNames& his : customers)
            if (std::ranges::any_of(his, [&](const std::string& name) { return own.contains(name); }))
                own.insert(his.begin(), his.end());
    }
    return hasOthers(own) ? toLowerCase(*own.begin()) : std::string();
}

}  // namespace ovx
