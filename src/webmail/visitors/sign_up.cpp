#include "accounts/accounts.h"
#include "accounts/registry/registry.h"
#include "accounts/user_edit.h"
#include "accounts/whole_edit.h"
#include "http/error_keys.h"
#include "webmail/session/contact_form.h"
#include "webmail/visitors/captcha_tests.h"
#include "webmail/visitors/signup_use.h"
#include "webmail/visitors/visitor_endpoints.h"
#include "webmail/visitors/visitor_mails.h"
namespace ovx {
namespace {

constexpr std::string_view signUpAction = "Auto Sign-up";

// clang-format off
constexpr ErrorKey accountErrors[] = {
    {MessageId::userAlreadyExists,          "errorUsernameTaken"},
    {MessageId::userExistsAsMailingList,    "errorUsernameTaken"},
    {MessageId::userExistsAsAlias,          "errorUsernameTaken"},
    {MessageId::invalidDomainAdminUser,     "errorUsernameTaken"},
    {MessageId::invalidUserName,            "errorUsername"},
    {MessageId::invalidPassword,            "errorPassword"},
    {MessageId::invalidPersonalOptions,     "errorPersonalInformation"},
    {MessageId::invalidOptionResetQuestion, "errorPasswordResetQuestion"},
    {MessageId::invalidOptionResetAnswer,   "errorPasswordResetAnswer"},
    {MessageId::domainDoesNotExist,         "errorDomain"},
    {MessageId::domainModeAllowsNoUsers,    "errorDomain"},
    {MessageId::maxUsersReached,            "errorDomainFull"},
    {MessageId::groupDoesNotExist,          "errorSignUpGroup"},
    {MessageId::cloneUserDoesNotExist,      "errorSignUpTemplate"},
    {MessageId::dailySignUpLimitReached,    "errorSignUpsToday"},
    {MessageId::dailyIPSignUpLimitReached,  "errorSignUpsToday"},
};
// clang-format on

// What somebody is told who cannot sign up; nothing when he can.
using Refusal = std::optional<std::string_view>;

// What keeps everybody out of these domains until an administrator does something.
Refusal refuseForAll(const WebMailApi& api, const std::vector<std::string>& domains) {
    const WebMailSettings& settings = api.settings();
    const Accounts& accounts = api.accounts();
    const EmailAddress& source = settings.cloneUser;
    const auto check = [&]() -> Status {
        if (!accounts.groupExists(settings.placeInGroup))
            return {MessageId::groupDoesNotExist, "\"placeingroup\" is \"" + settings.placeInGroup + "\""};
        if (settings.useCloneUser && !accounts.userExists(source.getLocalPart(), source.getDomain()))
            return {MessageId::cloneUserDoesNotExist, source.getAddress()};
        const auto hasRoom = [&](const std::string& domain) { return bool(canAddUser(accounts, domain)); };
        return std::ranges::any_of(domains, hasRoom) ? Status() : canAddUser(accounts, domains.front());
    };
    const Status possible = check();
    if (possible) return {};
    api.log().logError(signUpAction, {}, possible);
    return errorKeyOf(possible.error(), accountErrors, "errorRegister");
}

// Not now, and not from this address.
Refusal refuseForNow(const WebMailApi& api) {
    const auto refuse = [&](std::string_view why) {
        api.log().logResult("Sign-up", why, false);
        return "errorRegister";
    };
    if (api.isShutOut({})) return refuse("IP Blocked (Anti-Hammering).");
    if (api.context().signupUse.hasTriedTooManyNames(api.clientIp()) && !api.comesFromMany())
        return refuse("Too many names that are taken.");
    const Status allowed = api.context().signupUse.canSignUp(api.clientIp(), api.settings());
    if (allowed) return {};
    api.log().logError(signUpAction, {}, allowed);
    return errorKeyOf(allowed.error(), accountErrors, "errorRegister");
}

// One posted form on its way to an account. Each step answers why it goes no further.
class SignUp {
public:
    explicit SignUp(const WebMailApi& api)
        : api_(api),
          settings_(api.settings()),
          password_(api.field("password")),
          edit_(initNewUser(api.accounts(), trim(api.field("username")), api.field("domain"))),
          address_(edit_.getAddress().getAddress()) {}

    Refusal run() {
        // A name that is taken is told first: its captcha is still good for the next one.
        for (const auto step : {&SignUp::checkDomain, &SignUp::checkVisitor, &SignUp::checkIsFree,
                                &SignUp::checkCaptcha, &SignUp::checkPassword, &SignUp::checkPasswordResetQuestion,
                                &SignUp::checkRequiredFields, &SignUp::checkAccount, &SignUp::makeAccount})
            if (const Refusal refusal = (this->*step)()) return refusal;
        api_.log().logResult(signUpAction, address_, true);
        sendSignUpMails(api_, edit_.getAddress());
        return {};
    }

private:
    Refusal refuse(std::string_view details, std::string_view error) const {
        api_.log().logResult(signUpAction, details, false);
        return error;
    }
    Refusal refuse(const Status& failure, std::string_view detail = {}) const {
        api_.log().logError(signUpAction, detail.empty() ? address_ : address_ + ": " + std::string(detail), failure);
        const AddressBookEntry& card = edit_.settings.personalData.card;
        return errorKeyOf(failure.error(), accountErrors, contactErrorKey(failure.error(), card, "errorRegister"));
    }

    Refusal checkVisitor() { return refuseForNow(api_); }

    Refusal checkIsFree() {
        const Status free = api_.accounts().checkVisitorName(edit_.getAddress(), Accounts::Look::intoRegistry);
        if (free) return {};
        api_.context().signupUse.recordRefusedName(api_.clientIp());
        return refuse(free);
    }

    Refusal checkCaptcha() {
        if (settings_.useAntiBotGraphicOnSignup &&
            !api_.context().captchas.verify(textToULong(api_.field("code")), api_.field("securityCode")))
            return refuse("Invalid security code, please try again.", "errorCaptcha");
        return {};
    }

    Refusal checkPassword() {
        if (password_.empty() || !User().setPassword(password_)) return refuse("Illegal password.", "errorPassword");
        if (password_ != api_.field("confirmPassword"))
            return refuse("The passwords do not match.", "errorPasswordsDoNotMatch");
        return {};
    }

    Refusal checkPasswordResetQuestion() {
        if (!settings_.requiredSignupPasswordResetQuestion) return {};
        if (api_.field("passwordResetQuestion").empty()) return "errorPasswordResetQuestion";
        if (isBlank(api_.field("passwordResetAnswer"))) return "errorPasswordResetAnswer";
        return {};
    }

    Refusal checkRequiredFields() {
        if (!settings_.useRequiredSignupFields) return {};
        for (const std::string& name : settings_.requiredSignupFields.items()) {
            if (!api_.field(name).empty()) continue;
            const ContactField* field = findContactField(name);
            if (!field || field->key == "emailAddress") return "errorPersonalInformation";
            return field->errorFor(edit_.settings.personalData.card);
        }
        return {};
    }

    Refusal checkDomain() {
        const std::string& domain = edit_.domain.str();
        const std::vector<std::string> offered = findSignUpDomains(api_);
        if (!listContainsNoCase(offered, domain))
            return refuse(address_ + ": That domain is not allowed.", "errorDomain");
        return refuseForAll(api_, {domain});
    }

    Refusal checkAccount() {
        applyForm(edit_);
        edit_.user.group = settings_.placeInGroup;
        const Status valid = edit_.validate();
        return valid ? Refusal() : refuse(valid);
    }

    // It is counted first: others may have signed up since the visitor was looked at.
    Refusal makeAccount() {
        SignupUse& use = api_.context().signupUse;
        if (const Status counted = use.recordSignUp(api_.clientIp(), settings_); !counted) return refuse(counted);
        // It costs a look at every mailbox, so the visitor is counted before.
        const Status free = api_.accounts().checkVisitorName(edit_.getAddress(), Accounts::Look::everywhere);
        const Refusal refusal = free ? create() : refuse(free);
        if (refusal) {
            use.takeBack(api_.clientIp());
            use.recordRefusedName(api_.clientIp());
        }
        return refusal;
    }

    Refusal create() {
        WholeEdit edit(api_.accounts(), EditSession::Editor::visitor);
        if (!edit.begin())
            return refuse(address_ + ": System currently under administration, please try again later.",
                          "errorRegister");

        const bool clones = settings_.useCloneUser;
        AccountChange entered = clones ? cloneTemplate(edit.session()) : edit.session().addUser(edit_);
        const auto complete = [&](EditSession& open) { return clones ? completeClone(open) : AccountChange(); };
        const AccountChange change = edit.endNewUser(edit_, std::move(entered), complete);
        return change ? Refusal() : refuse(change.status, change.detail);
    }

    AccountChange cloneTemplate(EditSession& session) const {
        return session.cloneUser(settings_.cloneUser.getLocalPart(), settings_.cloneUser.getDomain(),
                                 {.newUser = edit_.user.name.str(),
                                  .newDomain = edit_.domain.str(),
                                  .newGroup = edit_.user.group.str(),
                                  .newPassword = password_,
                                  .personalData = &edit_.settings.personalData});
    }

    AccountChange completeClone(EditSession& session) const {
        auto clone = api_.accounts().getUser(edit_.user.name.str(), edit_.domain.str());
        if (!clone) return AccountChange::refuse(clone.error());
        applyForm(*clone);
        return session.saveUser(edit_.user.name.str(), edit_.domain.str(), *clone);
    }

    void applyForm(UserEdit& edit) const {
        edit.user.password = password_;
        if (settings_.requiredSignupPasswordResetQuestion) {
            AccountOptions& options = edit.settings.options;
            options.usePasswordReset = true;
            options.passwordResetQuestion = api_.field("passwordResetQuestion");
            options.passwordResetAnswer.text = api_.field("passwordResetAnswer");
        }
        applyPostedPersonalData(edit.settings.personalData);
    }

    // What is neither the card's nor the account's is kept under its own name.
    void applyPostedPersonalData(PersonalData& personal) const {
        static const std::vector<std::string> ofTheAccount{
            "username", "domain",      "password", "confirmPassword", "passwordResetQuestion", "passwordResetAnswer",
            "code",     "securityCode"};
        const POSTReader& posted = api_.posted();
        personal.card = {};
        for (std::size_t i = 0; i < posted.getFieldCount(); ++i) {
            const std::string& name = posted.getFieldName(i);
            if (const ContactField* field = findContactField(name))
                field->set(personal.card, posted.getFieldAt(i));
            else if (!listContainsNoCase(ofTheAccount, name))
                personal.setSignUpField(name, posted.getFieldAt(i));
        }
        personal.noteOwn({});
    }

    const WebMailApi& api_;
    const WebMailSettings& settings_;
    const std::string password_;
    UserEdit edit_;
    const std::string address_;
};

}  // namespace

std::vector<std::string> findSignUpDomains(const WebMailApi& api) {
    if (!api.settings().enableAutoSignups) return {};
    std::vector<std::string> domains = api.settings().getVisibleSignupDomains(api.hostName());
    const auto registry = api.accounts().getRegistry();
    std::erase_if(domains, [&](const std::string& domain) { return !registry->mayTakeAccounts(domain); });
    return domains;
}

BaseVM getRegister(WebMailApi& api) {
    const WebMailSettings& settings = api.settings();
    const bool on = settings.enableAutoSignups, useCaptcha = on && settings.useAntiBotGraphicOnSignup;
    const bool hasRequiredFields = on && settings.useRequiredSignupFields;
    std::vector<std::string> domains = findSignUpDomains(api);
    JsonValue::Object page{
        {"useAutoSignups", on},
        {"useResetPassword", on && settings.requiredSignupPasswordResetQuestion},
        {"useCaptcha", useCaptcha},
        {"captchaCode", 0},
        {"captchaImagePath", ""},
        {"requiredFields", hasRequiredFields ? jsonList(settings.requiredSignupFields.items()) : JsonValue()},
    };
    page["refusal"] = "";
    const auto isRefused = [&](const Refusal& refusal) {
        if (refusal) page["refusal"] = *refusal;
        return refusal.has_value();
    };
    const bool mayBeForNow = !domains.empty() && !isRefused(refuseForAll(api, domains));
    const bool isForNow = mayBeForNow && (isRefused(refuseForNow(api)) ||
                                          (useCaptcha && !offerCaptcha(api, page) && isRefused("errorRegister")));
    std::erase_if(domains, [&](const std::string& domain) { return !canAddUser(api.accounts(), domain); });
    page["temporaryDisabled"] = isForNow;
    page["canRegister"] = mayBeForNow && !isForNow && !domains.empty();
    page["domains"] = jsonList(domains);
    return dataResponse(std::move(page));
}

BaseVM postRegister(WebMailApi& api) {
    if (!api.settings().enableAutoSignups) return errorResponse("errorDomain");
    const Refusal refusal = SignUp(api).run();
    return refusal ? errorResponse(*refusal) : BaseVM();
}

}  // namespace ovx
