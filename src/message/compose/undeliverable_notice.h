#pragma once
#include <string_view>

#include "core/catalogue/message_store.h"
#include "message/email.h"
#include "records/server/mail_server_settings.h"
namespace ovx {

// Tells a message's sender that it did not reach somebody. `recipients` is one line for each, "ADDRESS - REASON" with
// its line end. Null when the message has no sender, and when no notice can be made.
EmailPtr composeUndeliverableNotice(const Email& mail, std::string_view recipients, const MailServerSettings& settings,
                                    const MessageStore& texts);
// The same with the message itself, for whom nobody else will tell of it. Null when it cannot be made now.
EmailPtr composeForAdministrator(const Email& mail, std::string_view recipients, const MailServerSettings& settings,
                                 const MessageStore& texts);

}  // namespace ovx
