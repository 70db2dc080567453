#include "delivery/outgoing/out_mail_queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "core/text/strings.h"

namespace ovx {
namespace {

TEST(OutMailQueue, RoutesChangeTheLimits) {
    struct Route {
        const char* domain;
        unsigned life, delay;  // 0: not set
        bool enabled = true;
    };
    struct Case {
        std::vector<Route> routes;
        unsigned life, delay;
    };
    const Case cases[] = {
        {{}, 180, 10},
        {{{"b.org", 60, 30}, {"c.org", 300, 5}}, 300, 5},
        {{{"b.org", 60, 30}, {"c.org", 120, 20}}, 60, 30},
        {{{"b.org", 60, 30, false}, {"d.org", 1, 1}}, 180, 10},
    };
    const std::vector<std::string> domains{"B.ORG", "c.org"};
    for (const Case& one : cases) {
        OutMailSettings settings;
        for (const Route& route : one.routes) {
            StaticRoute made;
            made.domain = route.domain;
            made.enabled = route.enabled;
            made.useQueueLifeMins = made.useResendDelayMins = true;
            made.queueLifeMins = route.life;
            made.resendDelayMins = route.delay;
            ASSERT_TRUE(settings.staticRoutes.add(made));
        }
        const auto limits = OutMailQueue::computeLimits(settings, domains);
        EXPECT_EQ(limits.queueLifeMins, one.life);
        EXPECT_EQ(limits.resendDelayMins, one.delay);
    }
    OutMailSettings settings;
    settings.resendDelayMins = 0;
    EXPECT_EQ(OutMailQueue::computeLimits(settings, domains).resendDelayMins, 1u);
}

class OutMailQueueTest : public ::testing::Test {
protected:
    static constexpr platform::FileTime minute = 60'000'000'000, begin = 100'000 * minute;

    OutMailQueueTest() { apply(); }
    void apply() { queue.applySettings(std::make_shared<const OutMailSettings>(settings)); }
    // The name's first word is its sender: an account, or "ACCOUNT@CUSTOMER".
    OutMailQueueEntry make(std::string_view name, int queued, int tried = 0,
                           std::vector<std::string> domains = {"b.org"}) {
        OutMailQueueEntry entry;
        entry.fileName = name;
        const std::string_view sender = name.substr(0, name.find(' '));
        entry.holders = {{std::string(sender), std::string(sender.substr(std::min(sender.find('@'), sender.size())))}};
        entry.queueEntryTime = begin + queued * minute;
        entry.lastSendAttemptTime = tried == 0 ? 0 : begin + tried * minute;
        entry.domains = std::move(domains);
        return entry;
    }
    OutMailQueue::Number add(std::string_view name, int queued, int tried = 0,
                             std::vector<std::string> domains = {"b.org"}) {
        return queue.add(make(name, queued, tried, std::move(domains)));
    }
    // Whatever is no delivery is done at once, and the message gone unless it was a warning.
    std::string next(double minutes, bool mayStart = true) {
        now = begin + platform::FileTime(minutes * minute);
        const auto choice = queue.selectNext(now, mayStart);
        if (!choice) return "nothing";
        const std::map<OutMailQueue::Action, const char*> names{{OutMailQueue::Action::start, "start "},
                                                                {OutMailQueue::Action::tell, "tell "},
                                                                {OutMailQueue::Action::warn, "warn "},
                                                                {OutMailQueue::Action::fail, "fail "},
                                                                {OutMailQueue::Action::finish, "finish "}};
        if (choice->action == OutMailQueue::Action::start)
            underWay[choice->domains.front()].push_back(choice->start);
        else if (choice->action == OutMailQueue::Action::fail)
            queue.remove(choice->number);
        else
            queue.release(choice->number);
        return names.at(choice->action) + choice->fileName;
    }
    void end(const std::string& domain, QueuedMail::Left left = {}) {
        queue.end(underWay[domain].back(), left, false, now);
        underWay[domain].pop_back();
    }
    unsigned startAll(double minutes) {
        unsigned count = 0;
        while (next(minutes) != "nothing") ++count;
        return count;
    }

    OutMailSettings settings;
    OutMailQueue queue;
    platform::FileTime now = 0;
    std::map<std::string, std::vector<OutMailStarts::Number>> underWay;  // by domain
};

TEST_F(OutMailQueueTest, TellsWhatIsDueAndWhen) {
    settings.useSendWarningMails = true;
    apply();
    EXPECT_FALSE(queue.nextDue());
    add("new", 0);
    add("tried", 0, 1);
    OutMailQueueEntry warned = make("warned", 0, 5), refused = make("refused", 0, 1);
    warned.warningSent = refused.hasRefused = true;
    queue.add(warned);
    const auto number = queue.add(refused);
    EXPECT_EQ(next(5, false), "tell refused");
    queue.remove(number);
    EXPECT_EQ(next(5, false), "nothing");
    EXPECT_EQ(next(5), "start new");
    EXPECT_EQ(next(10), "nothing");
    EXPECT_EQ(queue.nextDue(), begin + 11 * minute);
    EXPECT_EQ(next(60, false), "warn tried");
    EXPECT_EQ(next(60, false), "nothing");  // the new one is under way for the first time
    settings.queueLifeMins = 100;
    apply();
    EXPECT_EQ(next(99, false), "nothing");
    EXPECT_EQ(next(100, false), "fail warned");
    EXPECT_EQ(next(105), "fail tried");  // it was not tried since the queue began to look, five minutes after it came
    EXPECT_EQ(next(150), "nothing");
    end("b.org", {.waiting = true});
    EXPECT_EQ(next(150), "fail new");
    EXPECT_EQ(queue.size(), 0u);
    add("slow", 150);
    EXPECT_EQ(next(150), "start slow");
    EXPECT_EQ(next(210, false), "nothing");
    end("b.org", {.waiting = true});
    EXPECT_EQ(next(210, false), "warn slow");
}

TEST_F(OutMailQueueTest, WarnsOfThoseWhomTheSenderHasNamed) {
    settings.useSendWarningMails = true;
    apply();
    OutMailQueueEntry entry = make("mail", 0, 0, {"b.org", "private.org"});
    entry.unnamed = {"private.org"};
    queue.add(entry);
    EXPECT_EQ(next(0) + next(0), "start mailstart mail");
    end("private.org", {.waiting = true});
    EXPECT_EQ(next(60, false), "nothing");
    end("b.org", {.waiting = true});
    EXPECT_EQ(next(60, false), "warn mail");
}

TEST_F(OutMailQueueTest, NothingIsGivenUpBeforeItsTurn) {
    add("old", -1000, -900);
    add("older", -2000);
    EXPECT_EQ(next(0, false), "nothing");
    EXPECT_EQ(next(0), "start older");
    EXPECT_EQ(next(0), "start old");
    add("waiting", 1);                // and finds no connection
    end("b.org", {.waiting = true});  // it has had its turn
    EXPECT_EQ(next(1, false), "fail old");
    for (int time = 30; time < 181; time += 30) EXPECT_EQ(next(time, false), "nothing") << time;
    EXPECT_EQ(next(181, false), "fail waiting");
}

TEST_F(OutMailQueueTest, AClockThatIsSetBackHoldsNothingUp) {
    EXPECT_EQ(next(600), "nothing");
    add("new", 600);
    add("tried", 500, 595);
    EXPECT_EQ(next(0), "start new");
    EXPECT_EQ(next(9), "nothing");
    EXPECT_EQ(next(10), "start tried");
}

TEST_F(OutMailQueueTest, ADestinationHoldsAQuarterOfTheConnections) {
    StaticRoute route;
    route.domain = "relayed.org";
    route.route.method.value = OutgoingRoute::toRelay;
    route.route.relayHost = "relay.example";
    ASSERT_TRUE(settings.staticRoutes.add(route));
    for (const auto& [most, share] : {std::pair(20u, 5u), {3u, 1u}, {0u, 1u}}) {
        settings.maxOutboundConnections = most;
        (void)queue.takeAll();
        underWay.clear();
        apply();
        for (const char* domain : {"b.org", "B.ORG", "relayed.org"})
            for (int i = 0; i < 10; ++i) add(domain + std::to_string(i), 0, 0, {domain});
        EXPECT_EQ(startAll(1), 2 * share);
        add("free", 1, 0, {"c.org"});
        EXPECT_EQ(next(1), "start free");
        EXPECT_EQ(queue.nextDue(), begin + 181 * minute);  // to give them up
        end("b.org");
        EXPECT_TRUE(next(1).starts_with("start b.org"));
        EXPECT_EQ(next(1), "nothing");
    }
}

TEST_F(OutMailQueueTest, DomainsGoSideBySideUnlessTheyShareARelay) {
    StaticRoute route;
    route.route.method.value = OutgoingRoute::toRelay;
    route.route.relayHost = "relay.example";
    for (const char* domain : {"r.org", "s.org", "other.org"}) {
        route.domain = domain;
        route.route.relayUser = domain == std::string_view("other.org") ? "other" : "";
        ASSERT_TRUE(settings.staticRoutes.add(route));
    }
    apply();
    add("ann", 0, 0, {"b.org", "r.org", "c.org", "S.org", "other.org"});
    EXPECT_EQ(startAll(0), 4u);
    EXPECT_EQ(underWay.count("S.org"), 0u);

    // Each is tried again by itself; who was refused waits a minute for others to be told of.
    now += 5 * minute;
    end("b.org", {.waiting = true});
    end("c.org", {.refused = true});
    end("other.org");
    EXPECT_EQ(next(5.9), "nothing");
    EXPECT_EQ(next(6), "tell ann");
    EXPECT_EQ(next(9), "nothing");
    EXPECT_EQ(next(10), "start ann");
    end("b.org");
    EXPECT_FALSE(queue.claim(0));  // the relay is still under way
    end("r.org");
    EXPECT_TRUE(queue.claim(0));
    EXPECT_FALSE(queue.claim(0));

    // With a relay for all that is left of it goes in one conversation.
    queue.renew(0, make("ann", 0, 0, {"b.org", "c.org", "d.org"}));
    EXPECT_EQ(next(11), "start ann");
    settings.route = route.route;
    apply();
    EXPECT_EQ(next(11), "start ann");
    EXPECT_EQ(next(11), "nothing");
    // And without it each domain is asked for itself again, also after a conversation that had begun before.
    settings.route = {};
    apply();
    end("c.org", {.waiting = true});
    EXPECT_EQ(startAll(21), 2u);
}

TEST_F(OutMailQueueTest, SendersTakeTurnsAndFirstTriesComeFirst) {
    settings.maxOutboundConnections = 4;
    apply();
    for (int i = 0; i < 50; ++i) add("waits " + std::to_string(i), 0, 1);
    for (int i = 0; i < 50; ++i) add("bulk " + std::to_string(i), 0);
    std::string order;
    for (int i = 0; i < 12; ++i) {
        if (i == 2) add("ann", 1);
        if (i == 4) add("bob", 1), add("bob", 1);
        order += next(20).substr(6, 3) + " ";
        end("b.org");
    }
    EXPECT_EQ(order, "bul bul bul ann wai bul bob bul bob wai bul bul ");

    // Who sends to many leaves others a place, unless his hosts keep him waiting.
    (void)queue.takeAll();
    underWay.clear();
    apply();
    for (int i = 0; i < 50; ++i) add("bulk", 20, 0, {std::to_string(i) + ".org"});
    EXPECT_EQ(startAll(20), 3u);
    add("ann", 20, 0, {"49.org"});
    EXPECT_EQ(next(20), "start ann");
    queue.stepAside(underWay["0.org"].back());
    EXPECT_EQ(next(20), "start bulk");
    EXPECT_EQ(next(20), "nothing");
}

TEST_F(OutMailQueueTest, ANewsletterTakesTurnsWithItsSendersLetters) {
    std::vector<std::string> domains;
    for (int i = 0; i < 30; ++i) domains.push_back("d" + intToString(i) + ".org");
    for (int i = 0; i < 9; ++i) add("ann newsletter", 0, 0, domains);
    EXPECT_EQ(next(1), "start ann newsletter");
    add("ann letter", 1);
    const std::string two = next(1) + next(1);
    EXPECT_TRUE(containsText(two, "ann letter")) << two;
}

// There is never room for more while somebody writes to silent hosts.
TEST_F(OutMailQueueTest, WhoeverIsHeldUpHasHisTurn) {
    add("bob", 0);
    EXPECT_EQ(next(0), "start bob");
    queue.holdUp(underWay["b.org"].back());
    end("b.org", {.waiting = true});
    queue.keepHeldUp(true);
    EXPECT_EQ(next(10), "nothing");
    std::string order;
    for (int i = 0; i < 20; ++i) {
        add("eve", 10, 0, {"silent.org"});
        order += next(10)[6];
        end(order.back() == 'e' ? "silent.org" : "b.org");
    }
    EXPECT_EQ(std::ranges::count(order, 'b'), 1) << order;
}

// However many accounts a customer has, and however much each of them sends.
TEST_F(OutMailQueueTest, CustomersTakeTurnsAndSoDoTheAccountsOfEach) {
    for (int i = 0; i < 60; ++i) add("e" + std::to_string(i) + "@bad", 0);
    for (int i = 0; i < 30; ++i) add("news@a", 0);
    std::string order;
    for (int i = 0; i < 14; ++i) {
        if (i == 6) add("boss@a", 1);
        const std::string started = next(20);
        order += started[6];
        end("b.org");
    }
    EXPECT_EQ(order, "enenenenebenen");
}

}  // namespace
}  // namespace ovx
