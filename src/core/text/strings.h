#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ascii.h"

// Texts are bytes here: no function knows of character sets, and only A to Z fold. Blanks are spaces and tabs.
namespace ovx {

bool startsWithNoCase(std::string_view text, std::string_view prefix);
bool endsWithNoCase(std::string_view text, std::string_view suffix);
std::size_t findTextNoCase(std::string_view text, std::string_view part, std::size_t from = 0);  // npos: nowhere
bool containsText(std::string_view text, std::string_view part);  // false for an empty part
bool containsTextNoCase(std::string_view text, std::string_view part);
bool listContainsNoCase(const std::vector<std::string>& list, std::string_view text);
// "*" stands for any run of bytes; letter case does not count. Linear in the text for each piece of the pattern.
bool matchWildcard(std::string_view text, std::string_view pattern);

std::string toLowerCase(std::string_view text);
std::string toUpperCase(std::string_view text);
std::string_view trimLeft(std::string_view text);
std::string_view trimRight(std::string_view text);
std::string_view trim(std::string_view text);
constexpr bool isBlankChar(char c) { return c == ' ' || c == '\t'; }
constexpr bool isBlankOrLineEnd(char c) { return isBlankChar(c) || c == '\r' || c == '\n'; }
constexpr bool startsWithBlank(std::string_view text) { return !text.empty() && isBlankChar(text.front()); }
bool isBlank(std::string_view text);  // empty or only blanks

// Each answers how many it replaced; a replacement is not searched again.
int replaceAll(std::string& text, std::string_view find, std::string_view with);
int replaceAllNoCase(std::string& text, std::string_view find, std::string_view with);
int replaceChar(std::string& text, char from, char to);
std::string stripCarriageReturns(std::string_view text);

// Control characters of strangers never reach a header, a log line or a command.
std::string withoutLineBreaks(std::string_view text);          // CR, LF and NUL are dropped
std::string controlCharactersToBlanks(std::string_view text);  // bytes below 32 and 127, one for one

std::vector<std::string> splitString(std::string_view text, char separator);  // empty pieces are dropped
// The text between the first `open` and the next `close` after it; false when there is none.
bool extractBetween(std::string_view text, char open, char close, std::string_view& out);
// Cut to `most` bytes at the most, never inside a UTF-8 character.
std::string_view truncateString(std::string_view text, std::size_t most);

constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isAllDigits(std::string_view text);  // true for an empty text
bool isHexDigit(char c);
bool containsNonAscii(std::string_view text);
bool isTextChar(char c);  // 0x20 to 0x7F and the tab

struct AllowedChars {
    bool upper = true, lower = true, digits = true;
    std::string_view extra = {};
};
int countInvalidChars(std::string_view text, const AllowedChars& allowed);
// Letters, digits and those marks alone; not empty.
bool isMadeOf(std::string_view text, std::string_view marks);
int removeInvalidChars(std::string& text, const AllowedChars& allowed);

// Decimal, with zeros in front up to `minDigits` (48 at the most).
std::string intToString(std::int64_t value, int minDigits = 0);
std::string uintToString(std::uint64_t value, int minDigits = 0);
std::string floatToString(double value, int decimals = -1);  // -1: six
// The number at the start of a text, after blanks and a sign; 0 when there is none, the type's limit when it is too
// large. With `digitsOnly`, 0 unless every byte is a digit.
std::uint32_t textToULong(std::string_view text, bool digitsOnly = false);
std::int64_t textToInt64(std::string_view text, bool digitsOnly = false);
int textToInt(std::string_view text);

}  // namespace ovx
