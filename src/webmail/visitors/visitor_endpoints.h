#pragma once
#include "webmail/session/web_mail_api.h"

// What a browser may ask before anybody has logged in.
namespace ovx {

// --- login_page.cpp
BaseVM getLoginPage(WebMailApi& api);
BaseVM getCountries(WebMailApi& api);
FileAnswer sendCaptcha(WebMailApi& api);  // its picture, once
// Puts a new captcha into a reply that asks for one. False when there is none to be had.
bool offerCaptcha(WebMailApi& api, JsonValue::Object& reply);

// --- password_reset.cpp: with the address alone it answers the account's question
BaseVM postResetPassword(WebMailApi& api);

// --- sign_up.cpp
// Those that the settings offer under the name by which the browser calls the server.
std::vector<std::string> findSignUpDomains(const WebMailApi& api);
BaseVM getRegister(WebMailApi& api);
BaseVM postRegister(WebMailApi& api);

}  // namespace ovx
