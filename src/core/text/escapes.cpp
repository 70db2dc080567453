#include "core/text/escapes.h"

#include "core/text/hex.h"
#include "core/text/strings.h"

namespace ovx {

std::string htmlEscape(std::string_view text) {
    std::string out;
    out.reserve(text.size() + 4096);  // most mails then need no second piece of memory
    for (const char c : text) {
        switch (c) {
            case '"': out += "&quot;"; break;
            case '&': out += "&amp;"; break;
            case '<': out += "&lt;"; break;
            case '>': out += "&gt;"; break;
            default: out += c;
        }
    }
    return out;
}

std::string urlEscape(std::string_view text) {
    std::string out;
    out.reserve(text.size() + 20);
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        const bool stays =
            byte >= 0x80 || c == '.' || c == '/' || isDigit(c) || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z');
        out += stays ? std::string(1, c) : '%' + byteToHex(byte);
    }
    return out;
}

}  // namespace ovx
