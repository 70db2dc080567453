#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Text inside the system is UTF-8.
unsigned charsetToCodePage(std::string_view charset);  // 0 when unknown
bool isKnownCharset(std::string_view charset);         // its texts can be made UTF-8
// False, and unchanged, when the text is empty or the charset needs no conversion or is unknown.
bool convertCharsetToUtf8(std::string& text, std::string_view charset);
// What a stranger says in that charset. Where he names none that is known, or does not keep to it, as `ensureUtf8`.
void makeUtf8(std::string& text, std::string_view charset);
bool isValidUtf8(std::string_view text);
// Replaces the broken characters of a text that is UTF-8 but for them; takes any other as windows-1252. True when it
// changed something.
bool ensureUtf8(std::string& text);
std::string toUtf8(std::string_view text);

}  // namespace ovx
