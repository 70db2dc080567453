#pragma once
#include <string>
#include <string_view>

#include "message/email.h"
namespace ovx {

// The pieces that every composed part is made of.

// name="value", whatever the value holds.
std::string quotedParameter(std::string_view name, std::string_view value);
std::string makeBoundary();  // between the parts of a multipart body; no text has it
// The whole text in lines of quoted-printable, then an empty line.
[[nodiscard]] bool writeQuotedPrintable(std::string_view text, Email& to);
// The whole text wrapped at column 76.
[[nodiscard]] bool writeWrapped(std::string_view text, Email& to);

}  // namespace ovx
