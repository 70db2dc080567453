#include "core/time/date_time.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "core/text/strings.h"
#include "core/time/mail_dates.h"

namespace ovx {
namespace {

constexpr std::int64_t msPerSecond = 1000, msPerMinute = 60 * msPerSecond, msPerHour = 60 * msPerMinute,
                       msPerDay = 24 * msPerHour;
constexpr std::int64_t daysPerFourYears = 1461;

// The days of a year before each month.
constexpr std::array<int, 13> commonYear{0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365};
constexpr std::array<int, 13> leapYear{0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335, 366};
const std::array<int, 13>& daysBeforeMonth(int year) { return year % 4 == 0 ? leapYear : commonYear; }

}  // namespace

DateTime DateTime::now() { return fromFileTime(platform::now()); }
DateTime DateTime::fromFileTime(platform::FileTime time, bool toLocal) {
    return fromCalendar(toLocal ? platform::toLocal(time) : platform::toUtc(time));
}
DateTime DateTime::fromCount(std::int64_t milliseconds) {
    DateTime out;
    out.count_ = milliseconds;
    return out;
}
DateTime DateTime::fromCalendar(const platform::CalendarTime& t) {
    std::int64_t days = (t.year - 1) / 4 * daysPerFourYears + (t.year - 1) % 4 * 365 + t.day - 1;
    if (t.month >= 1 && t.month <= 12) days += daysBeforeMonth(t.year)[std::size_t(t.month - 1)];
    return fromCount(days * msPerDay + t.hour * msPerHour + t.minute * msPerMinute + t.second * msPerSecond +
                     t.millisecond);
}
DateTime DateTime::fromText(std::string_view digits) {
    const auto time = digits.size() == 14 ? parseTimeStamp(digits) : std::nullopt;
    return time ? fromCalendar(*time) : DateTime();
}

platform::CalendarTime DateTime::toCalendar() const {
    const std::int64_t days = count_ / msPerDay;
    const std::int64_t dayInBlock = days % daysPerFourYears;
    const std::int64_t yearInBlock = std::min<std::int64_t>(dayInBlock / 365, 3);
    const int dayOfYear = int(dayInBlock - yearInBlock * 365);

    platform::CalendarTime time;
    time.year = int(days / daysPerFourYears * 4 + yearInBlock + 1);
    const auto& before = daysBeforeMonth(time.year);
    time.month = int(std::upper_bound(before.begin(), before.end() - 1, dayOfYear) - before.begin());
    time.day = dayOfYear - before[std::size_t(std::max(time.month - 1, 0))] + 1;
    time.hour = int(count_ % msPerDay / msPerHour);
    time.minute = int(count_ % msPerHour / msPerMinute);
    time.second = int(count_ % msPerMinute / msPerSecond);
    time.millisecond = int(count_ % msPerSecond);
    time.dayOfWeek = int(days % 7);
    return time;
}
std::string DateTime::toText() const {
    const auto time = toCalendar();
    std::string out = intToString(time.year, 4);
    for (const int field : {time.month, time.day, time.hour, time.minute, time.second}) out += intToString(field, 2);
    return out.size() == 14 ? out : std::string();
}
std::string DateTime::toRfc822Text(bool full, bool withZone) const {
    auto time = toCalendar();
    if (withZone)
        time.offsetMinutes = platform::toLocal(platform::fromLocal(time).value_or(platform::now())).offsetMinutes;
    return formatRfc822Date(time, full, withZone);
}

int DateTime::year() const { return toCalendar().year; }
int DateTime::month() const { return toCalendar().month; }
int DateTime::dayOfMonth() const { return toCalendar().day; }
int DateTime::hour() const { return toCalendar().hour; }
int DateTime::minute() const { return toCalendar().minute; }
int DateTime::second() const { return toCalendar().second; }
int DateTime::dayOfWeek() const { return toCalendar().dayOfWeek; }

std::int64_t DateTime::diffDays(DateTime other) const { return std::abs((count_ - other.count_) / msPerDay); }
std::int64_t DateTime::diffHours(DateTime other) const { return std::abs((count_ - other.count_) / msPerHour); }
std::int64_t DateTime::diffMinutes(DateTime other) const { return std::abs((count_ - other.count_) / msPerMinute); }
std::int64_t DateTime::diffSeconds(DateTime other) const { return std::abs((count_ - other.count_) / msPerSecond); }

DateTime& DateTime::addDays(std::int64_t n) { return addMilliseconds(n * msPerDay); }
DateTime& DateTime::addHours(std::int64_t n) { return addMilliseconds(n * msPerHour); }
DateTime& DateTime::addMinutes(std::int64_t n) { return addMilliseconds(n * msPerMinute); }
DateTime& DateTime::addSeconds(std::int64_t n) { return addMilliseconds(n * msPerSecond); }
DateTime& DateTime::addMilliseconds(std::int64_t n) {
    count_ += n;
    return *this;
}

std::string formatDurationSince(DateTime a, DateTime b) {
    const std::int64_t seconds = a.diffSeconds(b), days = seconds / 86400;
    std::string out;
    if (days > 0) out = intToString(days) + (days == 1 ? " Day " : " Days ");
    return out + intToString(seconds / 3600 % 24, 2) + ':' + intToString(seconds / 60 % 60, 2) + ':' +
           intToString(seconds % 60, 2);
}

}  // namespace ovx
