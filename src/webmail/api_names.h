#pragma once
#include <memory>
#include <string>

#include "webmail/session/web_mail_api_session.h"
namespace ovx {

// Whoever answers the name, for a visitor or inside a session. A name that nobody has gets the empty envelope.
std::unique_ptr<HTTPApi> createWebMailApi(const WebMailContext& context, std::string name, WebMailSessionData* session);
// The text of a mail may be as large as a mail is; nothing else that is typed comes near.
bool takesMailText(std::string_view name);

}  // namespace ovx
