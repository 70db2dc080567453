#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/clock.h"
namespace ovx {

// "Fri, 05 Jan 2024 09:08:07 +0100", the same without the zone, or in short "Jan 05 09:08". The zone is the one in
// force at that time.
std::string formatRfc822Date(const platform::CalendarTime& time, bool full, bool withZone);
std::string formatFileTimeRfc822(platform::FileTime time, bool full, bool toLocal, bool withZone);
std::string currentDateRfc822(bool full, bool withZone);
std::string currentHttpDate();                      // GMT
std::int64_t toUnixTime(platform::FileTime time);   // in seconds, for pages that show it where their reader is
std::string timeZoneOffsetText(int offsetMinutes);  // "+0530"; "-0000" for none

// 14 digits of local time, year to second.
std::string formatTimeStamp(const platform::CalendarTime& time);
std::string currentTimeStamp();
std::string currentDateStamp();  // the first 8
std::string fileTimeToTimeStamp(platform::FileTime time, bool toLocal);
std::optional<platform::CalendarTime> parseTimeStamp(std::string_view text);
std::optional<platform::FileTime> timeStampToFileTime(std::string_view text, bool textIsLocal);

// Dates as mail clients write them: "5-Jan-2024", "Fri, 5 Jan 2024"; with time "17-Jul-1996 02:44:25 -0700".
struct DayMonthYear {
    int year = -1, month = -1, day = -1;
    auto operator<=>(const DayMonthYear&) const = default;
};
std::optional<DayMonthYear> parseDayMonthYear(std::string_view text);
// The zone is applied when the text has one; else it is local time.
std::optional<platform::FileTime> parseDateTime(std::string_view text);
// False when either text is no date.
bool isDateAfter(std::string_view a, std::string_view b);
bool isDateBefore(std::string_view a, std::string_view b);
bool isSameDate(std::string_view a, std::string_view b);
[[nodiscard]] bool setFileTimeFromText(std::string_view file, std::string_view dateText);

}  // namespace ovx
