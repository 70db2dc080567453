#include "core/text/hex.h"

#include "core/text/strings.h"

namespace ovx {
namespace {

int digitValue(char c) {
    if (!isHexDigit(c)) return 0;
    return isDigit(c) ? c - '0' : lowerAscii(c) - 'a' + 10;
}
char pairValue(char high, char low) { return char(digitValue(high) * 16 + digitValue(low)); }

void appendHex(std::string& out, unsigned char byte) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    out += digits[byte >> 4];
    out += digits[byte & 15];
}

}  // namespace

std::string byteToHex(unsigned char byte) {
    std::string out;
    appendHex(out, byte);
    return out;
}
std::string bytesToHex(std::string_view bytes) {
    std::string out;
    out.reserve(bytes.size() * 2);
    for (const char c : bytes) appendHex(out, static_cast<unsigned char>(c));
    return out;
}
std::string hexToBytes(std::string_view hex) {
    std::string out;
    out.reserve((hex.size() + 1) / 2);
    for (std::size_t i = 0; i < hex.size(); i += 2) out += pairValue(hex[i], i + 1 < hex.size() ? hex[i + 1] : '0');
    return out;
}

int decodeEscapedHex(std::string& text, char escape, bool binary) {
    int count = 0;
    std::size_t to = 0;
    for (std::size_t from = 0; from < text.size();) {
        if (text[from] != escape || text.size() - from < 3) {
            text[to++] = text[from++];
        } else if (isHexDigit(text[from + 1]) && isHexDigit(text[from + 2])) {
            const char c = pairValue(text[from + 1], text[from + 2]);
            text[to++] = c == '\0' && !binary ? '#' : c;
            from += 3;
            ++count;
        } else {
            // The two bytes behind a wrong escape are copied with it and start none of their own.
            for (int i = 0; i < 3; ++i) text[to++] = text[from++];
        }
    }
    text.resize(to);
    return count;
}

}  // namespace ovx
