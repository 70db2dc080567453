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
    {MessageId::userAndPasswordOnAnotherDomain, "errorAlreadyExists"},
    {MessageId::userExistsAsMailingList,        "errorAlreadyExists"},
    {MessageId::userExistsAsAlias,              "errorAlreadyExists"},
    {MessageId::domainDoesNotExist,             "errorDomain"},
    {MessageId::invalidUserName,                "errorUser"},
    {MessageId::invalidPassword,                "errorPassword"},
};
// clang-format on

// What the page's requests share; all else comes with the form, or from the registry at that moment.
struct EditedUser {
    EmailAddress stored;  // empty for a new user
    std::string domain;
    AddressesInOrder aliases;
    std::shared_ptr<const UserEdit> shown = {};  // as the form was filled: the registry takes over what differs

    static EditedUser& of(WebMailApiSession& api) { return api.session().workingCopy<EditedUser>(); }

    // A name alone is one of the user's domain. Answers the key of a refusal.
    std::optional<std::string_view> addAlias(const std::string& text, const DomainAdminScope& scope) {
        const EmailAddress alias(containsText(text, "@") ? text : joinAddress(text, domain));
        if (!alias.isValid()) return "errorAlias";
        if (!scope.hasDomain(alias.getDomain())) return "errorAliasDomain";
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
    form["aliasAddresses"] = joinAddresses(EditedUser::of(api).aliases, ',');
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

// The posted form on its way into the registry, once its domain, aliases and passwords have been looked at.
class UserSave {
public:
    UserSave(WebMailApiSession& api, const DomainAdminScope& scope, const EditedUser& edited)
        : api_(api), scope_(scope), edited_(edited), isNew_(edited.stored.empty()) {}

    BaseVM run() {
        const EmailAddress& old = edited_.stored;
        if (!isNew_ && !scope_.hasUser(old)) return errorResponse("errorDomain");
        auto user = isNew_          ? Result(makeUser())
                    : edited_.shown ? Result(*edited_.shown)
                                    : api_.accounts().getUser(old.getLocalPart(), old.getDomain());
        if (!user) return fail(old, user.status(), {});
        if (auto refusal = isNew_ ? std::nullopt : guardAdmin(*user)) return std::move(*refusal);

        const Status applied = applyForm(*user);
        const EmailAddress address = user->getAddress();
        if (!applied) return fail(address, applied, formErrors);
        if (user->user.password.empty())
            return refuse(isNew_ ? address : old, "Please provide a password.", "errorBlankPassword");

        WholeEdit edit(api_.accounts());
        if (const Status begun = edit.begin(); !begun) return fail(address, begun, {});
        if (const AccountChange saved = save(edit, *user); !saved) return fail(address, saved.status, userErrors);
        if (old.isSameAddress(api_.account().getEmailAddress()))
            api_.session().goOnWithPassword(user->user.password.str());
        api_.log().logResult(action(), address.getAddress(), true);
        return {};
    }

private:
    std::string_view action() const { return isNew_ ? "Add User" : "Update User"; }

    BaseVM fail(const EmailAddress& user, const Status& failure, ErrorKeys keys) const {
        api_.log().logError(action(), user.getAddress(), failure);
        return errorResponse(errorKeyOf(failure.error(), keys, isNew_ ? "errorNew" : "errorUpdate"));
    }
    BaseVM refuse(const EmailAddress& user, std::string_view reason, std::string_view error) const {
        api_.log().logResult(action(), user.getAddress() + ": " + std::string(reason), false);
        return errorResponse(error);
    }

    UserEdit makeUser() const {
        UserEdit user = initNewUser(api_.accounts(), api_.field("username"), edited_.domain);
        const Domain own = api_.account().getDomain();
        const bool hasGroup = own.useDomainAdminPutInGroup && api_.accounts().groupExists(own.domainAdminPutInGroup);
        user.user.group = hasGroup ? own.domainAdminPutInGroup : api_.account().getGroupName();
        if (const auto group = api_.accounts().getGroup(user.user.group.str()))
            user.settings.redirection.applyGroupLimit(*group);
        return user;
    }

    // The domain knows its administrators by their names.
    std::optional<BaseVM> guardAdmin(const UserEdit& stored) const {
        const EmailAddress& admin = edited_.stored;
        if (!scope_.isAdmin(admin)) return {};
        if (stored.user.enabled != api_.posted().isFieldTrue("enabled"))
            return refuse(admin, "You can't enable or disable an admin account.", "errorAdminDisable");
        if (stored.user.name.str() != api_.field("username"))
            return refuse(admin, "You can't rename an admin account.", "errorAdminRename");
        if (stored.domain.str() != edited_.domain)
            return refuse(admin, "You can't move an admin account to another domain.", "errorAdminMove");
        return {};
    }

    Status applyForm(UserEdit& user) const {
        readForm(userKeys, api_, user);
        const std::string password = unmaskPassword(api_.field("password"), user.user.password.str());
        if (const Status fits = user.user.setPassword(password); !fits) return fits;
        user.aliases = edited_.aliases;

        AddressBookEntry& card = user.settings.personalData.card;
        const EmailAddress cardAddress = card.getEmailAddress();
        readContactFields(api_.posted(), card);
        card.setEmailAddress(cardAddress);  // that is the account's business

        if (!api_.account().canEditRedirection()) return {};
        readForm(userRedirectionKeys, api_, user.settings.redirection);
        return setAddresses(user.settings.redirection, api_.field("redirectionAddresses"), ',');
    }

    AccountChange save(WholeEdit& edit, const UserEdit& user) const {
        const EmailAddress& old = edited_.stored;
        AccountChange change = edit.session().saveUser(old.getLocalPart(), old.getDomain(), user);
        return isNew_ ? edit.endNewUser(user, std::move(change)) : edit.end(std::move(change));
    }

    WebMailApiSession& api_;
    const DomainAdminScope& scope_;
    const EditedUser& edited_;
    const bool isNew_;
};

}  // namespace

BaseVM getUser(WebMailApiSession& api) {
    EditedUser& edited = EditedUser::of(api) = {};  // whatever comes of it, no POST reaches the user opened before
    const DomainAdminScope scope(api);
    const EmailAddress wanted(api.query("user"));
    const std::optional<UserEdit> user = openUser(api, scope, wanted);

    JsonValue::Object form = user ? formOf(*user) : blankForm();
    form["canEditUsers"] = api.account().isDomainAdmin();
    form["canEditRedirections"] = api.account().canEditRedirection();
    if (user) {
        edited = {wanted.empty() ? wanted : user->getAddress(), user->domain, user->aliases,
                  wanted.empty() ? nullptr : std::make_shared<const UserEdit>(*user)};
        form[wanted.empty() ? "canAddUser" : "canEditUser"] = true;
        form["emailAddress"] = edited.stored.getAddress();
        form["isAdmin"] = scope.isAdmin(edited.stored);
        form["domains"] = jsonList(scope.domains);
    }
    return dataResponse(std::move(form));
}

BaseVM postUser(WebMailApiSession& api) {
    if (!api.account().isDomainAdmin()) return errorResponse("cannotEditUsers");
    const DomainAdminScope scope(api);
    EditedUser& edited = EditedUser::of(api);
    edited.domain = api.field("domain");
    if (!scope.hasDomain(edited.domain)) return errorResponse("errorDomain");
    edited.aliases.clear();
    for (const std::string& alias : splitString(api.field("aliasAddresses"), ','))
        if (const auto refusal = edited.addAlias(alias, scope)) return errorResponse(*refusal);
    if (api.field("password") != api.field("confirmPassword")) {
        const std::string address = joinAddress(api.field("username"), edited.domain);
        api.log().logResult("Add/Update User", address + ": Passwords don't match.", false);
        return errorResponse("errorPasswordsDoNotMatch");
    }
    BaseVM reply = UserSave(api, scope, edited).run();
    if (reply.errors.empty()) edited.shown.reset();  // the next form is another one
    return reply;
}

BaseVM postUserAlias(WebMailApiSession& api) {
    if (!api.account().isDomainAdmin()) return errorResponse("cannotEditUsers");
    const DomainAdminScope scope(api);
    const auto refusal = EditedUser::of(api).addAlias(api.field("alias"), scope);
    return refusal ? errorResponse(*refusal) : showAliases(api, scope);
}

BaseVM postUserAliasesDelete(WebMailApiSession& api) {
    if (!api.account().isDomainAdmin()) return errorResponse("cannotEditUsers");
    for (const std::string& alias : splitString(api.field("aliases"), ',')) EditedUser::of(api).aliases.remove(alias);
    return showAliases(api, DomainAdminScope(api));
}

}  // namespace ovx
