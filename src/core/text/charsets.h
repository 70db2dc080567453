#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Text inside the system is UTF-8.
unsigned charsetToCodePage(std::string_view charset);  // 0 when unknown
bool isKnownCharset(std::string_view charset);         // its texts can be made UTF-8
// False, and unchanged, when the text is empty or the charset needs no conversion or is unknown.
bool convertCharsetToUtf8(std::string& text, std::string_view charset);
bool isValidUtf8(std::string_view text);
bool ensureUtf8(std::string& text);  // takes anything else as windows-1252; true when it converted
std::string toUtf8(std::string_view text);

}  // namespace ovx
