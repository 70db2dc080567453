#pragma once
#include "webmail/session/web_mail_api_session.h"

// What the frame around every page needs.
namespace ovx {

BaseVM getNavbar(WebMailApiSession& api);  // the user's names, and the pages that the account may edit
BaseVM getLanguages(WebMailApi& api);
BaseVM getLanguage(WebMailApiSession& api);
BaseVM postLanguage(WebMailApiSession& api);

}  // namespace ovx
