#pragma once
#include "webmail/session/web_mail_api.h"
namespace ovx {

// Tells the administrators of a sign-up, with its form, and greets the new account, each if the settings say so.
void sendSignUpMails(const WebMailApi& api, const EmailAddress& account);

}  // namespace ovx
