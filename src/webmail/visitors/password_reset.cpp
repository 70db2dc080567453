#include "accounts/accounts.h"
#include "records/store/personal_data.h"
#include "store/account_control.h"
#include "webmail/visitors/visitor_endpoints.h"
namespace ovx {
namespace {

constexpr std::string_view resetAction = "Reset Password";

BaseVM refuse(const WebMailApi& api, std::string_view details, std::string_view error) {
    api.log().logResult(resetAction, details, false);
    return errorResponse(error);
}

BaseVM notRead(MessageId error) {
    return errorResponse(error == MessageId::accountDisabled ? "errorUserDisabled" : "errorPasswordReset");
}

bool knowsTheAnswers(const WebMailApi& api, const AccountOptions& options, const AddressBookEntry& card) {
    return equalsNoCase(api.field("answer"), options.passwordResetAnswer.text) &&
           equalsNoCase(api.field("postcode"), card.postalCode.str()) &&
           equalsNoCase(api.field("telephone"), card.telephoneNumber.str());
}

BaseVM setPassword(const WebMailApi& api, const std::string& typedAddress, const AccountControl& account,
                   const std::string& password) {
    const std::string current = account.getPassword();
    if (password == current) {
        api.log().logResult(resetAction, "That password is already set.", false);
        return {};
    }
    // The typed address may be an alias.
    const auto change =
        api.accounts().changePassword(account.getUserName(), account.getDomainName(), current, password, password);
    if (api.logOutcome(resetAction, typedAddress, change.status)) return {};
    if (change.countAsFailedLogin) api.punishGuess({account.getUserName(), password});
    const bool isInvalid = change.status.error() == MessageId::invalidPassword;
    return errorResponse(isInvalid ? "errorInvalidPassword" : "errorPasswordReset");
}

}  // namespace

BaseVM postResetPassword(WebMailApi& api) {
    EmailAddress address;
    address.setAddress(api.field("emailAddress"));
    const std::string& typed = address.getAddress();
    if (api.isClientBlocked()) return refuse(api, typed + ": IP Blocked (Anti-Hammering).", "errorAntiHammering");

    const auto opened = api.accounts().openAccount(webMailClient, address.getLocalPart(), address.getDomain(), true);
    if (!opened) {
        const bool isThere =
            opened.error() == MessageId::accountDisabled || opened.error() == MessageId::accountAccessFailed;
        if (isThere) return notRead(opened.error());
        api.log().logError(resetAction, typed, opened.status());
        api.punishGuess({typed, {}});  // whoever tries addresses here learns which there are
        return errorResponse("errorEmailAddress");
    }
    AccountControl& account = **opened;
    const auto options = account.load<AccountOptions>();
    if (!options) return notRead(options.error());
    const auto personal = account.load<PersonalData>();
    if (!personal) return notRead(personal.error());
    if (!api.settings().usePasswordReset || !account.canChangePassword() || !options->usePasswordReset ||
        options->passwordResetQuestion.empty() || options->passwordResetAnswer.text.empty())
        return errorResponse("errorPasswordResetDisabled");

    if (!api.posted().hasField("newPassword") || !api.posted().hasField("confirmNewPassword"))
        return dataResponse({{"emailAddress", typed}, {"question", options->passwordResetQuestion}});

    const std::string password = api.field("newPassword");
    if (password.empty()) return refuse(api, "Illegal password.", "errorInvalidPassword");
    if (password != api.field("confirmNewPassword"))
        return refuse(api, "The passwords do not match.", "errorPasswordsDoNotMatch");
    if (!knowsTheAnswers(api, *options, personal->card)) {
        BaseVM refusal = refuse(api, typed + ": Incorrect details, password not reset.", "errorIncorrectDetails");
        api.punishGuess({typed, api.field("answer") + "\n" + api.field("postcode") + "\n" + api.field("telephone")});
        return refusal;
    }
    return setPassword(api, typed, account, password);
}

}  // namespace ovx
