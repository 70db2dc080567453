#pragma once
#include "webmail/session/web_mail_api.h"
namespace ovx {

// What the server itself writes when visitors have done something.
void sendSignUpMails(const WebMailApi& api, const EmailAddress& account);  // to administrators, and to the new account
// The answers that set a new password were wrong so often that nobody is asked again today.
void sendResetWarning(const WebMailApi& api, const EmailAddress& account);

}  // namespace ovx
