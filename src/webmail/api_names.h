#pragma once
#include <memory>
#include <string>

#include "webmail/session/web_mail_api_session.h"
namespace ovx {

// Whoever answers the name, for a visitor or inside a session. A name that nobody has gets the empty envelope.
std::unique_ptr<HTTPApi> createWebMailApi(const WebMailContext& context, std::string name, WebMailSessionData* session);

}  // namespace ovx
