#pragma once
#include <string>

#include "core/catalogue/message_store.h"
#include "message/email.h"
#include "records/store/auto_responses.h"
namespace ovx {

// The mails that an account writes about one that came in.
struct AccountNotices {
    const MessageStore& texts;
    EmailAddress account, admin;
    std::string primaryDomain;

    // Tells the owner that a message was too large or found the account full; null for other reasons. Null as the
    // message is one that lies on another server still.
    EmailPtr buildLimitNotice(MessageId reason, const Email* refused) const;
    EmailPtr buildAutoResponse(const AutoResponses& settings, const Email& received) const;
};

}  // namespace ovx
