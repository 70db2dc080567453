#include "accounts/name_changes.h"

#include <algorithm>

#include "address/email_address.h"
namespace ovx {

void NameChanges::add(const NameChange& change) {
    const auto& [kind, oldDomain, oldName, newDomain, newName] = change;
    switch (kind) {
        case RecordKind::domains: return put(Names::domain, oldName, newName);
        case RecordKind::groups: return put(Names::group, oldName, newName);
        case RecordKind::sharedAddressBooks: return put(Names::sharedAddressBook, oldName, newName);
        case RecordKind::users:
        case RecordKind::mailingLists:
            return put(Names::address, joinAddress(oldName, oldDomain),
                       newName.empty() ? std::string() : joinAddress(newName, newDomain));
        case RecordKind::aliases: break;  // an alias is named as the account that it leads to
    }
}
void NameChanges::add(const NameChanges& others) {
    for (std::size_t what = 0; what < changes_.size(); ++what)
        for (const auto& [oldName, newName] : others.changes_[what]) put(Names(what), oldName, newName);
}
bool NameChanges::empty() const {
    return std::ranges::all_of(changes_, [](const auto& changes) { return changes.empty(); });
}
NameChanges NameChanges::reversed() const {
    NameChanges back;
    for (std::size_t what = 0; what < changes_.size(); ++what)
        for (const auto& [oldName, newName] : changes_[what])
            if (!newName.empty()) back.put(Names(what), newName, oldName);
    return back;
}
void NameChanges::put(Names what, std::string_view oldName, std::string newName) {
    changes_[std::size_t(what)].insert_or_assign(std::string(oldName), std::move(newName));
}
const std::string* NameChanges::find(Names what, std::string_view name) const {
    const auto& changes = changes_[std::size_t(what)];
    const auto found = changes.find(name);
    return found == changes.end() ? nullptr : &found->second;
}

bool NameChanges::isAbout(Names what) const {
    const auto has = [&](Names kind) { return !changes_[std::size_t(kind)].empty(); };
    if (what == Names::member) return has(Names::address);
    const bool isAddress = what == Names::address || what == Names::account;
    return has(what) || (isAddress && (has(Names::address) || has(Names::domain)));
}

std::optional<std::string> NameChanges::follow(Names what, std::string_view name, std::string_view ofDomain) const {
    if (what == Names::member) {
        const std::string* account = find(Names::address, joinAddress(name, ofDomain));
        if (!account) return {};
        const EmailAddress next(*account);
        return next.hasDomain(ofDomain) ? std::string(next.getLocalPart()) : std::string();
    }
    if (what == Names::address || what == Names::account) {
        const EmailAddress address(name);
        const std::string_view local = address.getLocalPart(), domain = address.getDomain();
        if (const std::string* account = find(Names::address, joinAddress(local, domain))) return *account;
        const std::string* next = find(Names::domain, domain);
        if (!next || (next->empty() && what == Names::address)) return {};
        return next->empty() ? std::string() : joinAddress(local, *next);
    }
    const std::string* next = find(what, name);
    return next ? std::optional(*next) : std::nullopt;
}

}  // namespace ovx
