#include "accounts/whole_edit.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/domain_admin_scope.h"
namespace ovx {
namespace {

constexpr std::string_view action = "Delete User";

// The key that says why the user must stay; nothing when he may go.
std::optional<std::string_view> checkDeletion(const WebMailApi& api, const DomainAdminScope& scope,
                                              const EmailAddress& user) {
    const auto refuse = [&](std::string_view reason, std::string_view error) {
        api.log().logResult(action, user.getAddress() + ": " + std::string(reason), false);
        return error;
    };
    if (!scope.hasUser(user)) return "";
    if (scope.isSelf(user)) return refuse("You cannot delete the account you are in.", "errorDeleteUser");
    if (scope.isAdmin(user)) return refuse("You cannot delete an admin account.", "errorDeleteAdmin");
    return {};
}

// In one edit, and a domain at a time, since each deletion writes the registry. It ends at the first domain that fails;
// the users before it stay deleted.
Status deleteUsers(const WebMailApi& api, const DomainAdminScope& scope, const std::vector<EmailAddress>& users) {
    WholeEdit edit(api.accounts(), EditSession::Editor::domainAdministrator);
    Status outcome = edit.begin();
    if (!outcome) {
        api.log().logError(action, users.front().getAddress(), outcome);
        return outcome;
    }
    (void)std::ranges::all_of(scope.domains, [&](const std::string& domain) {
        EditSession::Names names;
        for (const EmailAddress& user : users)
            if (equalsNoCase(user.getDomain(), domain)) names.emplace_back(user.getLocalPart());
        if (names.empty()) return true;
        const AccountChange deleted = edit.session().deleteUsers(names, domain, true);
        for (const std::string& name : names) api.logOutcome(action, joinAddress(name, domain), deleted.status);
        outcome = deleted.status;
        return bool(deleted);
    });
    const Status ended = edit.end();
    if (!ended) api.log().logError(action, {}, ended);
    return outcome ? ended : outcome;
}

}  // namespace

BaseVM getDomainAdmin(WebMailApiSession& api) {
    const DomainAdminScope scope(api);
    const Domain own = api.account().getDomain();
    const bool canEdit = api.account().isDomainAdmin();
    const bool isFull = scope.domains.size() == 1 && own.useMaxUsers &&
                        api.accounts().getDomainUserCount(scope.domains.front()) >= own.maxUsers;
    BaseVM page = dataResponse({{"canEditUsers", canEdit}, {"canAddUser", canEdit && !isFull}});
    JsonValue& users = page.data["users"];
    for (const std::string& domain : scope.domains) {
        for (const UserListEntry& user : api.accounts().listUsers(domain)) {
            const EmailAddress address(joinAddress(user.name, domain));
            if (!scope.hasUser(address)) continue;
            users.append(JsonValue::Object{{"enabled", user.enabled},
                                           {"username", user.name},
                                           {"domain", domain},
                                           {"emailAddress", address.getAddress()},
                                           {"isAdmin", scope.isAdmin(address)},
                                           {"isSelf", scope.isSelf(address)}});
        }
    }
    return page;
}

BaseVM getDomainAdminPeople(WebMailApiSession& api) {
    const std::string domain = api.query("domain");
    const DomainAdminScope scope(api);
    Accounts::People people;
    if (scope.hasDomain(domain)) people = api.accounts().findPeople(domain, api.query("after"));
    BaseVM reply = dataResponse({{"last", people.last}});
    for (const auto& [user, called] : people.names)
        if (scope.hasUser(EmailAddress(joinAddress(user, domain)))) reply.data["people"][user] = called;
    return reply;
}

BaseVM postDomainAdminDelete(WebMailApiSession& api) {
    if (!api.account().isDomainAdmin()) return {};
    const DomainAdminScope scope(api);
    std::vector<EmailAddress> users;
    std::optional<std::string_view> refusal;
    for (const std::string& piece : splitString(api.field("emailAddresses"), ',')) {
        if ((refusal = checkDeletion(api, scope, EmailAddress(piece)))) break;
        users.emplace_back(piece);
    }
    if (const Status deleted = users.empty() ? Status() : deleteUsers(api, scope, users); !deleted)
        return errorResponse(deleted.error() == MessageId::recordInUse ? "errorDeleteUserInUse" : "errorDelete");
    return refusal ? errorResponse(*refusal) : BaseVM();
}

}  // namespace ovx
