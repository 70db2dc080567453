#pragma once
#include <string_view>

#include "message/email.h"
namespace ovx {

// Writes the bytes of a file into a message as Base64 lines. False when the file cannot be read or the message takes no
// more; lines that are written stay.
[[nodiscard]] bool encodeFileToEmail(std::string_view path, Email& email);

}  // namespace ovx
