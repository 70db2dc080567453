#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Replaces the encoded words of a header text ("=?charset?B?...?=") by what they say, in UTF-8. True when there was
// one.
bool decodeEncodedWords(std::string& text);

// The first encoded word whose charset is not known here, as it stands in the text. Empty when there is none.
std::string_view findUndecodableWord(std::string_view text);

}  // namespace ovx
