#include "core/text/strings.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace ovx {
namespace {

constexpr auto npos = std::string_view::npos;

bool isSpaceChar(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

template <class Find>
int replaceEach(std::string& text, std::size_t length, std::string_view with, Find find) {
    std::size_t at = length == 0 ? npos : find(0);
    if (at == npos) return 0;
    std::string out;
    int count = 0;
    std::size_t from = 0;
    for (; at != npos; at = find(from), ++count) {
        out.append(text, from, at - from).append(with);
        from = at + length;
    }
    text = out.append(text, from);
    return count;
}

std::string decimal(std::string_view digits, bool negative, int minDigits) {
    const auto wanted = std::size_t(std::clamp(minDigits, 0, 48));
    std::string out(negative ? "-" : "");
    if (digits.size() < wanted) out.append(wanted - digits.size(), '0');
    return out.append(digits);
}

template <class Number>
Number textToNumber(std::string_view text, bool digitsOnly) {
    if (digitsOnly && !isAllDigits(text)) return 0;
    while (!text.empty() && isSpaceChar(text.front())) text.remove_prefix(1);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    std::uint64_t size = 0;
    if (text.empty() || !isDigit(text.front())) return 0;
    if (std::from_chars(text.data(), text.data() + text.size(), size).ec != std::errc())
        size = std::numeric_limits<std::uint64_t>::max();
    constexpr auto highest = std::uint64_t(std::numeric_limits<Number>::max());
    if (!negative) return Number(std::min(size, highest));
    if constexpr (std::is_unsigned_v<Number>) return 0;
    return size > highest ? std::numeric_limits<Number>::min() : Number(-std::int64_t(size));
}

}  // namespace

bool startsWithNoCase(std::string_view text, std::string_view prefix) {
    return text.size() >= prefix.size() && equalsNoCase(text.substr(0, prefix.size()), prefix);
}
bool endsWithNoCase(std::string_view text, std::string_view suffix) {
    return text.size() >= suffix.size() && equalsNoCase(text.substr(text.size() - suffix.size()), suffix);
}
std::size_t findTextNoCase(std::string_view text, std::string_view part, std::size_t from) {
    if (part.empty()) return npos;
    const char first = lowerAscii(part.front());
    for (std::size_t i = from; i < text.size() && text.size() - i >= part.size(); ++i)
        if (lowerAscii(text[i]) == first && equalsNoCase(text.substr(i, part.size()), part)) return i;
    return npos;
}
bool containsText(std::string_view text, std::string_view part) { return !part.empty() && text.find(part) != npos; }
bool containsTextNoCase(std::string_view text, std::string_view part) { return findTextNoCase(text, part) != npos; }
bool listContainsNoCase(const std::vector<std::string>& list, std::string_view text) {
    return std::any_of(list.begin(), list.end(), [&](const std::string& item) { return equalsNoCase(item, text); });
}

bool matchWildcard(std::string_view text, std::string_view pattern) {
    const auto firstStar = pattern.find('*');
    if (firstStar == npos) return equalsNoCase(text, pattern);
    const auto lastStar = pattern.rfind('*');
    const auto prefix = pattern.substr(0, firstStar), suffix = pattern.substr(lastStar + 1);
    if (text.size() < prefix.size() + suffix.size()) return false;
    if (!startsWithNoCase(text, prefix) || !endsWithNoCase(text, suffix)) return false;

    text = text.substr(prefix.size(), text.size() - prefix.size() - suffix.size());
    for (std::size_t from = firstStar; from < lastStar;) {
        const auto to = pattern.find('*', from + 1);
        const auto piece = pattern.substr(from + 1, to - from - 1);
        from = to;
        if (piece.empty()) continue;
        const auto at = findTextNoCase(text, piece);
        if (at == npos) return false;
        text.remove_prefix(at + piece.size());
    }
    return true;
}

std::string toLowerCase(std::string_view text) {
    std::string out(text);
    std::transform(out.begin(), out.end(), out.begin(), lowerAscii);
    return out;
}
std::string toUpperCase(std::string_view text) {
    std::string out(text);
    std::transform(out.begin(), out.end(), out.begin(), upperAscii);
    return out;
}
std::string_view trimLeft(std::string_view text) {
    while (!text.empty() && isBlankChar(text.front())) text.remove_prefix(1);
    return text;
}
std::string_view trimRight(std::string_view text) {
    while (!text.empty() && isBlankChar(text.back())) text.remove_suffix(1);
    return text;
}
std::string_view trim(std::string_view text) { return trimLeft(trimRight(text)); }
bool isBlank(std::string_view text) { return trimLeft(text).empty(); }

int replaceAll(std::string& text, std::string_view find, std::string_view with) {
    return replaceEach(text, find.size(), with, [&](std::size_t from) { return text.find(find, from); });
}
int replaceAllNoCase(std::string& text, std::string_view find, std::string_view with) {
    return replaceEach(text, find.size(), with, [&](std::size_t from) { return findTextNoCase(text, find, from); });
}
int replaceChar(std::string& text, char from, char to) {
    int count = 0;
    for (char& c : text)
        if (c == from) c = to, ++count;
    return count;
}
std::string stripCarriageReturns(std::string_view text) {
    std::string out(text);
    std::erase(out, '\r');
    return out;
}
std::string withoutLineBreaks(std::string_view text) {
    std::string out(text);
    std::erase_if(out, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
    return out;
}
std::string controlCharactersToBlanks(std::string_view text) {
    std::string out(text);
    std::replace_if(
        out.begin(), out.end(), [](unsigned char c) { return c < 32 || c == 127; }, ' ');
    return out;
}

std::vector<std::string> splitString(std::string_view text, char separator) {
    std::vector<std::string> out;
    while (!text.empty()) {
        const auto piece = text.substr(0, text.find(separator));
        if (!piece.empty()) out.emplace_back(piece);
        text.remove_prefix(std::min(piece.size() + 1, text.size()));
    }
    return out;
}
bool extractBetween(std::string_view text, char open, char close, std::string_view& out) {
    const auto start = text.find(open);
    const auto end = start == npos ? npos : text.find(close, start + 1);
    if (end == npos) return false;
    out = text.substr(start + 1, end - start - 1);
    return true;
}
std::string_view truncateString(std::string_view text, std::size_t most) {
    if (text.size() <= most) return text;
    // Back to the first byte of the character that would be cut. Text that is no UTF-8 has none near and is cut as
    // asked.
    const auto byteAt = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    std::size_t start = most;
    while (start > 0 && most - start < 3 && (byteAt(start) & 0xC0) == 0x80) --start;
    return text.substr(0, byteAt(start) >= 0xC0 ? start : most);
}

bool isAllDigits(std::string_view text) { return std::all_of(text.begin(), text.end(), isDigit); }
bool isHexDigit(char c) { return isDigit(c) || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'f'); }
bool containsNonAscii(std::string_view text) {
    return std::any_of(text.begin(), text.end(), [](unsigned char c) { return c >= 0x80; });
}
bool isTextChar(char c) { return c == '\t' || (c >= 0x20 && static_cast<unsigned char>(c) <= 0x7F); }

namespace {
bool isAllowed(char c, const AllowedChars& allowed) {
    return (allowed.upper && c >= 'A' && c <= 'Z') || (allowed.lower && c >= 'a' && c <= 'z') ||
           (allowed.digits && isDigit(c)) || allowed.extra.find(c) != npos;
}
}  // namespace
int countInvalidChars(std::string_view text, const AllowedChars& allowed) {
    return int(std::count_if(text.begin(), text.end(), [&](char c) { return !isAllowed(c, allowed); }));
}
bool isMadeOf(std::string_view text, std::string_view marks) {
    return !text.empty() && countInvalidChars(text, {.extra = marks}) == 0;
}
int removeInvalidChars(std::string& text, const AllowedChars& allowed) {
    return int(std::erase_if(text, [&](char c) { return !isAllowed(c, allowed); }));
}

std::string intToString(std::int64_t value, int minDigits) {
    const std::string digits = std::to_string(value);
    return value < 0 ? decimal(std::string_view(digits).substr(1), true, minDigits) : decimal(digits, false, minDigits);
}
std::string uintToString(std::uint64_t value, int minDigits) {
    return decimal(std::to_string(value), false, minDigits);
}
std::string floatToString(double value, int decimals) {
    const int precision = decimals == -1 ? 6 : int(std::min(unsigned(decimals), 50u));
    std::string out(std::numeric_limits<double>::max_exponent10 + 55, '\0');
    const auto end = std::to_chars(out.data(), out.data() + out.size(), value, std::chars_format::fixed, precision);
    out.resize(std::size_t(end.ptr - out.data()));
    return out;
}
std::uint32_t textToULong(std::string_view text, bool digitsOnly) {
    return textToNumber<std::uint32_t>(text, digitsOnly);
}
std::int64_t textToInt64(std::string_view text, bool digitsOnly) {
    return textToNumber<std::int64_t>(text, digitsOnly);
}
int textToInt(std::string_view text) { return textToNumber<int>(text, false); }

}  // namespace ovx
