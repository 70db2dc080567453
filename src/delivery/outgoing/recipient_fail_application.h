#pragma once
#include "address/email_address.h"
#include "records/delivery/out_mail_settings.h"
namespace ovx {

// Starts the administrator's program, when the settings name one, for a recipient whom the queue has given up. Nothing
// waits for it.
void runRecipientFailApplication(const OutMailSettings& settings, const EmailAddress& recipient);

}  // namespace ovx
