#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Bytes as hexadecimal digits, and back.
std::string byteToHex(unsigned char byte);  // two upper-case digits
std::string bytesToHex(std::string_view bytes);
std::string hexToBytes(std::string_view hex);  // lenient: what is no digit counts as 0
// Replaces each escape character that two hexadecimal digits follow by their byte ("=" in quoted-printable, "%" in
// addresses of the web); answers how many. A decoded 0 becomes "#" in texts and stays 0 in binary content.
int decodeEscapedHex(std::string& text, char escape, bool binary = false);

}  // namespace ovx
