#include "smtp/antispam/learning_schedule.h"

#include <gmock/gmock.h>

using namespace ovx;
using namespace std::chrono_literals;

namespace {

SPAMSettings learning(bool byInterval, unsigned minutes, std::string_view time) {
    SPAMSettings s;
    s.useBayes = s.useBayesLearnByUsers = true;
    s.useBayesPollModeInterval = byInterval;
    s.bayesPollIntervalMins = minutes;
    s.bayesPollTimeHHMM = time;
    return s;
}
DateTime at(std::string_view digits) { return DateTime::fromText(std::string("2026") + std::string(digits) + "00"); }

// Every minute of the time between the two, as a server that never sleeps would see it.
std::vector<std::string> runs(LearningSchedule& schedule, const SPAMSettings& settings, DateTime from, DateTime to) {
    std::vector<std::string> all;
    for (DateTime now = from; now < to; now.addMinutes(1)) {
        schedule.follow(settings, now);
        if (!schedule.isDue(now)) continue;
        all.push_back(now.toText().substr(4, 8));
        schedule.setDone(now);
    }
    return all;
}

TEST(LearningSchedule, LearnsOnceADay) {
    LearningSchedule schedule(at("03011000"));
    const auto settings = learning(false, 0, "02:30");
    EXPECT_THAT(runs(schedule, settings, at("03011000"), at("03031000")),
                ::testing::ElementsAre("03020230", "03030230"));
    // Another time may come on the same day; one that does not exist never comes; a broken one is the usual one.
    EXPECT_THAT(runs(schedule, learning(false, 0, "11:00"), at("03031000"), at("03040900")),
                ::testing::ElementsAre("03031100"));
    EXPECT_TRUE(runs(schedule, learning(false, 0, "99:99"), at("03040900"), at("03080900")).empty());
    EXPECT_THAT(runs(schedule, learning(false, 0, "9:5"), at("03080900"), at("03090900")),
                ::testing::ElementsAre("03090230"));
}

TEST(LearningSchedule, LearnsAgainAndAgain) {
    LearningSchedule schedule(at("03011000"));
    EXPECT_THAT(runs(schedule, learning(true, 1, ""), at("03011000"), at("03011011")),
                ::testing::ElementsAre("03011005", "03011010"));
    EXPECT_THAT(runs(schedule, learning(true, 30, ""), at("03011011"), at("03011059")),
                ::testing::ElementsAre("03011040"));
    SPAMSettings off = learning(true, 5, "");
    off.useBayesLearnByUsers = false;
    EXPECT_TRUE(runs(schedule, off, at("03011100"), at("03021100")).empty());
    EXPECT_EQ(schedule.timeLeft(at("03021100")), std::chrono::milliseconds::max());
}

TEST(LearningSchedule, GoesOnWhenTheClockIsPutBack) {
    LearningSchedule schedule(at("08011000"));
    const auto settings = learning(true, 60, "");
    EXPECT_EQ(runs(schedule, settings, at("08011000"), at("08011101")).size(), 1u);
    EXPECT_THAT(runs(schedule, settings, at("03011000"), at("03011130")), ::testing::ElementsAre("03011100"));
}

}  // namespace
