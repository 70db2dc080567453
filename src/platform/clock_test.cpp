#include "platform/clock.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>
namespace ovx::platform {
namespace {
constexpr FileTime second = 1'000'000'000;

struct InBerlin : testing::Test {
    InBerlin() { set("Europe/Berlin"); }
    ~InBerlin() override { set(nullptr); }
    static void set(const char* zone) {
        if (zone)
            ::setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);  // the rule itself: no zone files needed
        else
            ::unsetenv("TZ");
        ::tzset();
    }
};

TEST_F(InBerlin, LocalTimeAndItsOffsetBelongTogether) {
    const CalendarTime summer = toLocal(1'720'000'000 * second), winter = toLocal(1'704'442'087 * second + 42'000'000);
    EXPECT_EQ(summer.offsetMinutes, 120);
    EXPECT_EQ(summer.hour, toUtc(1'720'000'000 * second).hour + 2);
    EXPECT_EQ(winter.offsetMinutes, 60);
    EXPECT_EQ(winter.year, 2024);
    EXPECT_EQ(winter.month, 1);
    EXPECT_EQ(winter.day, 5);
    EXPECT_EQ(winter.dayOfWeek, 5);
    EXPECT_EQ(winter.hour, 9);
    EXPECT_EQ(winter.millisecond, 42);
    EXPECT_EQ(fromLocal(summer), 1'720'000'000 * second);
    EXPECT_EQ(fromLocal(winter), 1'704'442'087 * second + 42'000'000);
}
TEST_F(InBerlin, DatesThatDoNotExistGiveNoTime) {
    CalendarTime date;
    date.year = 2023, date.month = 2, date.day = 29;
    EXPECT_FALSE(fromUtc(date));
    EXPECT_FALSE(fromLocal(date));
    date.year = 2024;
    EXPECT_EQ(fromUtc(date), 1'709'164'800 * second);
    date.hour = 24;
    EXPECT_FALSE(fromUtc(date));
    date = {1969, 12, 31, 23, 59, 59, 500};
    EXPECT_EQ(fromUtc(date), -second / 2);
    EXPECT_EQ(toUtc(-second / 2).second, 59);
    EXPECT_EQ(toUtc(-second / 2).millisecond, 500);
}
TEST(Clock, TestsCanMoveIt) {
    const FileTime before = now();
    const auto steady = steadyNow();
    {
        ClockShift shift(std::chrono::hours(24));
        shift.advance(std::chrono::hours(1));
        EXPECT_GE(now() - before, 25 * 3600 * second);
        EXPECT_GE(steadyNow() - steady, std::chrono::hours(25));
    }
    EXPECT_LT(now() - before, 3600 * second);
}

}  // namespace
}  // namespace ovx::platform
