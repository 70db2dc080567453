#include "http/url_text.h"

#include "core/text/hex.h"
#include "core/text/strings.h"
namespace ovx {

std::string decodeFormText(std::string_view text) {
    std::string out(text);
    replaceChar(out, '+', ' ');
    decodeEscapedHex(out, '%');
    return out;
}

std::string decodePathText(std::string_view text) {
    std::string out(text);
    decodeEscapedHex(out, '%');
    replaceChar(out, '\r', '#');
    replaceChar(out, '\n', '#');
    return out;
}

}  // namespace ovx
