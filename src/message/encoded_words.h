#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Replaces the encoded words of a header text ("=?charset?B?...?=") by what they say, in UTF-8. True when there was
// one.
bool decodeEncodedWords(std::string& text);

// The value of a header field so that it decodes to this text without its control characters. What is plain stays as it
// is. In a field of addresses nothing but the names is encoded. Words that are encoded already are taken for what they
// say.
std::string encodeHeaderValue(std::string_view fieldName, std::string value);

}  // namespace ovx
