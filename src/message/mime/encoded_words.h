#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Replaces the encoded words of a header text ("=?charset?B?...?=") by what they say, in UTF-8. True when there was
// one.
bool decodeEncodedWords(std::string& text);

}  // namespace ovx
