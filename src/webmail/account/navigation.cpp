#include "core/catalogue/languages.h"
#include "records/store/personal_data.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
namespace ovx {

BaseVM getNavbar(WebMailApiSession& api) {
    AccountControl& account = api.account();
    const AddressBookEntry card = orDefault(account.load<PersonalData>()).card;
    return dataResponse({
        {"displayName", card.commonName.str()},
        {"firstName", card.givenName.str()},
        {"surname", card.surname.str()},
        {"canEditAddressBook", account.canEditAddressBook()},
        {"canEditFileStore", account.canUseFileStore()},
        {"canEditAutoResponse", account.canEditAutoResponses()},
        {"canEditFilters", account.canEditFilters()},
        {"canEditPop3Retrievals", account.canEditPop3Retrievals()},
        {"canEditPassword", canEditPassword(api)},
        {"canEditUsers", account.isDomainAdmin()},
    });
}

BaseVM getLanguages(WebMailApi&) {
    JsonValue languages;
    for (unsigned i = 0; i < languageCount; ++i)
        languages.append(JsonValue::Object{{"code", getLanguageCode(i)}, {"name", getLanguageName(i)}});
    return dataResponse({{"languages", std::move(languages)}});
}

BaseVM getLanguage(WebMailApiSession& api) { return dataResponse({{"language", api.account().getLanguage()}}); }

BaseVM postLanguage(WebMailApiSession& api) {
    const std::string code = toKeep(api.field("language"));
    const Status saved = api.account().change<AccountOptions>([&](AccountOptions& options) {
        options.language = code;
        return Status();
    });
    return api.logOutcome("Update Language", {}, saved) ? getLanguage(api) : errorResponse("errorUpdate");
}

}  // namespace ovx
