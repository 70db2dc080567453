#pragma once
#include <string>
#include <string_view>
namespace ovx::platform {

// Decodes text of a numbered code page into UTF-8. Never fails: bytes that mean nothing become U+FFFD. False when the
// code page is not known here, and `out` is untouched.
bool decodeCodePage(unsigned codePage, std::string_view bytes, std::string& out);

}  // namespace ovx::platform
