#include "accounts/user_edit.h"
#include "accounts/whole_edit.h"
#include "core/settings/password_mask.h"
#include "http/error_keys.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/domain_admin_scope.h"
#include "webmail/account/form_fields.h"
#include "webmail/session/contact_form.h"
namespace ovx {
namespace {

// clang-format off
constexpr auto userKeys = [](auto& r, auto&& key) {
    key("enabled",  r.user.enabled);
    key("domain",   r.domain);
    key("username", r.user.name);
};
constexpr auto userRedirectionKeys = [](auto& r, auto&& key) {
    key("useRedirection",  r.enabled);
    key("useStillDeliver", r.stillDeliver);
    key("cycleAddresses",  r.cycleMode);
};
constexpr ErrorKey formErrors[] = {
    {MessageId::invalidEmailAddressFormat, "errorEmailAddress"},
    {MessageId::maxRedirectionsReached,    "errorRedirectionMaxReached"},
    {MessageId::invalidPassword,           "errorPassword"},
};
constexpr ErrorKey userErrors[] = {
    {MessageId::maxUsersReached,                "errorMaxReached"},
    {MessageId::maxAliasesReached,              "errorAliasesMaxReached"},
    {MessageId::userAlreadyExists,              "errorAlreadyExists"},
    {MessageId::userExistsAsMailingList,        "errorExistsAsMailingList"},
    {MessageId::userExistsAsAlias,              "errorExistsAsAlias"},
    {MessageId::aliasExistsAsUser,              "errorAliasIsUser"},
    {MessageId::aliasExistsAsMailingList,       "errorAliasIsMailingList"},
    {MessageId::aliasExistsForAnotherUser,      "errorAliasOfAnother"},
    {MessageId::domainDoesNotExist,             "errorDomain"},
    {MessageId::domainModeAllowsNoUsers,        "errorDomain"},
    {MessageId::invalidDomainAdminUser,         "errorAdminName"},
    {MessageId::invalidUserName,                "errorUser"},
    {MessageId::invalidPassword,                "errorPassword"},
    {MessageId::accountsDirectoryLocked,        "errorUsersLocked"},
    {MessageId::odbcConnectFailed,              "errorDatabaseSilent"},
};
// clang-format on

// What the page may ask about before it saves: a list of aliases, as it has them by now.
struct AliasList {
    std::string domain;
    AddressesInOrder aliases;

    static AliasList& of(WebMailApiSession& api) { return api.session().workingCopy<AliasList>(); }

    // A name alone is one of the domain. Answers the key of a refusal; `stored` ones stay, wherever they are.
    std::optional<std::string_view> add(const std::string& text, const DomainAdminScope& scope,
                                        const AddressesInOrder& stored = {}) {
        const EmailAddress alias(containsText(text, "@") ? text : joinAddress(text, domain));
        if (!alias.isValid()) return "errorAlias";
        if (!scope.hasDomain(alias.getDomain()) && !stored.contains(alias.getAddress())) return "errorAliasDomain";
        aliases.put(alias);
        return {};
    }
};

std::optional<std::string> findDomainWithRoom(const WebMailApi& api, const DomainAdminScope& scope) {
    for (const std::string& domain : scope.domains)
        if (canAddUser(api.accounts(), domain)) return domain;
    return {};
}

JsonValue::Object formOf(const UserEdit& user) {
    const Redirection& redirection = user.settings.redirection;
    JsonValue::Object form = toJson(userRedirectionKeys, redirection, contactToJson(user.settings.personalData.card));
    userKeys(user, ShowField{form});
    form["emailAddress"] = "";
    form["password"] = form["confirmPassword"] = maskPassword(user.user.password.str());
    form["aliasAddresses"] = joinAddresses(user.aliases, ',');
    form["redirectionAddresses"] = joinAddresses(redirection.addresses, ',');
    form["domains"] = JsonValue();
    for (const char* flag : {"canEditUsers", "canEditRedirections", "canEditUser", "canAddUser", "isAdmin"})
        form[flag] = false;
    return form;
}
JsonValue::Object blankForm() {
    JsonValue::Object form = formOf(UserEdit());
    form["country"] = "";
    return form;
}

BaseVM showAliases(WebMailApiSession& api, const DomainAdminScope& scope) {
    JsonValue::Object form = blankForm();
    form["canEditUsers"] = true;
    form["canAddUser"] = findDomainWithRoom(api, scope).has_value();
    form["aliasAddresses"] = joinAddresses(AliasList::of(api).aliases, ',');
    return dataResponse(std::move(form));
}

// The stored user of that address, or a new one without an address. Nothing when the administrator cannot have him.
std::optional<UserEdit> openUser(WebMailApiSession& api, const DomainAdminScope& scope, const EmailAddress& address) {
    if (address.empty()) {
        const auto domain = findDomainWithRoom(api, scope);
        if (!domain) return {};
        UserEdit user;
        user.user.enabled = true;
        user.domain = *domain;
        return user;
    }
    if (!scope.hasUser(address)) return {};
    auto user = api.accounts().getUser(address.getLocalPart(), address.getDomain());
    if (user) return std::move(*user);
    api.log().logError("Edit User", {}, user.status());
    return {};
}

// What the form shows of him: the rest of an account may be large.
UserEdit shownPartOf(const UserEdit& user) {
    UserEdit part;
    part.user = user.user;
    part.domain = user.domain;
    part.aliases = user.aliases;
    part.settings.personalData = user.settings.personalData;
    part.settings.redirection = user.settings.redirection;
    return part;
}

// The posted form on its way into the registry.
class UserSave {
public:
    UserSave(WebMailApiSession& api, const DomainAdminScope& scope) : api_(api), scope_(scope) {
        // Of a user whose token the session does not know any more the address tells, as in a GET.
        const std::string token = tokenOf<UserEdit>(api);
        if (const auto shown = api.shown().find<UserEdit>(token))
            old_ = shown->getAddress();
        else if (token != ShownForms::ofNew)
            old_ = EmailAddress(api.query("user"));
    }

    BaseVM run() {
        if (!isNew() && !scope_.hasUser(old_)) return errorResponse("errorDomain");
        auto user = isNew() ? Result(makeUser()) : api_.accounts().getUser(old_.getLocalPart(), old_.getDomain());
        if (!user) return fail(old_, user.status(), {});
        edited_ = api_.shown().edit(api_.posted(), *user);
        if (auto refusal = readForm()) return std::move(*refusal);
        if (api_.shown().isOutdated(api_.posted(), edited_)) return errorResponse(ShownForms::outdated);
        edited_.putInto(*user);
        const EmailAddress address = user->getAddress();
        if (user->user.password.empty())
            return refuse(isNew() ? address : old_, "Please provide a password.", "errorBlankPassword");

        WholeEdit edit(api_.accounts(), EditSession::Editor::domainAdministrator);
        if (const Status begun = edit.begin(); !begun) return fail(address, begun, userErrors);
        if (const AccountChange saved = save(edit, *user); !saved) return fail(address, saved.status, userErrors);
        if (old_.isSameAddress(api_.account().getEmailAddress()))
            api_.session().goOnWithPassword(user->user.password.str());
        api_.shown().goOn(api_.posted(), std::move(edited_.made));
        api_.log().logResult(action(), address.getAddress(), true);
        return {};
    }

private:
    bool isNew() const { return old_.empty(); }
    std::string_view action() const { return isNew() ? "Add User" : "Update User"; }

    BaseVM fail(const EmailAddress& user, const Status& failure, ErrorKeys keys) const {
        api_.log().logError(action(), user.getAddress(), failure);
        return errorResponse(errorKeyOf(failure.error(), keys, isNew() ? "errorNew" : "errorUpdate"));
    }
    BaseVM refuse(const EmailAddress& user, std::string_view reason, std::string_view error) const {
        api_.log().logResult(action(), user.getAddress() + ": " + std::string(reason), false);
        return errorResponse(error);
    }

    UserEdit makeUser() const {
        UserEdit user = initNewUser(api_.accounts(), api_.field("username"), api_.field("domain"));
        const Domain own = api_.account().getDomain();
        const bool hasGroup = own.useDomainAdminPutInGroup && api_.accounts().groupExists(own.domainAdminPutInGroup);
        user.user.group = hasGroup ? own.domainAdminPutInGroup : api_.account().getGroupName();
        if (const auto group = api_.accounts().getGroup(user.user.group.str()))
            user.settings.redirection.applyGroupLimit(*group);
        return user;
    }

    // Answers the refusal of what it says.
    std::optional<BaseVM> readForm() {
        UserEdit& user = edited_.made;
        ovx::readForm(userKeys, api_, user);
        if (!scope_.hasDomain(user.domain.str())) return errorResponse("errorDomain");
        if (ShownForms::isToldBy(api_.posted(), "aliasAddresses")) {
            AliasList list{user.domain, {}};
            for (const std::string& alias : splitString(api_.field("aliasAddresses"), ','))
                if (const auto refusal = list.add(alias, scope_, user.aliases)) return errorResponse(*refusal);
            user.aliases = std::move(list.aliases);
        }
        if (api_.field("password") != api_.field("confirmPassword")) {
            api_.log().logResult("Add/Update User", user.getAddress().getAddress() + ": Passwords don't match.", false);
            return errorResponse("errorPasswordsDoNotMatch");
        }
        if (auto refusal = guardAdmin()) return refusal;
        const Status read = readAccount();
        return read ? std::nullopt : std::optional(fail(user.getAddress(), read, formErrors));
    }

    // The domain knows its administrators by their names.
    std::optional<BaseVM> guardAdmin() const {
        if (isNew() || !scope_.isAdmin(old_)) return {};
        const UserEdit &was = edited_.shown(), &made = edited_.made;
        if (was.user.enabled != made.user.enabled)
            return refuse(old_, "You can't enable or disable an admin account.", "errorAdminDisable");
        if (was.user.name != made.user.name)
            return refuse(old_, "You can't rename an admin account.", "errorAdminRename");
        if (was.domain != made.domain)
            return refuse(old_, "You can't move an admin account to another domain.", "errorAdminMove");
        return {};
    }

    Status readAccount() {
        UserEdit& user = edited_.made;
        if (ShownForms::isToldBy(api_.posted(), "password")) {
            const std::string password = unmaskPassword(api_.field("password"), user.user.password.str());
            if (const Status fits = user.user.setPassword(password); !fits) return fits;
        }
        AddressBookEntry& card = user.settings.personalData.card;
        const EmailAddress cardAddress = card.getEmailAddress();
        readContactFields(api_.posted(), card);
        card.setEmailAddress(cardAddress);  // that is the account's business

        Redirection& redirection = user.settings.redirection;
        if (!api_.account().canEditRedirection()) return {};
        ovx::readForm(userRedirectionKeys, api_, redirection);
        if (!ShownForms::isToldBy(api_.posted(), "redirectionAddresses")) return {};
        return setAddresses(redirection, api_.field("redirectionAddresses"), ',');
    }

    AccountChange save(WholeEdit& edit, const UserEdit& user) const {
        AccountChange change = edit.session().saveUser(old_.getLocalPart(), old_.getDomain(), user);
        return isNew() ? edit.endNewUser(user, std::move(change)) : edit.end(std::move(change));
    }

    WebMailApiSession& api_;
    const DomainAdminScope& scope_;
    EmailAddress old_;  // empty for a new user
    EditedRecord<UserEdit> edited_;
};

}  // namespace

BaseVM getUser(WebMailApiSession& api) {
    api.shown().forgetLast<UserEdit>();  // whatever comes of it, no POST reaches the user opened before
    const DomainAdminScope scope(api);
    const EmailAddress wanted(api.query("user"));
    const std::optional<UserEdit> user = openUser(api, scope, wanted);

    JsonValue::Object form = user ? formOf(*user) : blankForm();
    form["canEditUsers"] = api.account().isDomainAdmin();
    form["canEditRedirections"] = api.account().canEditRedirection();
    if (user) {
        const bool isNew = wanted.empty();
        isNew ? api.shown().showNew<UserEdit>() : api.shown().show(shownPartOf(*user));
        AliasList::of(api) = {user->domain, user->aliases};
        form[isNew ? "canAddUser" : "canEditUser"] = true;
        form["emailAddress"] = isNew ? "" : user->getAddress().getAddress();
        form["isAdmin"] = !isNew && scope.isAdmin(user->getAddress());
        form["domains"] = jsonList(scope.domains);
    }
    return dataResponse(std::move(form));
}

BaseVM postUser(WebMailApiSession& api) {
    if (!api.account().isDomainAdmin()) return errorResponse("cannotEditUsers");
    const DomainAdminScope scope(api);
    return UserSave(api, scope).run();
}

BaseVM postUserAlias(WebMailApiSession& api) {
    if (!api.account().isDomainAdmin()) return errorResponse("cannotEditUsers");
    const DomainAdminScope scope(api);
    const auto refusal = AliasList::of(api).add(api.field("alias"), scope);
    return refusal ? errorResponse(*refusal) : showAliases(api, scope);
}

BaseVM postUserAliasesDelete(WebMailApiSession& api) {
    if (!api.account().isDomainAdmin()) return errorResponse("cannotEditUsers");
    for (const std::string& alias : splitString(api.field("aliases"), ',')) AliasList::of(api).aliases.remove(alias);
    return showAliases(api, DomainAdminScope(api));
}

}  // namespace ovx
