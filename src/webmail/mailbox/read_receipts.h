#pragma once
#include "webmail/session/open_message.h"
namespace ovx {

enum class ReceiptStep { none, ask, send };  // what showing the message calls for
ReceiptStep receiptStepFor(WebMailApiSession& api, const OpenMessage& message);

// Marks the message and tells its sender that it was shown. Only the log says what became of that.
void sendReadReceipt(WebMailApiSession& api, const OpenMessage& message, bool manual);

}  // namespace ovx
