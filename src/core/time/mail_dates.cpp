#include "core/time/mail_dates.h"

#include <array>
#include <cstdlib>

#include "core/text/strings.h"

namespace ovx {
namespace {

constexpr std::array<std::string_view, 7> weekdays{"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr std::array<std::string_view, 12> months{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                  "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

template <class Names>
std::string nameAt(const Names& names, int index) {
    return index >= 0 && index < int(names.size()) ? std::string(names[std::size_t(index)]) : std::string();
}
platform::CalendarTime calendar(platform::FileTime time, bool toLocal) {
    return toLocal ? platform::toLocal(time) : platform::toUtc(time);
}

// The words of a date text, from its first digit on. What stands in front (a weekday, blanks) does not count.
class DateWords {
public:
    DateWords(std::string_view text, std::string_view separators) : rest_(text), separators_(separators) {
        rest_.remove_prefix(std::min(rest_.find_first_of("0123456789"), rest_.size()));
    }
    std::string_view next() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(separators_), rest_.size()));
        const auto word = rest_.substr(0, rest_.find_first_of(separators_));
        rest_.remove_prefix(word.size());
        return word;
    }
    // A number within its limits.
    bool next(int& out, unsigned lowest, unsigned highest) {
        const auto word = next();
        const std::uint32_t value = textToULong(word, true);
        out = int(value);
        return !word.empty() && isAllDigits(word) && value >= lowest && value <= highest;
    }
    bool nextMonth(int& out) {
        const auto word = next();
        for (std::size_t i = 0; i < months.size(); ++i)
            if (equalsNoCase(months[i], word)) return out = int(i) + 1, true;
        return false;
    }
    std::string_view rest() const { return rest_; }

private:
    std::string_view rest_, separators_;
};

constexpr unsigned lastYear = 30827;

// Minutes east of UTC, when the text begins with a zone.
std::optional<int> parseZone(std::string_view text) {
    text = trimLeft(text);
    if (text.size() >= 5 && (text[0] == '+' || text[0] == '-') && isAllDigits(text.substr(1, 4))) {
        const int minutes = textToInt(text.substr(1, 2)) * 60 + textToInt(text.substr(3, 2));
        return text[0] == '-' ? -minutes : minutes;
    }
    for (const std::string_view utc : {"GMT", "UTC", "UT", "Z"})
        if (equalsNoCase(text.substr(0, text.find_first_of(" \t(")), utc)) return 0;
    return {};
}

}  // namespace

std::string timeZoneOffsetText(int offsetMinutes) {
    const int size = std::abs(offsetMinutes);
    return (offsetMinutes > 0 ? "+" : "-") + intToString(size / 60, 2) + intToString(size % 60, 2);
}

std::string formatRfc822Date(const platform::CalendarTime& t, bool full, bool withZone) {
    const std::string minutes = intToString(t.hour, 2) + ':' + intToString(t.minute, 2);
    const std::string month = nameAt(months, t.month - 1), day = intToString(t.day, 2);
    if (!full) return month + ' ' + day + ' ' + minutes;
    const std::string out = nameAt(weekdays, t.dayOfWeek) + ", " + day + ' ' + month + ' ' + intToString(t.year, 2) +
                            ' ' + minutes + ':' + intToString(t.second, 2);
    return withZone ? out + ' ' + timeZoneOffsetText(t.offsetMinutes) : out;
}
std::string formatFileTimeRfc822(platform::FileTime time, bool full, bool toLocal, bool withZone) {
    return formatRfc822Date(calendar(time, toLocal), full, withZone);
}
std::string currentDateRfc822(bool full, bool withZone) {
    return formatFileTimeRfc822(platform::now(), full, true, withZone);
}
std::int64_t toUnixTime(platform::FileTime time) { return time / 1'000'000'000; }
std::string currentHttpDate() { return formatFileTimeRfc822(platform::now(), true, false, false) + " GMT"; }

std::string formatTimeStamp(const platform::CalendarTime& t) {
    std::string out = intToString(t.year);
    bool good = t.year <= 9999;
    for (const int field : {t.month, t.day, t.hour, t.minute, t.second}) {
        out += intToString(field, 2);
        good = good && field < 100;
    }
    return good ? out : "19000101000000";
}
std::string currentTimeStamp() { return fileTimeToTimeStamp(platform::now(), true); }
std::string currentDateStamp() { return currentTimeStamp().substr(0, 8); }
std::string fileTimeToTimeStamp(platform::FileTime time, bool toLocal) {
    return formatTimeStamp(calendar(time, toLocal));
}

std::optional<platform::CalendarTime> parseTimeStamp(std::string_view text) {
    if (text.size() < 14) return {};
    const auto field = [&](std::size_t at, std::size_t length) { return textToInt(text.substr(at, length)); };
    platform::CalendarTime time;
    time.year = field(0, 4);
    time.month = field(4, 2);
    time.day = field(6, 2);
    time.hour = field(8, 2);
    time.minute = field(10, 2);
    time.second = field(12, 2);
    return time;
}
std::optional<platform::FileTime> timeStampToFileTime(std::string_view text, bool textIsLocal) {
    const auto time = parseTimeStamp(text);
    if (!time) return {};
    return textIsLocal ? platform::fromLocal(*time) : platform::fromUtc(*time);
}

std::optional<DayMonthYear> parseDayMonthYear(std::string_view text) {
    DateWords words(text, "- ");
    DayMonthYear date;
    if (!words.next(date.day, 1, 31) || !words.nextMonth(date.month) || !words.next(date.year, 1901, lastYear))
        return {};
    return date;
}

std::optional<platform::FileTime> parseDateTime(std::string_view text) {
    DateWords words(text, "- :");
    platform::CalendarTime time;
    if (!words.next(time.day, 1, 31) || !words.nextMonth(time.month) || !words.next(time.year, 1900, lastYear) ||
        !words.next(time.hour, 0, 23) || !words.next(time.minute, 0, 59) || !words.next(time.second, 0, 59))
        return {};
    const auto zone = parseZone(words.rest());
    if (!zone) return platform::fromLocal(time);
    const auto utc = platform::fromUtc(time);
    if (!utc) return {};
    return *utc - *zone * 60 * platform::FileTime(1'000'000'000);
}

bool isDateAfter(std::string_view a, std::string_view b) { return isDateBefore(b, a); }
bool isDateBefore(std::string_view a, std::string_view b) {
    const auto first = parseDayMonthYear(a), second = parseDayMonthYear(b);
    return first && second && *first < *second;
}
bool isSameDate(std::string_view a, std::string_view b) {
    const auto first = parseDayMonthYear(a), second = parseDayMonthYear(b);
    return first && second && *first == *second;
}

bool setFileTimeFromText(std::string_view file, std::string_view dateText) {
    const auto time = parseDateTime(dateText);
    return time && platform::setLastWriteTime(file, *time);
}

}  // namespace ovx
