#pragma once
#include <string>
#include <string_view>

#include "message/email.h"
namespace ovx {

// The pieces that every composed part is made of.

// name="value", whatever the value holds.
std::string quotedParameter(std::string_view name, std::string_view value);
// The parameter that names a file, "name" or "filename". What is not ASCII stands in encoded words in the one and in
// the standard's extended form in the other, so that old and new mail programs find one that they read.
std::string fileNameParameter(std::string_view name, std::string_view fileName);
std::string makeMessageId(std::string_view host);  // with its angle brackets
std::string makeBoundary();                        // between the parts of a multipart body; no text has it
// The whole text in lines of quoted-printable, then an empty line.
[[nodiscard]] bool writeQuotedPrintable(std::string_view text, Email& to);
// The whole text wrapped at column 76.
[[nodiscard]] bool writeWrapped(std::string_view text, Email& to);

}  // namespace ovx
