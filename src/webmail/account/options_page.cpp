#include "accounts/accounts.h"
#include "core/crypto/digests.h"
#include "core/settings/password_mask.h"
#include "http/error_keys.h"
#include "records/store/personal_data.h"
#include "records/store/redirection.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
#include "webmail/session/contact_form.h"
namespace ovx {
namespace {

// clang-format off
constexpr auto optionKeys = [](auto& r, auto&& key) {
    key("useReplyTo",            r.useWebMailReplyTo);
    key("replyTo",               r.webMailReplyTo);
    key("useRequestReadReceipt", r.useRequestReadReceipt);
    key("useSentFolder",         r.useSaveCopiesOfSentToDir);
    key("sentFolder",            r.saveCopiesOfSentToDir);
    key("useDeletedFolder",      r.usePutDeletedIntoDir);
    key("deletedFolder",         r.putDeletedIntoDir);
    key("useAutoDeleteDays",     r.useAutoDeleteMailsAfterDays);
    key("autoDeleteDays",        r.autoDeleteMailsAfterDays);
    key("useDraftsFolder",       r.useSaveDraftsIntoDir);
    key("draftsFolder",          r.saveDraftsIntoDir);
    key("usePasswordReset",      r.usePasswordReset);
    key("passwordResetQuestion", r.passwordResetQuestion);
};
// These are shown to everybody and read only with their right.
constexpr auto defaultFromKeys = [](auto& r, auto&& key) {
    key("useDefaultFrom", r.useWebMailDefaultFromAddress);
    key("defaultFrom",    r.webMailDefaultFromAddress);
};
constexpr auto redirectionKeys = [](auto& r, auto&& key) {
    key("useRedirection",    r.enabled);
    key("useStillDeliver",   r.stillDeliver);
    key("useCycleAddresses", r.cycleMode);
};

constexpr ErrorKey optionErrors[] = {
    {MessageId::invalidOptionReplyTo,          "errorReplyTo"},
    {MessageId::invalidOptionSentDirectory,    "errorSentFolder"},
    {MessageId::invalidOptionDeletedDirectory, "errorDeletedFolder"},
    {MessageId::invalidOptionDraftsDirectory,  "errorDraftsFolder"},
    {MessageId::invalidOptionResetQuestion,    "errorPasswordResetQuestion"},
    {MessageId::invalidOptionResetAnswer,      "errorPasswordResetAnswer"},
    {MessageId::invalidOptionDefaultFrom,      "errorDefaultFrom"},
    {MessageId::invalidEmailAddressFormat,     "errorRedirectionAddresses"},
    {MessageId::noRedirectionAddress,          "errorRedirectionAddresses"},
};
constexpr ErrorKey passwordErrors[] = {
    {MessageId::passwordsDoNotMatch, "errorPasswordsDoNotMatch"},
    {MessageId::incorrectPassword,   "errorWrongPassword"},
    {MessageId::invalidPassword,     "errorInvalidPassword"},
};
// clang-format on

bool canEditDefaultFrom(WebMailApiSession& api) {
    return api.account().canEditFromAddress() ||
           api.accounts().getReceivingAddresses(api.account().getEmailAddress()).size() > 1;
}

Status saveOptions(WebMailApiSession& api) {
    const bool withDefaultFrom = canEditDefaultFrom(api);
    return ShownRecord<AccountOptions>::saveForm(api, [&](AccountOptions& options) {
        readForm(optionKeys, api, options);
        if (withDefaultFrom) readForm(defaultFromKeys, api, options);
        if (api.settings().allowHTMLComposing)
            options.webMailComposeHTMLDefault = api.posted().isFieldTrue("composeHtml");
        options.setSendReadReceiptMode(textToULong(api.field("sendReadReceiptMode")));
        std::string& answer = options.passwordResetAnswer.text;
        answer = unmaskPassword(toKeep(api.field("passwordResetAnswer")), answer);
    });
}

BaseVM refuse(const WebMailApi& api, std::string_view action, const Status& failure, ErrorKeys keys) {
    api.log().logError(action, {}, failure);
    return errorResponse(errorKeyOf(failure.error(), keys, "errorUpdate"));
}

}  // namespace

BaseVM getPersonalInformation(WebMailApiSession& api) {
    JsonValue::Object form = contactToJson(orDefault(api.account().load<PersonalData>()).card);
    form["canEditAddressBook"] = false;
    return dataResponse(std::move(form));
}

BaseVM postPersonalInformation(WebMailApiSession& api) {
    auto personal = api.account().load<PersonalData>();
    if (!personal) return refuse(api, "Update Personal Data", personal.status(), {});
    readContactFields(api.posted(), personal->card);  // the account puts its own address there
    const Status saved = api.account().save(*personal);
    if (api.logOutcome("Update Personal Data", {}, saved)) return {};
    return errorResponse(contactErrorKey(saved.error(), personal->card, "errorUpdate"));
}

BaseVM getAccountOptions(WebMailApiSession& api) {
    const AccountOptions& options = ShownRecord<AccountOptions>::keep(api, api.session().accountOptions());
    const Redirection& redirection = ShownRecord<Redirection>::keep(api, orDefault(api.account().load<Redirection>()));
    JsonValue::Object form{
        {"canEditDefaultFrom", canEditDefaultFrom(api)},
        {"canEditComposeHtml", api.settings().allowHTMLComposing},
        {"canEditRedirections", api.account().canEditRedirection()},
        {"canEditPassword", canEditPassword(api)},
        {"sendReadReceiptModes",
         jsonList({"sendReadReceiptModeAsk", "sendReadReceiptModeNever", "sendReadReceiptModeAlways"})},
        {"sendReadReceiptMode", options.sendReadReceiptMode.value},
        {"composeHtml", options.webMailComposeHTMLDefault},
        {"passwordResetAnswer", maskPassword(options.passwordResetAnswer.text)},  // it opens the account like one
        {"redirectTo", joinAddresses(redirection.addresses, ';')},
    };
    optionKeys(options, ShowField{form});
    defaultFromKeys(options, ShowField{form});
    redirectionKeys(redirection, ShowField{form});
    return dataResponse(std::move(form));
}

BaseVM postAccountOptions(WebMailApiSession& api) {
    AccountControl& account = api.account();
    std::optional<Redirection> redirection;
    if (account.canEditRedirection()) {
        const auto stored = account.load<Redirection>();
        if (!stored) return refuse(api, "Update Redirection", stored.status(), {});
        Status taken;
        ShownRecord<Redirection>::putForm(api, redirection.emplace(*stored), [&](Redirection& made) {
            readForm(redirectionKeys, api, made);
            taken = setAddresses(made, api.field("redirectTo"), ';');
        });
        if (!taken) return errorResponse("errorRedirectionAddresses");
    }
    if (const Status saved = saveOptions(api); !saved)
        return refuse(api, "Update Account Options", saved, optionErrors);
    if (const Status saved = redirection ? account.save(*redirection) : Status(); !saved)
        return refuse(api, "Update Redirection", saved, optionErrors);

    if (redirection) ShownRecord<Redirection>::noteSaved(api);
    api.log().logResult("Update Account Options", {}, true);
    return dataResponse({{"id", api.session().sessionId()},
                         {"user", account.getUserName()},
                         {"emailAddress", account.getEmailAddress().getAddress()},
                         {"language", account.getLanguage()}});
}

bool canEditPassword(WebMailApiSession& api) {
    return api.settings().usePasswordReset && api.account().canChangePassword();
}

BaseVM postChangePassword(WebMailApiSession& api) {
    constexpr std::string_view action = "Change Password";
    if (!canEditPassword(api)) return errorResponse("cannotEditPassword");
    const AccountControl& account = api.account();
    const std::string old = api.field("oldPassword");
    if (old.empty() || !equalSecrets(old, account.getPassword())) {
        api.letClientWait();
        return refuse(api, action, MessageId::incorrectPassword, passwordErrors);
    }
    const std::string password = api.field("newPassword");
    const auto change = api.accounts().changePassword(account.getUserName(), account.getDomainName(), old, password,
                                                      api.field("confirmNewPassword"));
    if (change.countAsFailedLogin) api.punishFailure();
    if (!change.status) return refuse(api, action, change.status, passwordErrors);
    api.session().goOnWithPassword(password);
    api.log().logResult(action, {}, true);
    return {};
}

}  // namespace ovx
