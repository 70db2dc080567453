#include "core/time/date_time.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

#include "core/time/mail_dates.h"

namespace ovx {
namespace {

// A machine in central Europe, whatever the one that runs the test.
class Dates : public testing::Test {
protected:
    void SetUp() override { setZone("CET-1CEST,M3.5.0,M10.5.0/3"); }
    void TearDown() override {
        ::unsetenv("TZ");
        ::tzset();
    }
    static void setZone(const char* zone) {
        ::setenv("TZ", zone, 1);
        ::tzset();
    }
    static platform::FileTime utc(std::string_view digits) { return *timeStampToFileTime(digits, false); }
};

TEST_F(Dates, CountOnTheirCalendar) {
    EXPECT_EQ(DateTime().toText(), "00010101000000");
    for (const std::string_view text : {"20240229123456", "21000229000000", "00041231235959", "99991231235959"})
        EXPECT_EQ(DateTime::fromText(text).toText(), text);
    EXPECT_TRUE(DateTime::fromText("2024022912345").isZero());
    EXPECT_EQ(DateTime::fromText("20240101000000").count(), 63840960000000);  // stands in stored files
    EXPECT_EQ(DateTime::fromText("20240101000000").dayOfWeek(), 1);
    EXPECT_EQ(DateTime::fromText("20240107235959").dayOfWeek(), 0);
    EXPECT_EQ(DateTime::fromText("20230301000000").addDays(-1).toText(), "20230228000000");
    EXPECT_EQ(DateTime::fromText("20240301000000").addDays(-1).toText(), "20240229000000");
    EXPECT_EQ(DateTime::fromText("99991231235959").addSeconds(1).toText(), "");
}

TEST_F(Dates, MeasureWholeUnits) {
    const DateTime start = DateTime::fromText("20240105000000");
    const auto later = [&](std::int64_t seconds) { return DateTime(start).addSeconds(seconds); };
    EXPECT_EQ(start.diffSeconds(DateTime(start).addMilliseconds(1500)), 1);
    EXPECT_EQ(later(47 * 3600).diffDays(start), 1);
    EXPECT_EQ(formatDurationSince(later(90061), start), "1 Day 01:01:01");
    EXPECT_EQ(formatDurationSince(start, later(59)), "00:00:59");
    EXPECT_EQ(formatDurationSince(later(3 * 86400), start), "3 Days 00:00:00");
}

TEST_F(Dates, AreWrittenForMails) {
    const auto winter = utc("20240105080807"), summer = utc("20240705080807");
    EXPECT_EQ(formatFileTimeRfc822(winter, true, true, true), "Fri, 05 Jan 2024 09:08:07 +0100");
    EXPECT_EQ(formatFileTimeRfc822(summer, true, true, true), "Fri, 05 Jul 2024 10:08:07 +0200");
    EXPECT_EQ(formatFileTimeRfc822(winter, true, false, false), "Fri, 05 Jan 2024 08:08:07");
    EXPECT_EQ(formatFileTimeRfc822(winter, false, true, true), "Jan 05 09:08");
    EXPECT_EQ(DateTime::fromFileTime(summer).toRfc822Text(true, true), "Fri, 05 Jul 2024 10:08:07 +0200");
    const std::pair<int, std::string_view> zones[] = {{330, "+0530"}, {-240, "-0400"}, {0, "-0000"}};
    for (const auto& [minutes, text] : zones) EXPECT_EQ(timeZoneOffsetText(minutes), text);
}

TEST_F(Dates, MakeTimeStamps) {
    EXPECT_EQ(fileTimeToTimeStamp(utc("20240705080807"), true), "20240705100807");
    EXPECT_EQ(timeStampToFileTime("20240705100807 and more", true), utc("20240705080807"));
    EXPECT_FALSE(parseTimeStamp("2024070510080"));
    EXPECT_FALSE(timeStampToFileTime("20240231000000", true));
    platform::CalendarTime late;
    late.year = 10000;
    EXPECT_EQ(formatTimeStamp(late), "19000101000000");
}

TEST_F(Dates, AreReadAsMailClientsWriteThem) {
    EXPECT_EQ(parseDayMonthYear("1-Feb-1994"), (DayMonthYear{1994, 2, 1}));
    EXPECT_EQ(parseDayMonthYear("Fri,  5 JAN 2024"), (DayMonthYear{2024, 1, 5}));
    for (const std::string_view text :
         {"", "1-02-1994", "31-Dec-1900", "32-Jan-2024", "0-Jan-2024", "5-Jan", "5-Jan-24", "Jan"})
        EXPECT_FALSE(parseDayMonthYear(text)) << text;
    EXPECT_TRUE(isDateBefore("31-Dec-2023", "1-Jan-2024"));
    EXPECT_FALSE(isDateAfter("31-Dec-2023", "1-Jan-2024"));
    EXPECT_TRUE(isSameDate("5-Jan-2024", "05 jan 2024"));
    EXPECT_FALSE(isSameDate("x", "x"));

    EXPECT_EQ(parseDateTime("17-Jul-1996 02:44:25 -0700"), utc("19960717094425"));
    EXPECT_EQ(parseDateTime("Wed, 17 Jul 1996 02:44:25 GMT"), utc("19960717024425"));
    EXPECT_EQ(parseDateTime("17-Jul-1996 02:44:25"), utc("19960717004425"));  // local
    for (const std::string_view text :
         {"17-Jul-1996 02:44", "17-Jul-96 02:44:25", "31-Feb-2024 10:00:00", "1-Jan-2024 24:00:00"})
        EXPECT_FALSE(parseDateTime(text)) << text;
}

TEST_F(Dates, AreSetOnFiles) {
    const std::string file = testing::TempDir() + "dated";
    ASSERT_TRUE(platform::replaceFile(file, "x"));
    EXPECT_TRUE(setFileTimeFromText(file, "17-Jul-1996 02:44:25 -0700"));
    EXPECT_FALSE(setFileTimeFromText(file, "31-Feb-2024 10:00:00"));
    EXPECT_EQ(platform::lastWriteTime(file), utc("19960717094425"));
    EXPECT_TRUE(platform::removeFile(file));
    EXPECT_FALSE(setFileTimeFromText(file, "17-Jul-1996 02:44:25"));
    EXPECT_FALSE(platform::fileExists(file));
}

}  // namespace
}  // namespace ovx
