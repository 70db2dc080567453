#include "accounts/accounts.h"
#include "core/catalogue/countries.h"
#include "core/files/paths.h"
#include "webmail/visitors/captcha_tests.h"
#include "webmail/visitors/visitor_endpoints.h"
namespace ovx {

bool offerCaptcha(WebMailApi& api, JsonValue::Object& reply) {
    const std::string backgrounds = normalizeFolderPath(api.templateDir()) + "assets\\captcha\\";
    const std::optional<IPAddress> client = api.comesFromMany() ? std::nullopt : std::optional(api.clientIp());
    const CaptchaTests::Made made = api.context().captchas.createCaptcha(client, backgrounds);
    if (!made.news.empty()) api.log().logResult("Create Captcha", made.news, false);
    if (!made.id) {
        api.log().logDebugResult("Create Captcha", made.errorText, false);
        return false;
    }
    reply["captchaCode"] = made.id;
    reply["captchaImagePath"] = "captcha?code=" + uintToString(made.id);
    return true;
}

BaseVM getLoginPage(WebMailApi& api) {
    const WebMailSettings& settings = api.settings();
    JsonValue::Object page{
        {"useCaptcha", settings.useAntiBotGraphicOnLogin},
        {"captchaCode", 0},
        {"captchaImagePath", ""},
        {"useDomains", settings.useDomainListOnLogin},
        {"domains", JsonValue()},
        {"useAutoSignups", !findSignUpDomains(api).empty()},
        {"usePasswordReset", settings.usePasswordReset},
    };
    if (settings.useAntiBotGraphicOnLogin && !offerCaptcha(api, page)) return errorResponse("errorCaptcha");
    if (settings.useDomainListOnLogin) page["domains"] = jsonList(api.accounts().getFilteredDomainNames(true, true));
    return dataResponse(std::move(page));
}

BaseVM getCountries(WebMailApi&) {
    JsonValue countries;
    for (unsigned i = 0; i < countryCount; ++i)
        countries.append(JsonValue::Object{{"code", getCountryCode(i)}, {"name", getCountryName(i)}});
    return dataResponse({{"countries", std::move(countries)}});
}

FileAnswer sendCaptcha(WebMailApi& api) {
    const auto image = api.context().captchas.getImagePath(textToULong(api.query("code")));
    if (!image) return {};
    api.call().reply.setFile(*image, {.deleteAfterSend = true});
    return FileSent();
}

}  // namespace ovx
