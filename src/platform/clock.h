#pragma once
#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/files.h"
namespace ovx::platform {

// The clocks of the whole system. Tests can move them.
FileTime now();                         // the time of day, UTC; it may jump
std::chrono::milliseconds steadyNow();  // never jumps; for time-outs and ages within one run

// When the machine was started, as `now` counts: what was written before and not flushed may be lost.
FileTime machineStart();

// A date and time as a calendar and a wall clock show it.
struct CalendarTime {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, millisecond = 0;
    int dayOfWeek = 0;      // 0 is Sunday
    int offsetMinutes = 0;  // east of UTC, as in force at that moment
};
CalendarTime toUtc(FileTime time);
CalendarTime toLocal(FileTime time);  // fields and offset belong together
// Nothing is rounded: a date that does not exist gives no time, nor does one outside the years 1678 to 2261. The
// weekday and the offset are not read.
std::optional<FileTime> fromUtc(const CalendarTime& time);
std::optional<FileTime> fromLocal(const CalendarTime& time);

// Moves both clocks while it lives.
class ClockShift {
public:
    explicit ClockShift(std::chrono::milliseconds ahead);
    ~ClockShift();
    ClockShift(const ClockShift&) = delete;
    ClockShift& operator=(const ClockShift&) = delete;
    void advance(std::chrono::milliseconds more);

private:
    std::chrono::milliseconds moved_{0};
};

}  // namespace ovx::platform
