#pragma once
#include <optional>
#include <string>
#include <string_view>
namespace ovx {

// Base64 as mails and logins use it.
std::string base64Encode(std::string_view bytes);  // no line breaks
// Nothing when the length is no multiple of 4. A character outside the alphabet counts as "/".
std::optional<std::string> base64DecodeBytes(std::string_view text);
std::optional<std::string> base64DecodeText(std::string_view text);  // the same, with "#" for each zero byte

// Decodes a stream that comes in pieces; line breaks and blanks in it are skipped.
class Base64Decoder {
public:
    void decodeChunk(std::string_view text, std::string& out);  // appends
    void finish(std::string& out);                              // the last bytes of a text without its "="

private:
    char group_[4] = {};
    int count_ = 0;
};

}  // namespace ovx
