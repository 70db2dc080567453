// Who has room in the queue for other servers, and whose mail waits for it.
#include <gtest/gtest.h>

#include <thread>

#include "core/text/strings.h"
#include "testing/delivery/test_delivery.h"

namespace ovx {
namespace {

class OutMailPlaces : public ::testing::Test, protected TestDelivery {
protected:
    OutMailPlaces() { sorter.setBaseFolder(config()); }
    void setPlaces(unsigned most) {
        changeOutMail([&](OutMailSettings& settings) { settings.maxQueueSize = most; });
    }
    // "ann@a.com" has logged in, "office" is a client that may relay without, and "stranger>ann@a.com" writes to her,
    // who sends it on or answers: "answer of ann@a.com to far.org".
    static EmailPtr make(std::string_view who) {
        EmailPtr mail = makeMail({});
        Recipient to("x@far.org");
        if (constexpr std::string_view answerOf = "answer of "; who.starts_with(answerOf)) {
            const auto divider = who.find(" to ");
            mail->setHolder(who.substr(answerOf.size(), divider - answerOf.size()));
            to.setAddress("x@" + std::string(who.substr(divider + 4)));
            mail->noteServersText();
            who = {};
        }
        const auto sendsOn = who.find('>');
        const std::string_view from = who.substr(0, sendsOn);
        if (containsText(from, "@")) mail->setLogin(EmailAddress(from));
        mail->setSenderTrusted(from != "stranger");
        if (sendsOn != who.npos) to.broughtBy = who.substr(sendsOn + 1);
        (void)mail->addRecipient(to, 10, false);
        return mail;
    }
    bool put(std::string_view who) {
        const EmailPtr mail = make(who);
        const bool hasRoom = outMail.hasRoomFor(*mail, mail->getRecipient(0));
        EXPECT_EQ(outMail.addToQueue(*mail) == OutMail::Queued::yes, hasRoom) << who;
        return hasRoom;
    }

    NoFilters filters;
    Sorter sorter{systems, outMail, filters, filters};
};

// Nothing leaves, and a place here stands for a hundred. "x#@d#.org" are 30 accounts, one after the other, in five
// domains of one customer.
TEST_F(OutMailPlaces, WhoeverHasNoneHasRoom) {
    struct Step {
        std::string_view who;
        int wants, gets;
    };
    struct Case {
        std::string_view name;
        bool isShared;  // by several customers
        unsigned places;
        std::vector<Step> steps;
    };
    const Case cases[] = {
        {"a boss",
         false,
         1000,
         {{"a@a.com", 25, 25}, {"b@a.com", 25, 25}, {"c@a.com", 25, 25}, {"boss@a.com", 25, 25}}},
        {"a boss, few places", false, 100, {{"a@a.com", 25, 25}, {"b@a.com", 25, 25}, {"boss@a.com", 9, 9}}},
        {"invoices", false, 1000, {{"invoices@a.com", 50, 50}}},
        {"invoices, few places", false, 100, {{"office", 50, 50}, {"ann@a.com", 9, 9}}},
        {"a bad customer", true, 100, {{"x#@d#.org", 99, 80}, {"office", 9, 9}, {"eve@b.org", 3, 3}}},
        {"a bad customer, and mail for others",
         true,
         100,
         {{"x#@d#.org", 99, 80}, {"stranger>eve@b.org", 3, 3}, {"answer of eve@b.org to far.org", 2, 2}}},
        {"a bad customer who comes after his strangers",
         true,
         100,
         {{"stranger>x#@d#.org", 99, 64}, {"x#@d#.org", 99, 29}, {"stranger>eve@b.org", 1, 1}, {"eve@b.org", 2, 2}}},
        {"strangers", true, 100, {{"stranger>x#@d#.org", 99, 64}, {"eve@b.org", 3, 3}, {"x@d1.org", 3, 3}}},
        {"a bad customer's strangers",
         true,
         100,
         {{"stranger>x#@d#.org", 99, 64}, {"stranger>eve@b.org", 3, 3}, {"answer of eve@b.org to far.org", 2, 2}}},
        {"a bad customer's answers",
         true,
         100,
         {{"answer of x#@d#.org to d#.org", 99, 32}, {"stranger>eve@b.org", 3, 3}}},
        {"answers of all customers",
         true,
         100,
         {{"answer of x#@d#.org to d#.org", 99, 32},
          {"answer of eve@b.org to d#.org", 99, 7},
          {"answer of ann@a.com to d#.org", 99, 1},
          {"ann@a.com", 3, 3}}},
        {"answers to strangers",
         false,
         100,
         {{"answer of x#@a.com to dead.org", 99, 14}, {"answer of x0@a.com to far.org", 9, 9}, {"ann@a.com", 9, 9}}},
        {"strangers alone", false, 100, {{"stranger", 99, 34}, {"stranger>ann@a.com", 9, 9}, {"ann@a.com", 9, 9}}},
    };
    const Registry alone = registry;
    domain("b.org");
    user("eve", "b.org");
    for (const char* one : {"d0.org", "d1.org", "d2.org", "d3.org", "d4.org"}) {
        domain(one);
        user("x", one);
    }
    Domain administrators = domain("d0.org");
    administrators.useDomainAdmins = administrators.useMultiDomainAdmin = true;
    administrators.domainAdmins.add("x");
    administrators.multiDomainAdmin = ExtensionList("d1.org;d2.org;d3.org;d4.org");
    registry.putDomain(administrators);
    const Registry shared = registry;
    for (const Case& one : cases) {
        registry = one.isShared ? shared : alone;
        load();
        setPlaces(one.places);
        (void)outMail.deleteQueueContents();
        for (const Step& step : one.steps) {
            int got = 0;
            for (int account = 0; account < (containsText(step.who, "#") ? 30 : 1); ++account) {
                std::string who(step.who);
                replaceAll(who, "d#", "d" + std::to_string(account % 5));
                replaceAll(who, "#", std::to_string(account));
                for (int i = 0; i < step.wants && put(who); ++i) ++got;
            }
            EXPECT_EQ(got, step.gets) << one.name << ": " << step.who;
        }
    }
}

// Her private mailbox elsewhere takes nothing, and what she sends there fills her places.
TEST_F(OutMailPlaces, OnlyWhatSomebodySendsOnWaitsForHisRoom) {
    platform::ClockShift clock{std::chrono::milliseconds(0)};
    const auto countFor = [&](std::string_view recipient) {
        return std::ranges::count(nextHop.deliveries(), recipient, &TestNextHop::Delivery::recipient);
    };
    setPlaces(8);
    nextHop.answer("x@far.org", "450 Not now");
    while (put("stranger>ann@a.com")) continue;
    ASSERT_TRUE(outMail.init() && sorter.init());
    const EmailPtr model = makeMail({"client@far.org", "bob@a.com"});
    Recipient hers("y@far.org"), named("z@far.org");
    for (Recipient* one : {&hers, &named}) one->broughtBy = "ann@a.com";
    for (const Recipient& one : {hers, named, Recipient("z@far.org")}) (void)model->addRecipient(one, 10, true);
    ASSERT_TRUE(sorter.addEmail("SMTP", false, copyEmail(*model)));
    EXPECT_TRUE(waitUntil([&] { return countFor("client@far.org") == 1 && listSpool().size() == 1; }));
    EXPECT_TRUE(waitUntil([&] { return containsText(logOf("outmail"), " KB: Queue full for ann@a.com.]"); }));

    // As another start finds it.
    sorter.deinit();
    ASSERT_TRUE(sorter.init());
    nextHop.answer("x@far.org", "");
    EXPECT_TRUE(waitUntil([&] {
        clock.advance(std::chrono::minutes(10));
        return sorter.init() && outMail.init() && listSpool().empty() && listQueue().empty();
    }));
    for (const char* one : {"client@far.org", "y@far.org", "z@far.org"}) EXPECT_EQ(countFor(one), 1) << one;
    EXPECT_EQ(inbox("bob").size(), 1u);
}

TEST_F(OutMailPlaces, WhoeverWaitsForRoomComesWhenThereIsSome) {
    platform::ClockShift clock{std::chrono::milliseconds(0)};
    changeOutMail([](OutMailSettings& settings) { settings.maxQueueSize = 8, settings.queueLifeMins = 10'000'000; });
    nextHop.answer("x@far.org", "450 Not now");
    ASSERT_TRUE(outMail.init() && sorter.init());
    while (put("ann@a.com")) continue;
    for (int i = 0; i < 9; ++i) ASSERT_TRUE(sorter.addEmail("SMTP", false, make("ann@a.com")));
    ASSERT_TRUE(waitUntil([&] {  // each has come in vain so often that it looks every half an hour
        clock.advance(std::chrono::minutes(1));
        return sorter.init() && logOf("outmail").size() > 30'000;
    }));
    nextHop.answer("x@far.org", "");
    clock.advance(std::chrono::minutes(10));
    EXPECT_TRUE(waitUntil([&] { return outMail.init() && listSpool().empty() && listQueue().empty(); }));
}

// It may come free while a message that found none is still on its way to where it waits.
TEST_F(OutMailPlaces, NobodyMissesThatThereIsRoom) {
    setPlaces(8);
    ASSERT_TRUE(sorter.init());
    for (int i = 0; i < 60; ++i) {
        while (put("ann@a.com")) continue;
        ASSERT_TRUE(sorter.addEmail("SMTP", false, make("ann@a.com")));
        std::this_thread::sleep_for(std::chrono::microseconds(100 * i));
        ASSERT_TRUE(outMail.deleteQueueContents().status);
        ASSERT_TRUE(waitUntil([&] { return listSpool().empty(); })) << i;
    }
}

// What has gone out takes no place, though others of the same mail still wait.
TEST_F(OutMailPlaces, WhoeverWaitsHoldsThePlace) {
    setPlaces(8);
    nextHop.answer("x@far.org", "450 Not now");
    ASSERT_TRUE(outMail.init());
    const auto queue = [&](const char* hers) {
        const EmailPtr mail = makeMail({"x@far.org"});
        mail->setLogin(EmailAddress("bob@a.com"));
        Recipient to(hers);
        to.broughtBy = "ann@a.com";
        (void)mail->addRecipient(to, 10, true);
        EXPECT_EQ(outMail.addToQueue(*mail), OutMail::Queued::yes);
    };
    const auto hasRoom = [&](const char* who) {
        const EmailPtr mail = make(who);
        return outMail.hasRoomFor(*mail, mail->getRecipient(0));
    };
    for (int i = 0; i < 3; ++i) queue("y@other.org");
    EXPECT_TRUE(waitUntil([&] { return nextHop.attempts() == 6 && hasRoom("stranger>ann@a.com"); }));
    EXPECT_FALSE(hasRoom("bob@a.com"));

    OutMail again(systems, nextHop.maker());  // as the files say it
    outMail.deinit();
    again.setBaseFolder(config());
    again.applySettings(*outMail.settings().get());
    ASSERT_TRUE(again.init());
    const EmailPtr mail = make("bob@a.com");
    EXPECT_FALSE(again.hasRoomFor(*mail, mail->getRecipient(0)));
}

}  // namespace
}  // namespace ovx
