#pragma once
#include "core/catalogue/message_store.h"
#include "delivery/outgoing/out_mail_queue.h"
#include "message/email.h"
#include "records/server/mail_server_settings.h"
namespace ovx {

// What the sender of a queued message is told.
enum class OutMailNotice {
    delay,
    refusal,  // of some, for good, while others still wait
    failure,
    success,
};

// Null when it cannot be made now. The sender must have a valid address.
EmailPtr composeOutMailNotice(OutMailNotice kind, const OutMailStatus& status, const OutMailQueue::Limits& limits,
                              bool attachOriginal, const MailServerSettings& general, const MessageStore& texts);
// The message itself, for the accounts that have sent it on. Null when it cannot be made now.
EmailPtr composeReturnedMail(const OutMailStatus& status);

}  // namespace ovx
