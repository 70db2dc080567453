#include "core/text/charsets.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstring>

#include "platform/ascii.h"
#include "platform/code_pages.h"

namespace ovx {
namespace {
constexpr unsigned utf8 = 65001, usAscii = 20127, windowsWestern = 1252, latin1 = 28591;

struct CharsetName {
    std::string_view name;
    unsigned codePage;
};
// clang-format off
constexpr CharsetName charsetNames[] = {
    {"utf-8", utf8}, {"utf8", utf8},
    {"us-ascii", usAscii}, {"ascii", usAscii}, {"ansi_x3.4-1968", usAscii}, {"iso646-us", usAscii},
    {"latin1", 28591}, {"l1", 28591}, {"cp819", 28591},
    {"latin2", 28592}, {"latin5", 28599}, {"latin9", 28605},
    {"shift_jis", 932}, {"shift-jis", 932}, {"sjis", 932}, {"ms_kanji", 932},
    {"windows-31j", 932}, {"x-sjis", 932}, {"x-gbk", 936},
    {"euc-jp", 20932}, {"iso-2022-jp", 50220}, {"csiso2022jp", 50220},
    {"gb2312", 936}, {"gbk", 936}, {"gb_2312-80", 936}, {"csgb2312", 936}, {"gb18030", 54936},
    {"big5", 950}, {"big-5", 950}, {"csbig5", 950}, {"big5-hkscs", 950},
    {"eucgb2312_cn", 936}, {"big5_tw", 950},  // as Python's library calls them in headers
    {"euc-kr", 949}, {"ks_c_5601-1987", 949}, {"korean", 949},
    {"koi8-r", 20866}, {"koi8-u", 21866}, {"tis-620", 874},
};
// clang-format on

unsigned leadingNumber(std::string_view text) {
    unsigned number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Of the character at the start of a text; 0 when it is none.
std::size_t utf8Length(std::string_view text) {
    const auto at = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned lead = at(0);
    if (lead < 0x80) return 1;
    const std::size_t length = lead >= 0xC2 && lead <= 0xDF   ? 2
                               : (lead & 0xF0) == 0xE0        ? 3
                               : lead >= 0xF0 && lead <= 0xF4 ? 4
                                                              : 0;
    if (length == 0 || text.size() < length) return 0;
    // The second byte's range keeps out overlong forms, surrogates and what lies beyond U+10FFFF.
    const unsigned lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    const unsigned highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    if (at(1) < lowest || at(1) > highest) return 0;
    for (std::size_t i = 2; i < length; ++i)
        if ((at(i) & 0xC0) != 0x80) return 0;
    return length;
}
// Where the first byte stands that belongs to no character; the text's size when there is none.
std::size_t findBrokenUtf8(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
        std::uint64_t eight;
        if (text.size() - at >= 8 && (std::memcpy(&eight, text.data() + at, 8), (eight & 0x8080808080808080u) == 0)) {
            at += 8;
            continue;
        }
        const std::size_t length = utf8Length(text.substr(at));
        if (length == 0) return at;
        at += length;
    }
    return text.size();
}
// A character that was cut off is broken once, whatever is left of it.
std::size_t brokenLength(std::string_view text) {
    std::size_t length = 1;
    while (length < std::min<std::size_t>(text.size(), 3) && (text[length] & 0xC0) == 0x80) ++length;
    return length;
}
// In a text of another charset hardly any character happens to be one of UTF-8.
bool isMostlyUtf8(std::string_view text) {
    std::size_t whole = 0, broken = 0;
    while (!text.empty()) {
        const std::size_t length = utf8Length(text);
        whole += length > 1;
        broken += length == 0;
        text.remove_prefix(length > 0 ? length : brokenLength(text));
    }
    return whole >= broken;
}
}  // namespace

unsigned charsetToCodePage(std::string_view charset) {
    std::string name;
    for (const char c : charset)
        if (std::string_view("\t\n\r \"'").find(c) == std::string_view::npos) name += lowerAscii(c);

    for (const auto& known : charsetNames)
        if (name == known.name) return known.codePage;
    const std::string_view rest = name;
    if (rest.starts_with("windows-")) return leadingNumber(rest.substr(8));
    if (rest.starts_with("cp")) return leadingNumber(rest.substr(2));
    for (const std::string_view start : {"iso-8859-", "iso8859-", "iso_8859-"}) {
        const unsigned part = rest.starts_with(start) ? leadingNumber(rest.substr(start.size())) : 0;
        if (part >= 1 && part <= 16) return 28590 + part;
    }
    return 0;
}

bool isKnownCharset(std::string_view charset) {
    const unsigned codePage = charsetToCodePage(charset);
    std::string nothing;
    return codePage == usAscii || codePage == utf8 ||
           (codePage != 0 && platform::decodeCodePage(codePage, {}, nothing));
}

bool convertCharsetToUtf8(std::string& text, std::string_view charset) {
    const unsigned codePage = charsetToCodePage(charset);
    if (text.empty() || codePage == 0 || codePage == usAscii || codePage == utf8) return false;
    std::string converted;
    // Under that name come the quotes, dashes and euros of Windows, and mail programs show them.
    if (!platform::decodeCodePage(codePage == latin1 ? windowsWestern : codePage, text, converted)) return false;
    text = std::move(converted);
    return true;
}

void makeUtf8(std::string& text, std::string_view charset) {
    if (!convertCharsetToUtf8(text, charset)) (void)ensureUtf8(text);
}

bool isValidUtf8(std::string_view text) { return findBrokenUtf8(text) == text.size(); }

bool ensureUtf8(std::string& text) {
    if (isValidUtf8(text)) return false;
    if (!isMostlyUtf8(text)) {
        std::string converted;
        platform::decodeCodePage(windowsWestern, text, converted);
        text = std::move(converted);
        return true;
    }
    std::string out;
    for (std::string_view rest = text; !rest.empty();) {
        const std::size_t broken = findBrokenUtf8(rest);
        out += rest.substr(0, broken);
        rest.remove_prefix(broken);
        if (rest.empty()) break;
        out += "\xEF\xBF\xBD";  // U+FFFD
        rest.remove_prefix(brokenLength(rest));
    }
    text = std::move(out);
    return true;
}

std::string toUtf8(std::string_view text) {
    std::string copy(text);
    ensureUtf8(copy);
    return copy;
}

}  // namespace ovx
