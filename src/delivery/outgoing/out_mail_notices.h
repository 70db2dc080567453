#pragma once
#include "core/catalogue/message_store.h"
#include "delivery/outgoing/out_mail_queue.h"
#include "message/email.h"
#include "records/server/mail_server_settings.h"
namespace ovx {

// What the sender of a queued message is told.
enum class OutMailNotice {
    delay,
    failure,
    keepsake,  // the failure, to the administrator, with the message
    success,
};

// `failed` are those who do not have it. Null when it cannot be made now. The sender must have a valid address.
EmailPtr composeOutMailNotice(OutMailNotice kind, const QueuedMail& mail,
                              const std::vector<QueuedMail::Waiting>& failed, const OutMailQueue::Limits& limits,
                              bool attachOriginal, const MailServerSettings& general, const MessageStore& texts);
// The message itself, for those who sent it on to these recipients. Null when it cannot be made now.
EmailPtr composeReturnedMail(const QueuedMail& mail, const std::vector<Recipient>& recipients);
// The message itself, for these recipients, whose mailboxes are here by now.
EmailPtr composeLocalMail(const QueuedMail& mail, std::vector<Recipient> recipients);

}  // namespace ovx
