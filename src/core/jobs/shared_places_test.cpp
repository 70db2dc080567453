#include "core/jobs/shared_places.h"

#include <gmock/gmock.h>

#include <list>
#include <set>
#include <vector>

#include "platform/clock.h"

using namespace ovx;
using namespace std::chrono_literals;
using ::testing::HasSubstr;

namespace {

constexpr auto busy = SharedPlaces::atWork;

struct Guest final : SharedPlaces::Guest {
    explicit Guest(SharedPlaces::Time idles) : since(idles == busy ? busy : platform::steadyNow() - idles) {}
    SharedPlaces::Time idleSince() const override { return since; }
    void giveWay() override { hasLeft = true; }
    SharedPlaces::Time since;
    bool hasLeft = false;
};

// People who have so many connections each, and for how long these have idled.
struct People {
    std::string name;  // with "@" they have accounts, and are strangers without
    int count, each;
    SharedPlaces::Time idle;
    std::string customer = {};  // whose accounts they are; none where there is but one
    int customers = 1;          // of that name
};
struct Case {
    const char* what;
    std::vector<People> there;  // they have all places
    People comes;
    std::string gives;  // who loses some of them, or that newcomers are refused
};
const People office{"office@", 100, 3, 10min, "office"}, outside{"outside", 100, 1, busy};

const Case cases[] = {
    // Honest people: mail programs that wait for mail, telephones that have gone to sleep, uploads, other mail servers.
    {"one who comes", {{"old@", 1, 1, 1h}, {"new@", 99, 1, 1min}}, {"phone@", 1, 1, 0ms}, "old@"},
    {"a telephone comes back", {{"phone@", 1, 1, 1h}, {"others@", 99, 1, 1min}}, {"phone@", 1, 1, 0ms}, "phone@"},
    {"uploads while others idle", {{"up@", 1, 20, busy}, {"idle@", 80, 1, 1min}}, {"new@", 60, 1, busy}, "idle@"},
    {"among colleagues", {{"up@", 1, 20, busy, "a"}, {"idle@", 80, 1, 1min, "a"}}, {"new@", 60, 1, busy, "a"}, "idle@"},
    {"uploads of a company", {{"up@", 100, 1, busy, "a"}, {"idle@", 900, 1, 1min, "b"}}, outside, "idle@"},
    {"uploads begin", {{"idle@", 100, 1, 1min}}, {"up@", 1, 20, busy}, "idle@"},
    {"mail from outside", {{"idle@", 1000, 1, 1min, "c", 50}}, {"one server", 1, 50, busy}, "idle@"},
    {"a provider", {{"others@", 490, 1, 1min, "c", 49}, {"one@", 510, 1, 1min, "d"}}, {"new@", 20, 1, busy}, "one@"},
    {"everybody has one upload", {{"all@", 100, 1, busy}}, {"one more@", 1, 1, busy}, "refused"},
    {"of a customer, too",
     {{"early@", 99, 1, busy, "c"}, {"last@", 1, 1, busy, "c"}},
     {"more@", 50, 1, busy, "c"},
     "last@, more@"},

    // An office stays as it is, whoever has all the rest.
    {"one account waits", {office, {"greedy@", 1, 700, 1min, "g"}}, outside, "greedy@"},
    {"one account works", {office, {"greedy@", 1, 700, busy, "g"}}, outside, "greedy@"},
    {"and comes again", {office, {"greedy@", 1, 700, busy, "g"}}, {"greedy@", 1, 300, busy, "g"}, "greedy@"},
    {"silent strangers", {office, {"sites", 14, 50, 2s}}, outside, "sites"},
    {"many of them", {office, {"sites", 70, 10, 2s}}, outside, "sites"},
    {"linked domains", {office, {"made@", 700, 1, busy, "g"}}, outside, "made@"},

    // Somebody has everything.
    {"an account", {{"greedy@", 1, 1000, busy}}, {"people@", 500, 1, 1min}, "greedy@"},
    {"a small service", {{"greedy@", 1, 20, busy}}, {"people@", 10, 1, 1min}, "greedy@"},
    {"linked domains", {{"greedy@", 5, 200, busy, "g"}}, {"one server", 1, 50, busy}, "greedy@"},
    {"made accounts", {{"made@", 60, 1, busy, "g"}}, {"one server", 1, 20, busy}, "made@"},
    {"an address, and others there", {{"site", 1, 1000, busy}}, {"site", 1, 100, busy}, "site"},
    {"many addresses", {{"sites", 100, 10, busy}}, outside, "sites"},
    {"pages that nobody fetches", {{"eight@", 8, 48, 1min, "a"}}, {"colleague@", 1, 48, busy, "a"}, "eight@"},
};

std::string whoGives(const Case& one) {
    SharedPlaces places;
    platform::ClockShift clock(0ms);
    std::list<std::pair<std::string, Guest>> guests;
    std::set<std::string> giving;
    const auto enter = [&](const People& people) {
        clock.advance(5ms);
        for (int i = 0; i < people.count * people.each; ++i) {
            const int person = i % people.count;
            SharedPlaces::Holder holder{people.name + std::to_string(person)};
            if (!people.customer.empty()) holder.customer = people.customer + std::to_string(person % people.customers);
            if (!places.enter(guests.emplace_back(people.name, people.idle).second, holder)) giving.insert("refused");
        }
    };
    for (const People& people : one.there) enter(people);
    places.setSize(places.held());
    enter(one.comes);
    for (const auto& [name, guest] : guests)
        if (guest.hasLeft) giving.insert(name);
    std::string all;
    for (const std::string& name : giving) all += (all.empty() ? "" : ", ") + name;
    return all;
}

TEST(SharedPlaces, WhoGivesWay) {
    for (const Case& one : cases) EXPECT_EQ(whoGives(one), one.gives) << one.what;
}

class SharedPlacesTest : public ::testing::Test {
protected:
    Guest& enter(const std::string& who, SharedPlaces::Time idles, std::uint64_t size = 1) {
        last = places.enter(guests.emplace_back(idles), {who}, size);
        return guests.back();
    }
    SharedPlaces places{4};
    SharedPlaces::Answer last{};
    std::list<Guest> guests;
};

TEST_F(SharedPlacesTest, WhoHasJustComeHasAMoment) {
    for (const auto* who : {"ann", "bob", "cat", "dan"}) enter(who, 10ms);
    enter("newcomer", 0ms);
    EXPECT_FALSE(last);
    EXPECT_EQ(places.heldBy("newcomer"), 0u);
    EXPECT_THAT(last.news, HasSubstr("0 gave way, 1 were refused. "));
    enter("newcomer", 0ms);
    EXPECT_EQ(last.news, "") << "told a moment ago";
    platform::ClockShift later(1min);
    for (Guest& guest : guests) guest.since = busy;
    enter("newcomer", 0ms);
    EXPECT_THAT(last.news, HasSubstr("2 were refused"));
}

TEST_F(SharedPlacesTest, WhoIsBeyondALowerLimitGivesWayAtOnce) {
    places.setSize(8);
    const Guest &lone = enter("lone", 1h), &working = enter("greedy", busy);
    for (int i = 0; i < 5; ++i) enter("greedy", 5s);
    places.setSize(2);
    EXPECT_FALSE(lone.hasLeft || working.hasLeft);
    EXPECT_EQ(places.held(), 2u);
    places.setSize(1);
    EXPECT_TRUE(lone.hasLeft && !working.hasLeft);
}

TEST_F(SharedPlacesTest, WhoHasLoggedInIsNoStrangerAndANewSizeIsHisOwn) {
    places.setSize(10);
    Guest &first = enter("site", busy, 6), &second = enter("site", busy, 4);
    places.moveTo(first, {"ann"});
    EXPECT_EQ(places.heldBy("site"), 4u);
    EXPECT_FALSE(places.enter(first, {"ann"}, 7));
    EXPECT_EQ(places.heldBy("ann"), 6u) << "he keeps what he had";
    EXPECT_FALSE(second.hasLeft);
    EXPECT_TRUE(places.enter(first, {"ann"}, 0));
    EXPECT_EQ(places.held(), 4u);
    places.leave(second);
    EXPECT_TRUE(places.enter(first, {"ann"}, 50)) << "any size fits who is alone";
}

TEST_F(SharedPlacesTest, NobodyGivesWayToWhoIsRefused) {
    places.setSize(10);
    const Guest &idle = enter("ann", 1h), &working = enter("ann", busy, 8), &other = enter("bob", 1h);
    enter("cat", busy, 5);
    EXPECT_FALSE(last || idle.hasLeft || other.hasLeft || working.hasLeft);
    enter("cat", busy, 2);
    EXPECT_TRUE(last && idle.hasLeft && working.hasLeft && !other.hasLeft);
}

TEST_F(SharedPlacesTest, StrangersAreHeldTogetherByTheirAddress) {
    EXPECT_EQ(SharedPlaces::strangersAt(IPAddress("192.0.2.7")), "192.0.2.7");
    EXPECT_EQ(SharedPlaces::strangersAt(IPAddress("2001:db8:1:ff::7")), "2001:DB8:1::/48");
    EXPECT_EQ(SharedPlaces::strangersAt(IPAddress("::1")), "::1");
}

}  // namespace
