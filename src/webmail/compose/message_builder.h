#pragma once
#include "webmail/compose/web_mail_compose.h"
namespace ovx {

struct BuiltMessage {
    Result<EmailPtr> mail;
    // Why it failed, when that is up to what was written: the account may write only to local addresses, or not as
    // somebody of another domain here.
    enum class Refusal { none, externalRecipient, sender } refusal = Refusal::none;
};

// Makes the message of what was written, within the account's rights and the limit on recipients, with the footer of
// the settings. Pictures that its HTML shows become parts of it. A draft needs no recipient and may have any.
enum class BuildFor { sending, draft };
BuiltMessage buildMessage(WebMailApiSession& api, const WebMailCompose& compose, ComposeFields fields,
                          BuildFor purpose);

}  // namespace ovx
