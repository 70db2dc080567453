#pragma once
#include "webmail/session/open_message.h"
namespace ovx {

enum class ReceiptStep { none, ask, send };  // what showing the message calls for
ReceiptStep receiptStepFor(WebMailApiSession& api, const OpenMessage& message);

// Tells the sender that the message was shown: once, whoever else does it at this moment. It is a mail like others that
// its reader sends. Answers the error for the page.
std::string_view sendReadReceipt(WebMailApiSession& api, const OpenMessage& message, bool manual);

}  // namespace ovx
