#include "accounts/accounts.h"
#include "accounts/registry/registry.h"
#include "accounts/user_edit.h"
#include "accounts/whole_edit.h"
#include "webmail/session/contact_form.h"
#include "webmail/visitors/captcha_tests.h"
#include "webmail/visitors/signup_use.h"
#include "webmail/visitors/visitor_endpoints.h"
#include "webmail/visitors/visitor_mails.h"
namespace ovx {
namespace {

constexpr std::string_view signUpAction = "Auto Sign-up";

std::vector<std::string> offeredDomains(const WebMailApi& api) {
    if (!api.settings().enableAutoSignups) return {};
    std::vector<std::string> domains = api.settings().getVisibleSignupDomains(api.hostName());
    const auto registry = api.accounts().getRegistry();
    std::erase_if(domains, [&](const std::string& domain) { return !registry->mayTakeAccounts(domain); });
    return domains;
}

// Not now, and not from this address; the log says why.
bool isTemporarilyRefused(const WebMailApi& api) {
    if (api.isShutOut({})) {
        api.log().logResult("Sign-up", "IP Blocked (Anti-Hammering).", false);
        return true;
    }
    if (api.context().signupUse.hasTriedTooManyNames(api.clientIp()) && !api.comesFromMany()) {
        api.log().logResult("Sign-up", "Too many names that are taken.", false);
        return true;
    }
    const Status allowed = api.context().signupUse.canSignUp(api.clientIp(), api.settings());
    if (!allowed) api.log().logError(signUpAction, {}, allowed);
    return !allowed;
}

// One posted form on its way to an account. Each step answers the key of its refusal, or nothing.
class SignUp {
public:
    explicit SignUp(const WebMailApi& api)
        : api_(api),
          settings_(api.settings()),
          password_(api.field("password")),
          edit_(initNewUser(api.accounts(), api.field("username"), api.field("domain"))),
          address_(edit_.getAddress().getAddress()) {}

    using Refusal = std::optional<std::string_view>;
    Refusal run() {
        // A name that is taken is told first: its captcha is still good for the next one.
        for (const auto step :
             {&SignUp::checkDomain, &SignUp::checkVisitor, &SignUp::checkIsFree, &SignUp::checkCaptcha,
              &SignUp::checkPassword, &SignUp::checkPasswordResetQuestion, &SignUp::checkRequiredFields,
              &SignUp::checkName, &SignUp::checkAccount, &SignUp::makeAccount})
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

    Refusal checkVisitor() { return isTemporarilyRefused(api_) ? Refusal("errorRegister") : Refusal(); }

    Refusal checkIsFree() {
        if (!exists()) return {};
        api_.context().signupUse.recordRefusedName(api_.clientIp());
        return refuse(address_ + ": That name is taken.", "errorUsernameTaken");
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
        if (api_.field("passwordResetAnswer").empty()) return "errorPasswordResetAnswer";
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
        if (listContainsNoCase(offeredDomains(api_), domain) && api_.accounts().domainExists(domain)) return {};
        return refuse(address_ + ": That domain is not allowed.", "errorDomain");
    }

    // Mail for these reaches whoever runs the server.
    Refusal checkName() {
        constexpr std::string_view reserved[] = {"postmaster",    "hostmaster", "webmaster", "admin",
                                                 "administrator", "abuse",      "root"};
        const bool isReserved =
            std::ranges::any_of(reserved, [&](auto one) { return equalsNoCase(one, edit_.user.name.str()); });
        return isReserved ? refuseName() : Refusal();
    }
    // Whoever is named somewhere, in a list or as an administrator, and is not here any more, would leave his mail and
    // his rights to the visitor. It costs a look at every mailbox, so the visitor is counted before.
    Refusal checkPredecessor() {
        return !exists() && api_.accounts().isNamedSomewhere(edit_.getAddress()) ? refuseName() : Refusal();
    }
    bool exists() const {
        const std::string &name = edit_.user.name.str(), &domain = edit_.domain.str();
        return api_.accounts().userExists(name, domain) || api_.accounts().mailingListExists(name, domain);
    }
    Refusal refuseName() const { return refuse(address_ + ": That name is reserved.", "errorUsernameTaken"); }

    Refusal checkAccount() {
        applyForm(edit_);
        edit_.user.group = settings_.placeInGroup;
        const Status valid = edit_.validate();
        if (valid) return {};
        api_.log().logError(signUpAction, address_, valid);
        switch (valid.error()) {
            case MessageId::invalidUserName: return "errorUsername";
            case MessageId::invalidPassword: return "errorPassword";
            case MessageId::invalidPersonalOptions: return "errorPersonalInformation";
            case MessageId::invalidOptionResetQuestion: return "errorPasswordResetQuestion";
            case MessageId::invalidOptionResetAnswer: return "errorPasswordResetAnswer";
            default: return contactErrorKey(valid.error(), edit_.settings.personalData.card, "errorRegister");
        }
    }

    // It is counted first: others may have signed up since the visitor was looked at.
    Refusal makeAccount() {
        SignupUse& use = api_.context().signupUse;
        if (const Status counted = use.recordSignUp(api_.clientIp(), settings_); !counted) {
            api_.log().logError(signUpAction, {}, counted);
            return "errorRegister";
        }
        Refusal refusal = checkPredecessor();
        if (!refusal) refusal = create();
        if (refusal) {
            use.takeBack(api_.clientIp());
            use.recordRefusedName(api_.clientIp());
        }
        return refusal;
    }

    Refusal create() {
        WholeEdit edit(api_.accounts(), EditSession::Editor::somebodyElse);
        if (!edit.begin())
            return refuse(address_ + ": System currently under administration, please try again later.",
                          "errorRegister");

        const bool clones = settings_.useCloneUser;
        AccountChange entered = clones ? cloneTemplate(edit.session()) : edit.session().addUser(edit_);
        const auto complete = [&](EditSession& open) { return clones ? completeClone(open) : AccountChange(); };
        const AccountChange change = edit.endNewUser(edit_, std::move(entered), complete);
        if (change) return {};

        api_.log().logError(signUpAction, change.detail.empty() ? address_ : address_ + ": " + change.detail,
                            change.status);
        return "errorRegister";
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
    }

    const WebMailApi& api_;
    const WebMailSettings& settings_;
    const std::string password_;
    UserEdit edit_;
    const std::string address_;
};

}  // namespace

BaseVM getRegister(WebMailApi& api) {
    const WebMailSettings& settings = api.settings();
    const bool on = settings.enableAutoSignups, useCaptcha = on && settings.useAntiBotGraphicOnSignup;
    const bool hasRequiredFields = on && settings.useRequiredSignupFields;
    const std::vector<std::string> domains = offeredDomains(api);
    JsonValue::Object page{
        {"useAutoSignups", on},
        {"useResetPassword", on && settings.requiredSignupPasswordResetQuestion},
        {"useCaptcha", useCaptcha},
        {"captchaCode", 0},
        {"captchaImagePath", ""},
        {"domains", jsonList(domains)},
        {"requiredFields", hasRequiredFields ? jsonList(settings.requiredSignupFields.items()) : JsonValue()},
    };
    const bool notNow = on && (isTemporarilyRefused(api) || (useCaptcha && !offerCaptcha(api, page)));
    page["temporaryDisabled"] = notNow;
    page["canRegister"] = !notNow && !domains.empty();
    return dataResponse(std::move(page));
}

BaseVM postRegister(WebMailApi& api) {
    if (!api.settings().enableAutoSignups) return errorResponse("errorDomain");
    const SignUp::Refusal refusal = SignUp(api).run();
    return refusal ? errorResponse(*refusal) : BaseVM();
}

}  // namespace ovx
