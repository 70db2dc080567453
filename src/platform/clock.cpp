#include "platform/clock.h"

#include <time.h>

#include <atomic>

#include "platform/descriptor.h"
namespace ovx::platform {
namespace {
constexpr FileTime second = 1'000'000'000, millisecond = 1'000'000;
std::atomic<std::int64_t> shift{0};  // milliseconds

FileTime read(clockid_t clock) {
    timespec t{};
    ::clock_gettime(clock, &t);
    return toFileTime(t) + shift.load(std::memory_order_relaxed) * millisecond;
}
CalendarTime toCalendar(const tm& fields, FileTime time) {
    CalendarTime c;
    c.year = fields.tm_year + 1900, c.month = fields.tm_mon + 1, c.day = fields.tm_mday;
    c.hour = fields.tm_hour, c.minute = fields.tm_min, c.second = fields.tm_sec;
    c.millisecond = int(toTimespec(time).tv_nsec / millisecond);
    c.dayOfWeek = fields.tm_wday;
    c.offsetMinutes = int(fields.tm_gmtoff / 60);
    return c;
}
// Seconds since 1970 as if the fields were UTC; nothing for a date that does not exist or that a FileTime cannot hold.
std::optional<time_t> secondsOf(const CalendarTime& c, tm& fields) {
    const std::chrono::year_month_day day{std::chrono::year(c.year), std::chrono::month(unsigned(c.month)),
                                          std::chrono::day(unsigned(c.day))};
    const bool exists = c.year > 1677 && c.year < 2262 && c.month > 0 && c.day > 0 && day.ok() && c.hour >= 0 &&
                        c.hour < 24 && c.minute >= 0 && c.minute < 60 && c.second >= 0 && c.second < 60 &&
                        c.millisecond >= 0 && c.millisecond < 1000;
    if (!exists) return {};
    fields = {};
    fields.tm_year = c.year - 1900, fields.tm_mon = c.month - 1, fields.tm_mday = c.day;
    fields.tm_hour = c.hour, fields.tm_min = c.minute, fields.tm_sec = c.second;
    fields.tm_isdst = -1;
    return std::chrono::sys_days(day).time_since_epoch().count() * 86400 + c.hour * 3600 + c.minute * 60 + c.second;
}
}  // namespace

FileTime now() { return read(CLOCK_REALTIME); }
std::chrono::milliseconds steadyNow() { return std::chrono::milliseconds(read(CLOCK_MONOTONIC) / millisecond); }
FileTime machineStart() { return read(CLOCK_REALTIME) - read(CLOCK_BOOTTIME); }

CalendarTime toUtc(FileTime time) {
    const time_t seconds = toTimespec(time).tv_sec;
    tm fields{};
    ::gmtime_r(&seconds, &fields);
    return toCalendar(fields, time);
}
CalendarTime toLocal(FileTime time) {
    const time_t seconds = toTimespec(time).tv_sec;
    tm fields{};
    ::localtime_r(&seconds, &fields);
    return toCalendar(fields, time);
}
std::optional<FileTime> fromUtc(const CalendarTime& time) {
    tm fields;
    const auto seconds = secondsOf(time, fields);
    if (!seconds) return {};
    return *seconds * second + time.millisecond * millisecond;
}
std::optional<FileTime> fromLocal(const CalendarTime& time) {
    tm fields;
    if (!secondsOf(time, fields)) return {};
    return ::mktime(&fields) * second + time.millisecond * millisecond;
}

ClockShift::ClockShift(std::chrono::milliseconds ahead) { advance(ahead); }
ClockShift::~ClockShift() { shift -= moved_.count(); }
void ClockShift::advance(std::chrono::milliseconds more) {
    moved_ += more;
    shift += more.count();
}

}  // namespace ovx::platform
