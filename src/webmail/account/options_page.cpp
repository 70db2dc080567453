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
    {MessageId::tooBusy,             "errorPasswordChanges"},
};
// clang-format on

bool canEditDefaultFrom(WebMailApiSession& api) {
    return api.account().canEditFromAddress() ||
           api.accounts().getReceivingAddresses(api.account().getEmailAddress()).size() > 1;
}

// The page's form is about both.
struct OptionsForm {
    AccountOptions options;
    Redirection redirection;
    bool operator==(const OptionsForm&) const = default;
};
bool changesList(const OptionsForm& now, const OptionsForm& made) {
    return changesList(now.redirection, made.redirection);
}

void readOptions(WebMailApiSession& api, AccountOptions& options) {
    readForm(optionKeys, api, options);
    if (canEditDefaultFrom(api)) readForm(defaultFromKeys, api, options);
    const ReadField read{api.posted()};
    if (api.settings().allowHTMLComposing) read("composeHtml", options.webMailComposeHTMLDefault);
    unsigned mode = options.sendReadReceiptMode.value;
    read("sendReadReceiptMode", mode);
    options.setSendReadReceiptMode(mode);
    std::string answer(maskPassword(options.passwordResetAnswer.text));
    read("passwordResetAnswer", answer);
    options.passwordResetAnswer.text = unmaskPassword(answer, options.passwordResetAnswer.text);
}

Status readRedirection(const WebMailApi& api, Redirection& redirection) {
    readForm(redirectionKeys, api, redirection);
    return ShownForms::isToldBy(api.posted(), "redirectTo") ? setAddresses(redirection, api.field("redirectTo"), ';')
                                                            : Status();
}

BaseVM refuse(const WebMailApi& api, std::string_view action, const Status& failure, ErrorKeys keys) {
    api.log().logError(action, {}, failure);
    return errorResponse(errorKeyOf(failure.error(), keys, "errorUpdate"));
}

}  // namespace

BaseVM getPersonalInformation(WebMailApiSession& api) {
    const auto personal = orDefault(api.account().load<PersonalData>());
    api.shown().show(personal);
    JsonValue::Object form = contactToJson(personal.card);
    form["canEditAddressBook"] = false;
    form["canChooseName"] = api.account().canChooseName();
    return dataResponse(std::move(form));
}

BaseVM postPersonalInformation(WebMailApiSession& api) {
    AddressBookEntry card;
    const Status saved = saveForm<PersonalData>(api, [&](PersonalData& made) {
        const AddressBookEntry before = made.card;
        readContactFields(api.posted(), made.card);  // the account puts its own address there
        made.noteOwn(before);
        card = made.card;
    });
    if (api.logOutcome("Update Personal Data", {}, saved)) return {};
    return errorResponse(contactErrorKey(saved.error(), card, "errorUpdate"));
}

BaseVM getAccountOptions(WebMailApiSession& api) {
    const AccountOptions& options = api.session().accountOptions();
    const auto redirection = orDefault(api.account().load<Redirection>());
    api.shown().show(OptionsForm{options, redirection});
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
    const auto options = account.load<AccountOptions>();
    if (!options) return refuse(api, "Update Account Options", options.status(), optionErrors);
    const auto redirection = account.load<Redirection>();
    if (!redirection) return refuse(api, "Update Redirection", redirection.status(), {});

    EditedRecord<OptionsForm> edited = api.shown().edit(api.posted(), OptionsForm{*options, *redirection});
    const OptionsForm& shown = edited.shown();
    const bool withRedirection = account.canEditRedirection();
    readOptions(api, edited.made.options);
    if (withRedirection && !readRedirection(api, edited.made.redirection))
        return errorResponse("errorRedirectionAddresses");
    if (api.shown().isOutdated(api.posted(), edited)) return errorResponse(ShownForms::outdated);
    if (const Status saved = saveChange(account, shown.options, edited.made.options); !saved)
        return refuse(api, "Update Account Options", saved, optionErrors);
    if (withRedirection)
        if (const Status saved = saveChange(account, shown.redirection, edited.made.redirection); !saved)
            return refuse(api, "Update Redirection", saved, optionErrors);

    api.shown().goOn(api.posted(), std::move(edited.made));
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
    const Status changed = api.accounts().changePassword(account.getUserName(), account.getDomainName(), old, password,
                                                         api.field("confirmNewPassword"));
    if (!changed) return refuse(api, action, changed, passwordErrors);
    api.session().goOnWithPassword(password);
    api.log().logResult(action, {}, true);
    return {};
}

}  // namespace ovx
