// What there is of each kind: with its state for the pages' lists, and by name alone to choose from.
#include "accounts/edit_session.h"
#include "accounts/registry/registry.h"
#include "remoteadmin/accounts/accounts_api.h"
#include "remoteadmin/fields.h"
namespace ovx {
namespace {

template <class Entry>
BaseVM makeListResponse(std::string_view key, const std::vector<Entry>& entries) {
    JsonValue::List rows(entries.size());
    for (std::size_t i = 0; i < entries.size(); ++i) {
        rows[i]["name"] = entries[i].name;
        rows[i]["enabled"] = entries[i].enabled;
        if constexpr (requires { entries[i].group; }) rows[i]["group"] = entries[i].group;
    }
    return makeResponseOf(key, std::move(rows));
}

}  // namespace

BaseVM getDomains(RAApi& api) { return makeListResponse("domains", api.accounts().listDomains()); }
BaseVM getGroups(RAApi& api) { return makeListResponse("groups", api.accounts().listGroups()); }
BaseVM getSharedAddressBooks(RAApi& api) {
    return makeListResponse("sharedAddressBooks", api.accounts().listSharedAddressBooks());
}

BaseVM getUsers(RAApi& api) {
    const Accounts& accounts = api.accounts();
    const std::string domain = api.query("domain"), group = api.query("group");
    BaseVM reply =
        makeListResponse("users", group.empty() ? accounts.listUsers(domain) : accounts.listGroupUsers(domain, group));
    reply.data["canAddUser"] = bool(canAddUser(accounts, domain));
    return reply;
}
BaseVM getUsersPeople(RAApi& api) {
    const Accounts::People people = api.accounts().findPeople(api.query("domain"), api.query("after"));
    BaseVM reply = makeResponseOf("last", people.last);
    for (const auto& [user, called] : people.names) reply.data["people"][user] = called;
    return reply;
}
BaseVM getMailingLists(RAApi& api) {
    const std::string domain = api.query("domain");
    BaseVM reply = makeListResponse("mailingLists", api.accounts().listMailingLists(domain));
    reply.data["canAddMailingList"] = bool(canAddMailingList(api.accounts(), domain));
    return reply;
}

BaseVM getUserNames(RAApi& api) {
    return makeResponseOf("users", jsonArray(api.accounts().getUserNames(api.query("domain"))));
}
// With "forAccounts" only those that take new users and lists.
BaseVM getDomainNames(RAApi& api) {
    std::vector<std::string> names = api.accounts().getDomainNames();
    const auto registry = api.accounts().getRegistry();
    if (!api.query("forAccounts").empty())
        std::erase_if(names, [&](const std::string& name) { return !registry->mayTakeAccounts(name); });
    return makeResponseOf("domains", jsonArray(names));
}
BaseVM getGroupNames(RAApi& api) { return makeResponseOf("groups", jsonArray(api.accounts().getGroupNames())); }
BaseVM getSharedAddressBookNames(RAApi& api) {
    return makeResponseOf("sharedAddressBooks", jsonArray(api.accounts().getSharedAddressBookNames()));
}

}  // namespace ovx
