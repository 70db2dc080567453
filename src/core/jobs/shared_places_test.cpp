#include "core/jobs/shared_places.h"

#include <gmock/gmock.h>

#include <list>

#include "platform/clock.h"

using namespace ovx;
using namespace std::chrono_literals;
using ::testing::HasSubstr;

namespace {

struct Guest final : SharedPlaces::Guest {
    explicit Guest(SharedPlaces::Time idles) : since(idles >= atWork ? idles : platform::steadyNow() - idles) {}
    SharedPlaces::Time idleSince() const override { return since; }
    void giveWay() override { hasLeft = true; }
    static constexpr auto atWork = SharedPlaces::atWork;
    SharedPlaces::Time since;
    bool hasLeft = false;
};

class SharedPlacesTest : public ::testing::Test {
protected:
    Guest& enter(const std::string& holder, SharedPlaces::Time idles, std::uint64_t size = 1) {
        last = places.enter(guests.emplace_back(idles), holder, size);
        return guests.back();
    }
    SharedPlaces places{{.all = 4}};
    SharedPlaces::Answer last{};
    std::list<Guest> guests;
};

TEST_F(SharedPlacesTest, WhoeverHoldsTheMostGivesUpWhatHasIdledLongest) {
    const Guest& lone = enter("lone", 1h);
    const Guest &newer = enter("greedy", 2ms), &older = enter("greedy", 5ms), &busy = enter("greedy", Guest::atWork);
    EXPECT_TRUE(places.isFull() && last.isAdmitted && last.news.empty());

    enter("newcomer", 0ms);
    EXPECT_TRUE(last && older.hasLeft);
    EXPECT_THAT(last.news, HasSubstr("1 gave way, 0 were refused. greedy holds 2 of 4."));
    enter("newcomer", 0ms);  // would hold as much as the greedy, who have not idled for a moment
    EXPECT_TRUE(last && !newer.hasLeft && !lone.hasLeft) << "his own goes";
    enter("lone", Guest::atWork);
    EXPECT_FALSE(busy.hasLeft);
}

TEST_F(SharedPlacesTest, WhoHasByFarTheMostGivesUpEvenHisWork) {
    const Guest& upload = enter("greedy@example.org", SharedPlaces::amidUpload);
    const Guest& older = enter("greedy@example.org", Guest::atWork);
    platform::ClockShift clock(1s);
    enter("greedy@example.org", Guest::atWork);
    enter("greedy@example.org", Guest::atWork);
    enter("greedy@example.org", Guest::atWork);
    EXPECT_FALSE(last) << "that would be no gain for him";
    enter("newcomer", 0ms);
    EXPECT_TRUE(last && older.hasLeft && !upload.hasLeft);

    places.setLimits({.all = 7});
    const Guest& first = enter("site", Guest::atWork);
    clock.advance(1s);
    enter("site", Guest::atWork);
    enter("site", Guest::atWork);
    enter("site", 0ms);
    EXPECT_TRUE(last && first.hasLeft) << "he may be somebody else than those at the same address";
}

TEST_F(SharedPlacesTest, AmongManyGreedySitesEachIsStillLetIn) {
    places.setLimits({.all = 30});
    for (const auto* site : {"a", "b", "c", "d", "e"})
        for (int i = 0; i < 6; ++i) enter(site, Guest::atWork);
    for (int i = 0; i < 20; ++i) {
        enter("a", Guest::atWork);
        EXPECT_TRUE(last) << i;
        places.leave(guests.back());
        enter(i % 2 ? "b" : "c", Guest::atWork);  // whoever lost his place comes again
    }
}

TEST_F(SharedPlacesTest, OnlyWhenAllAreAtWorkANewcomerIsRefused) {
    for (const auto* who : {"ann", "ann", "bob", "greedy"}) enter(who, Guest::atWork);
    enter("newcomer", 0ms);
    EXPECT_FALSE(last);
    EXPECT_EQ(places.heldBy("newcomer"), 0u);
    EXPECT_THAT(last.news, HasSubstr("0 gave way, 1 were refused. ann holds 2 of 5."));
    enter("newcomer", 0ms);
    EXPECT_EQ(last.news, "") << "told a moment ago";
    platform::ClockShift later(1min);
    enter("newcomer", 0ms);
    EXPECT_THAT(last.news, HasSubstr("2 were refused"));
}

TEST_F(SharedPlacesTest, NobodyGivesWayToOneWhoWouldHoldMore) {
    const Guest& lone = enter("lone", 1h);
    for (int i = 0; i < 3; ++i) enter("greedy@example.org", Guest::atWork);
    enter("greedy@example.org", 0ms);
    EXPECT_FALSE(last || lone.hasLeft);

    for (int i = 1; i < 4; ++i) places.leave(*std::next(guests.begin(), i));
    for (const auto* who : {"ann", "bob", "eve"}) enter(who, 10ms);
    enter("newcomer", 0ms);  // would hold as much as each of them
    EXPECT_TRUE(last && lone.hasLeft);
    enter("another", 0ms);
    EXPECT_FALSE(last) << "none has idled for a moment";

    guests.back().since = Guest::atWork;
    places.setLimits({.all = 6});
    const Guest &known = enter("ann@example.org", 1h), &stranger = enter("192.0.2.7", 1min);
    enter("192.0.2.8", 0ms);
    EXPECT_TRUE(last && stranger.hasLeft && !known.hasLeft);
}

TEST_F(SharedPlacesTest, WhoMakesAccountsShutsNobodyOutWithThem) {
    places.setLimits({.all = 8});
    const Guest &ann = enter("ann@example.org", 1h), &too = enter("ann@example.org", 1h);
    for (int i = 0; i < 6; ++i) enter("made" + std::to_string(i) + "@evil.test", Guest::atWork);
    for (const auto* newcomer : {"192.0.2.7", "bob@example.org", "one.more@evil.test"}) {
        enter(newcomer, Guest::atWork);
        EXPECT_TRUE(last) << newcomer;
    }
    EXPECT_FALSE(ann.hasLeft || too.hasLeft);
    for (Guest& guest : guests) guest.since = Guest::atWork;
    enter("again@evil.test", 0ms);
    EXPECT_FALSE(last) << "that would be no gain for them";
    places.setForSeveralDomains(false);
    enter("192.0.2.8", Guest::atWork);
    EXPECT_FALSE(last) << "a stranger ends no colleague's work";
}

TEST_F(SharedPlacesTest, WhoIsBeyondALowerLimitGivesWayAtOnce) {
    places.setLimits({.all = 8});
    const Guest &lone = enter("lone", 1h), &busy = enter("greedy", Guest::atWork);
    for (int i = 0; i < 5; ++i) enter("greedy", 5ms);
    places.setLimits({.all = 2});
    EXPECT_FALSE(lone.hasLeft || busy.hasLeft);
    EXPECT_EQ(places.held(), 2u);
    places.setLimits({.all = 1});
    EXPECT_TRUE(lone.hasLeft && !busy.hasLeft);
}

TEST_F(SharedPlacesTest, AHolderHasALimitOfHisOwnAndWhoHasLoggedInIsNoStranger) {
    places.setLimits({.each = 10});
    Guest& first = enter("site", 1h, 6);
    enter("site", 0ms, 4);
    places.moveTo(first, "ann");
    EXPECT_EQ(places.heldBy("site"), 4u);
    const Guest& file = enter("ann", 1min, 4);
    enter("ann", 0ms, 50);
    EXPECT_TRUE(last && first.hasLeft && file.hasLeft) << "any size fits who holds nothing else";

    Guest& mine = guests.back();
    mine.since = Guest::atWork;
    enter("ann", 0ms);
    EXPECT_FALSE(last);
    EXPECT_TRUE(places.enter(mine, "ann", 9));
    EXPECT_EQ(places.held(), 13u);
    EXPECT_TRUE(places.enter(mine, "ann", 0));
    EXPECT_EQ(places.heldBy("ann"), 0u);
}

TEST_F(SharedPlacesTest, StrangersAreHeldTogetherByTheirAddress) {
    EXPECT_EQ(SharedPlaces::strangersAt(IPAddress("192.0.2.7")), "192.0.2.7");
    EXPECT_EQ(SharedPlaces::strangersAt(IPAddress("2001:db8:1:ff::7")), "2001:DB8:1::/48");
    EXPECT_EQ(SharedPlaces::strangersAt(IPAddress("::1")), "::1");
}

}  // namespace
