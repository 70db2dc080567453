#pragma once
#include "store/account_control.h"
namespace ovx {

// Opens the file of a stored message with whatever is to read it, a `MessageLines` for example. The file's name holds
// the message's flags, so it can change at any moment. False when the message is gone or cannot be read.
template <class Reader>
[[nodiscard]] bool openStoredMessage(AccountControl& account, const MailState& mail, Reader& reader) {
    return reader.open(mail.getPath()) || reader.open(account.findMailFile(mail)) ||
           reader.open(account.findMailFile(mail));
}

}  // namespace ovx
