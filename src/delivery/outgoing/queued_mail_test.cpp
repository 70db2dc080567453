#include "delivery/outgoing/queued_mail.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "core/files/shared_flush.h"
#include "delivery/outgoing/out_mail_queue.h"
#include "testing/message/test_emails.h"

namespace ovx {
namespace {
using Verdict = RecipientOutcome::Verdict;
constexpr platform::FileTime second = 1'000'000'000;

std::string show(const OutMailStatus& status) {
    std::string all;
    for (const auto& waiting : status.notSentTo)
        all += waiting.address.getAddress() + "=" + waiting.outcome.text.str() + " ";
    all += "|";
    for (const EmailAddress& address : status.sentTo) all += " " + address.getAddress();
    return all;
}

TEST(QueuedMail, LivesInAPairOfFiles) {
    const TestEmails emails;
    const std::string folder = emails.folder().path();
    const EmailPtr email = TestEmails::make("Subject: s\n\nText");
    email->setEnvelopeSender(EmailAddress("ann@a.com", "Ann"));
    for (const char* recipient : {"x@b.org", "y@b.org", "x@b.org", "z@c.org"})
        ASSERT_TRUE(email->addRecipient(EmailAddress(recipient), 10, false));
    SharedFlush flush;
    QueuedMail mail(folder);
    ASSERT_TRUE(mail.create(*email, "First: field", 7));
    ASSERT_TRUE(mail.makeSafe(flush, {}));
    EXPECT_TRUE(mail.getFileName().starts_with("7_20")) << mail.getFileName();
    EXPECT_EQ(platform::readFile(mail.getBodyPath()), "First: field\r\n" + TestEmails::textOf(*email));

    for (int i = 0; i < 3; ++i) (void)mail.beginAttempt({"B.org", "c.org"});
    mail.note(EmailAddress("y@b.org"), RecipientOutcome::rejected(Verdict::refused, "550 " + std::string(300, 'n')));
    mail.noteWarning();
    ASSERT_TRUE(mail.save());
    // What is done since is there at once, and costs a line.
    const std::string file = folder + mail.getFileName();
    const std::uint64_t size = platform::getFileSize(file).value();
    mail.noteServed({EmailAddress("X@B.org"), EmailAddress("z@c.org")}, false);
    EXPECT_EQ(platform::getFileSize(file), size + 20);
    ASSERT_TRUE(platform::File(file, platform::File::Open::write).write("-=00001"));  // a power cut tears the last one

    for (int i = 0; i < 2; ++i) {  // as it stands, and written anew
        QueuedMail again(folder);
        ASSERT_EQ(again.load(mail.getFileName()), QueuedMail::Loaded::yes);
        const OutMailStatus status = again.getStatus();
        EXPECT_EQ(show(status),
                  "y@b.org=Rejected with: 550 " + std::string(237, 'n') + " x@b.org=Unreachable. | x@b.org z@c.org");
        EXPECT_EQ(status.from.formatForHeader(), "<ann@a.com>");
        EXPECT_EQ(status.originalFromIp.toString(), "10.0.0.1");
        EXPECT_EQ(status.sendAttemptCount, 3u);
        EXPECT_TRUE(status.warningSent);
        EXPECT_EQ(status.queueEntryTime, mail.getEnvelope().queueEntryTime / second * second);
        EXPECT_GE(status.lastSendAttemptTime, status.queueEntryTime);
        EXPECT_TRUE(again.save());
    }
    EXPECT_TRUE(mail.remove());
    EXPECT_EQ(QueuedMail(folder).load(mail.getFileName()), QueuedMail::Loaded::gone);
}

TEST(QueuedMail, TheBestWordOfAnAttemptHoldsAndARefusalOutlivesIt) {
    const TestEmails emails;
    const EmailPtr email = TestEmails::make("Subject: s\n\nText");
    for (const char* address : {"x@b.org", "y@B.ORG", "z@c.org", "z@c.org"})
        ASSERT_TRUE(email->addRecipient(EmailAddress(address), 10, false));
    QueuedMail mail(emails.folder().path());
    ASSERT_TRUE(mail.create(*email, "", 0));
    const auto hear = [&](const char* address, Verdict verdict, std::string_view reply) {
        mail.note(EmailAddress(address), RecipientOutcome::rejected(verdict, reply));
    };
    for (const auto& [verdict, reply] : {std::pair(Verdict::hostFails, "421 busy"), {Verdict::hostRefuses, "554 you"}})
        for (const char* address : {"x@b.org", "y@b.org", "z@c.org"}) hear(address, verdict, reply);
    hear("x@b.org", Verdict::refused, "550 never");
    hear("y@b.org", Verdict::postponed, "450 later");
    hear("y@b.org", Verdict::refused, "550 never");
    hear("x@b.org", Verdict::hostFails, "421 busy");
    const std::string both = "z@c.org=Rejected with: 421 busy ";
    EXPECT_EQ(show(mail.getStatus()),
              "x@b.org=Rejected with: 550 never y@B.ORG=Rejected with: 450 later " + both + both + "|");
    EXPECT_TRUE(mail.hasDeliverable());
    EXPECT_EQ(mail.getStatus().collectDomains(), (std::vector<std::string>{"b.org", "c.org"}));
    EXPECT_EQ(mail.getRecipients("B.org").size(), 2u);

    // An attempt that was cut short says nothing.
    const auto attempt = mail.beginAttempt({"b.org", "c.org"});
    for (const char* address : {"x@b.org", "y@b.org", "z@c.org"}) hear(address, Verdict::hostRefuses, "554 you");
    EXPECT_TRUE(show(mail.getStatus()).starts_with("x@b.org=Rejected with: 550 never ")) << show(mail.getStatus());
    EXPECT_FALSE(mail.hasDeliverable());
    mail.undoAttempt(attempt);
    EXPECT_TRUE(mail.hasDeliverable());
    EXPECT_EQ(mail.getStatus().sendAttemptCount, 0u);

    // Who is given up stands in the files until his sender knows.
    EXPECT_EQ(mail.giveUp(QueuedMail::GivenUp::refused).size(), 1u);
    EXPECT_TRUE(mail.save());
    QueuedMail again(emails.folder().path());
    ASSERT_EQ(again.load(mail.getFileName()), QueuedMail::Loaded::yes);
    EXPECT_EQ(again.getStatus().notSentTo.size(), 4u);
    mail.endGivingUp(true);
    EXPECT_EQ(mail.getStatus().notSentTo.size(), 3u);
}

TEST(QueuedMail, OneStartAfterTheOtherKnowsWhoHasIt) {
    const TestEmails emails;
    const EmailPtr email = TestEmails::make("Subject: s\n\nText");
    for (const char* address : {"a@b.org", "b@b.org", "c@b.org", "d@b.org"})
        ASSERT_TRUE(email->addRecipient(EmailAddress(address), 10, false));
    QueuedMail first(emails.folder().path()), second(emails.folder().path()), third(emails.folder().path());
    ASSERT_TRUE(first.create(*email, "", 0) && first.save());
    first.noteServed({EmailAddress("a@b.org")}, false);
    ASSERT_EQ(second.load(first.getFileName()), QueuedMail::Loaded::yes);
    for (const char* address : {"c@b.org", "b@b.org"}) second.noteServed({EmailAddress(address)}, false);
    ASSERT_EQ(third.load(first.getFileName()), QueuedMail::Loaded::yes);
    EXPECT_EQ(show(third.getStatus()), "d@b.org=Unreachable. | a@b.org c@b.org b@b.org");
}

TEST(QueuedMail, KnowsTheZoneOfItsTimes) {
    const TestFolder folder;
    const auto queuedAt = [&](std::string_view digits, std::string_view zone) {
        EXPECT_TRUE(platform::replaceFile(
            folder / "0_1.ini",
            "queueentrytime=" + std::string(digits) + "\r\n" + std::string(zone) + "{ sentto\r\n-=a@b.org\r\n}\r\n"));
        EXPECT_TRUE(platform::replaceFile(folder / "0_1.ini.txt", "Subject: s\r\n\r\n"));
        QueuedMail mail(folder.path()), again(folder.path());
        EXPECT_EQ(mail.load("0_1.ini"), QueuedMail::Loaded::yes);
        EXPECT_TRUE(mail.save());
        EXPECT_EQ(again.load("0_1.ini"), QueuedMail::Loaded::yes);
        EXPECT_EQ(again.getEnvelope().queueEntryTime / second, mail.getEnvelope().queueEntryTime / second);
        return mail.getEnvelope().queueEntryTime;
    };
    constexpr platform::FileTime hour = 3'600'000'000'000;
    const platform::FileTime noonUtc = *platform::fromUtc({2020, 1, 2, 12});
    EXPECT_EQ(queuedAt("20200102120000", "utcoffsetmins=-300\r\n"), noonUtc + 5 * hour);
    EXPECT_EQ(queuedAt("20200102120000", "utcoffsetmins=330\r\n"), noonUtc - 11 * hour / 2);
    EXPECT_EQ(queuedAt("20200102120000", ""), *platform::fromLocal({2020, 1, 2, 12}));
    const platform::FileTime future = queuedAt("22000102120000", "");
    EXPECT_LE(future, platform::now());
}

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
    OutMailQueueEntry entry;
    entry.domains = {"B.ORG", "c.org"};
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
        const auto limits = OutMailQueue::computeLimits(settings, entry);
        EXPECT_EQ(limits.queueLifeMins, one.life);
        EXPECT_EQ(limits.resendDelayMins, one.delay);
    }
    OutMailSettings settings;
    settings.resendDelayMins = 0;
    EXPECT_EQ(OutMailQueue::computeLimits(settings, entry).resendDelayMins, 1u);
}

TEST(OutMailQueue, TellsWhatIsDueAndWhen) {
    constexpr platform::FileTime minute = 60'000'000'000, begin = 1000 * minute;
    auto settings = std::make_shared<OutMailSettings>();
    settings->useSendWarningMails = true;
    OutMailQueue queue;
    queue.applySettings(settings);
    EXPECT_FALSE(queue.nextDue(true));
    const auto add = [&](const char* name, auto&& change) {
        OutMailQueueEntry entry;
        entry.fileName = name;
        entry.queueEntryTime = begin;
        change(entry);
        queue.add(entry);
    };
    add("new", [](auto&) {});
    add("tried", [](auto& entry) { entry.lastSendAttemptTime = begin + minute; });
    add("warned", [](auto& entry) {
        entry.lastSendAttemptTime = begin + 5 * minute;
        entry.warningSent = true;
    });
    add("refused", [](auto& entry) {
        entry.lastSendAttemptTime = begin;
        entry.hasDeliverable = false;
    });
    const auto next = [&](int minutes, bool mayStart = true) -> std::string {
        const auto choice = queue.selectNext(begin + minutes * minute, mayStart);
        if (!choice) return "nothing";
        const char* const names[] = {"start ", "warn ", "fail ", "finish "};
        return names[int(choice->action)] + choice->entry.fileName;
    };
    EXPECT_EQ(next(5, false), "fail refused");
    EXPECT_EQ(next(5, false), "nothing");
    EXPECT_EQ(next(5), "start new");
    EXPECT_EQ(next(10), "nothing");
    EXPECT_EQ(queue.nextDue(true), begin + 11 * minute);
    EXPECT_EQ(queue.nextDue(false), begin + 60 * minute);
    EXPECT_EQ(next(60, false), "warn tried");
    EXPECT_EQ(queue.nextDue(false), begin + 180 * minute);
    settings = std::make_shared<OutMailSettings>(*settings);
    settings->queueLifeMins = 100;
    queue.applySettings(settings);
    EXPECT_EQ(next(99, false), "nothing");
    EXPECT_EQ(next(100), "fail warned");
    EXPECT_EQ(queue.size(), 0u);
}

class OutMailQueueTest : public ::testing::Test {
protected:
    static constexpr platform::FileTime minute = 60'000'000'000, begin = 100'000 * minute;

    OutMailQueueTest() { queue.applySettings(std::make_shared<const OutMailSettings>()); }
    void add(std::string_view name, int queued, int tried = 0, std::string_view domain = "b.org") {
        OutMailQueueEntry entry;
        entry.fileName = name;
        entry.queueEntryTime = begin + queued * minute;
        entry.lastSendAttemptTime = tried == 0 ? 0 : begin + tried * minute;
        entry.domains.emplace_back(domain);
        queue.add(std::move(entry));
    }
    std::string next(int minutes, bool mayStart = true) {
        const auto choice = queue.selectNext(begin + minutes * minute, mayStart);
        if (!choice) return "nothing";
        if (choice->action == OutMailQueue::Action::start) queue.connect(choice->destination);
        return (choice->action == OutMailQueue::Action::start ? "start " : "fail ") + choice->entry.fileName;
    }
    OutMailQueue queue;
};

TEST_F(OutMailQueueTest, NothingIsGivenUpBeforeItsTurn) {
    add("old", -1000, -900);
    add("older", -2000);
    EXPECT_EQ(next(0, false), "nothing");
    EXPECT_EQ(next(0), "start older");
    EXPECT_EQ(next(0), "start old");
    add("old", -1000, 1);  // it has had it
    add("waiting", 1);     // and finds no connection
    EXPECT_EQ(next(1, false), "fail old");
    for (int now = 30; now < 181; now += 30) EXPECT_EQ(next(now, false), "nothing") << now;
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
    for (const auto& [most, share] : {std::pair(20u, 5), {3u, 1}, {0u, 1}}) {
        OutMailSettings settings;
        settings.maxOutboundConnections = most;
        StaticRoute route;
        route.domain = "relayed.org";
        route.route.method.value = OutgoingRoute::toRelay;
        route.route.relayHost = "relay.example";
        ASSERT_TRUE(settings.staticRoutes.add(route));
        queue.takeAll();
        queue.applySettings(std::make_shared<const OutMailSettings>(settings));
        for (const char* domain : {"b.org", "B.ORG", "relayed.org"})
            for (int i = 0; i < 10; ++i) add(domain, 0, 0, domain);
        int started = 0;
        while (next(1) != "nothing") ++started;
        EXPECT_EQ(started, 2 * share);
        add("free", 1, 0, "c.org");
        EXPECT_EQ(next(1), "start free");
        EXPECT_EQ(queue.nextDue(true), begin + 181 * minute);  // to give them up
        queue.disconnect("b.org");
        EXPECT_EQ(next(1), "start b.org");
        EXPECT_EQ(next(1), "nothing");
    }
}

}  // namespace
}  // namespace ovx
