#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "message/mail_reader.h"
namespace ovx {

// Whether a part holds words for people, as the message itself or in a file.
bool isTextPart(const MailReader& message, int part);
// A text part in UTF-8, of `most` bytes at the most. Nothing when it cannot be read.
std::optional<std::string> readPartText(const MailReader& message, int part, std::size_t most = SIZE_MAX);

}  // namespace ovx
