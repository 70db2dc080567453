#pragma once
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/clock.h"
namespace ovx {

// A moment on a calendar, in milliseconds since 1 January of year 1, where every fourth year is a leap year. It knows
// no time zone: settings and state files hold local time. Zero means "no date". Raw counts stand in stored files.
class DateTime {
public:
    DateTime() = default;
    static DateTime now();  // local
    static DateTime fromCalendar(const platform::CalendarTime& time);
    static DateTime fromFileTime(platform::FileTime time, bool toLocal = true);
    static DateTime fromText(std::string_view digits);  // 14 digits, year to second; else zero
    static DateTime fromCount(std::int64_t milliseconds);

    bool isZero() const { return count_ == 0; }
    std::int64_t count() const { return count_; }
    platform::CalendarTime toCalendar() const;
    std::string toText() const;  // the 14 digits; empty beyond year 9999
    std::string toRfc822Text(bool full, bool withZone) const;

    int year() const;
    int month() const;
    int dayOfMonth() const;
    int hour() const;
    int minute() const;
    int second() const;
    int dayOfWeek() const;  // 0 is Sunday

    auto operator<=>(const DateTime&) const = default;
    // Whole units between the two, whichever is later.
    std::int64_t diffDays(DateTime other) const;
    std::int64_t diffHours(DateTime other) const;
    std::int64_t diffMinutes(DateTime other) const;
    std::int64_t diffSeconds(DateTime other) const;

    DateTime& addDays(std::int64_t n);
    DateTime& addHours(std::int64_t n);
    DateTime& addMinutes(std::int64_t n);
    DateTime& addSeconds(std::int64_t n);
    DateTime& addMilliseconds(std::int64_t n);

private:
    std::int64_t count_ = 0;
};

std::string formatDurationSince(DateTime a, DateTime b);  // "3 Days 01:02:03"

}  // namespace ovx
