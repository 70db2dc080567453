#pragma once
#include "webmail/compose/web_mail_compose.h"
namespace ovx {

struct BuiltMessage {
    Result<EmailPtr> mail;
    bool refusesExternal = false;  // it failed since the account may write only to local addresses
};

// Makes the message of what was written, within the account's rights and the limit on recipients, with the footer of
// the settings. Pictures that its HTML shows become parts of it. A draft needs no recipient and may have any.
enum class BuildFor { sending, draft };
BuiltMessage buildMessage(WebMailApiSession& api, const WebMailCompose& compose, ComposeFields fields,
                          BuildFor purpose);

}  // namespace ovx
