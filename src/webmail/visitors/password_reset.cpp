#include "accounts/accounts.h"
#include "core/crypto/digests.h"
#include "core/files/timed_notes.h"
#include "core/time/mail_dates.h"
#include "platform/letters.h"
#include "records/store/personal_data.h"
#include "store/account_control.h"
#include "webmail/visitors/visitor_endpoints.h"
#include "webmail/visitors/visitor_mails.h"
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

bool canAnswer(const AccountOptions& his) {
    return his.usePasswordReset && !his.passwordResetQuestion.empty() && !isBlank(his.passwordResetAnswer.text);
}

// He may not know what an administrator has entered, or cannot know who it was.
bool asksFor(const std::string& value, const std::string& own) { return !isBlank(value) && value == own; }
bool asksForPostcode(const PersonalData& his) { return asksFor(his.card.postalCode, his.ownPostalCode); }
bool asksForTelephone(const PersonalData& his) { return asksFor(his.card.telephoneNumber, his.ownTelephone); }

// A telephone begins a text with a capital letter, and ends a word that it proposes with a blank. Nobody remembers how
// he has parted a number.
bool isSameText(std::string a, std::string b) {
    for (std::string* text : {&a, &b}) std::erase_if(*text, isBlankChar);
    return equalSecrets(platform::foldCase(a), platform::foldCase(b));
}
bool knowsTheAnswers(const WebMailApi& api, const AccountOptions& options, const PersonalData& personal) {
    return isSameText(api.field("answer"), options.passwordResetAnswer.text) &&
           (!asksForPostcode(personal) || isSameText(api.field("postcode"), personal.card.postalCode)) &&
           (!asksForTelephone(personal) || isSameText(api.field("telephone"), personal.card.telephoneNumber));
}

// Whoever guesses may come from ever other addresses, so the wrong answers count for the account. They end the asking
// for that day in local time, and nothing else.
constexpr unsigned mostWrongAnswers = 10;
unsigned wrongAnswersToday(const WebMailApi& api, const EmailAddress& account, bool isOneMore) {
    const auto count = [](const TimedNotes::Text& note) { return note ? textToULong(*note) : 0; };
    const auto next = [&](const TimedNotes::Text& now) -> TimedNotes::Text {
        return isOneMore && count(now) < mostWrongAnswers ? uintToString(count(now) + 1) : now;
    };
    return count(api.context().wrongAnswers.change(account.getAddress() + "\n" + currentDateStamp(), next));
}

BaseVM setPassword(const WebMailApi& api, const std::string& typedAddress, const AccountControl& account,
                   const std::string& password) {
    const std::string current = account.getPassword();
    if (password == current) {
        api.log().logResult(resetAction, "That password is already set.", false);
        return {};
    }
    // The typed address may be an alias.
    const Status changed =
        api.accounts().changePassword(account.getUserName(), account.getDomainName(), current, password, password);
    if (api.logOutcome(resetAction, typedAddress, changed)) return {};
    const bool isInvalid = changed.error() == MessageId::invalidPassword;
    return errorResponse(isInvalid ? "errorInvalidPassword" : "errorPasswordReset");
}

}  // namespace

BaseVM postResetPassword(WebMailApi& api) {
    EmailAddress address;
    address.setAddress(trim(api.field("emailAddress")));
    const std::string& typed = address.getAddress();
    if (api.isShutOut(typed)) return refuse(api, typed + ": IP Blocked (Anti-Hammering).", "errorAntiHammering");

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
    if (!api.settings().usePasswordReset || !account.canChangePassword() || !canAnswer(*options))
        return errorResponse("errorPasswordResetDisabled");

    const EmailAddress owner = account.getEmailAddress();
    const auto refuseToAsk = [&] {
        api.letClientWait();
        return refuse(api, typed + ": Too many wrong answers today.", "errorPasswordResetTomorrow");
    };
    if (wrongAnswersToday(api, owner, false) >= mostWrongAnswers) return refuseToAsk();

    if (!api.posted().hasField("newPassword") || !api.posted().hasField("confirmNewPassword"))
        return dataResponse({{"emailAddress", typed},
                             {"question", options->passwordResetQuestion},
                             {"asksForPostcode", asksForPostcode(*personal)},
                             {"asksForTelephone", asksForTelephone(*personal)}});

    const std::string password = api.field("newPassword");
    if (password.empty()) return refuse(api, "Illegal password.", "errorInvalidPassword");
    if (password != api.field("confirmNewPassword"))
        return refuse(api, "The passwords do not match.", "errorPasswordsDoNotMatch");
    // Others may have guessed at the same moment, and a right answer after too many wrong ones is a guess as well.
    const bool isRight = knowsTheAnswers(api, *options, *personal);
    const unsigned wrongBefore = wrongAnswersToday(api, owner, !isRight);
    if (wrongBefore >= mostWrongAnswers) return refuseToAsk();
    if (!isRight) {
        if (wrongBefore + 1 == mostWrongAnswers) sendResetWarning(api, owner);
        BaseVM refusal = refuse(api, typed + ": Incorrect details, password not reset.", "errorIncorrectDetails");
        // Not under the owner's name: that would keep him from logging in.
        api.punishGuess({"security question of " + typed,
                         api.field("answer") + "\n" + api.field("postcode") + "\n" + api.field("telephone")});
        return refusal;
    }
    return setPassword(api, typed, account, password);
}

}  // namespace ovx
