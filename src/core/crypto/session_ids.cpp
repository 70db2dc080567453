#include "core/crypto/session_ids.h"

#include "core/crypto/random_text.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
namespace ovx {
namespace {

constexpr std::size_t randomLength = 36, timeLength = 14;

bool isTimeStamp(std::string_view digits) {
    const auto time = digits.starts_with("20") ? parseTimeStamp(digits) : std::nullopt;
    return time && time->month >= 1 && time->month <= 12 && time->day >= 1 && time->day <= 31 && time->hour < 24 &&
           time->minute < 60 && time->second < 60;
}

}  // namespace

std::string makeSessionId() { return randomAlnum(randomLength) + currentTimeStamp(); }

// In one pass, and also where taking one away puts another together.
void removeSessionIds(std::string& text) {
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    const auto isLetter = [](char c) { return lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z'; };
    std::size_t end = 0, word = 0, digits = 0;  // of what stays; the letters and digits, and the digits, that end it
    for (const char c : text) {
        text[end++] = c;
        digits = isDigit(c) ? digits + 1 : 0;
        word = digits > 0 || isLetter(c) ? word + 1 : 0;
        if (digits < timeLength || word < randomLength + timeLength ||
            !isTimeStamp({text.data() + end - timeLength, timeLength}))
            continue;
        end -= randomLength + timeLength;
        word -= randomLength + timeLength;
        for (digits = 0; digits < word && isDigit(text[end - digits - 1]);) ++digits;
    }
    text.resize(end);
}

}  // namespace ovx
