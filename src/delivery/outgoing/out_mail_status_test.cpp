#include "delivery/outgoing/out_mail_status.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "core/files/shared_flush.h"
#include "delivery/outgoing/out_mail_queue.h"
#include "testing/message/test_emails.h"

namespace ovx {
namespace {

std::vector<EmailAddress> addresses(std::initializer_list<std::string_view> texts) {
    std::vector<EmailAddress> all;
    for (const std::string_view text : texts) all.emplace_back(text);
    return all;
}
std::string show(const OutMailStatus& status) {
    std::string all;
    for (const auto& waiting : status.notSentTo) all += waiting.address.getAddress() + "=" + waiting.reason.str() + " ";
    all += "|";
    for (const EmailAddress& address : status.sentTo) all += " " + address.getAddress();
    return all;
}

TEST(OutMailStatus, LivesInAPairOfFiles) {
    const TestEmails emails;
    const std::string folder = emails.folder().path();
    const EmailPtr mail = TestEmails::make("Subject: s\n\nText");
    mail->setEnvelopeSender(EmailAddress("ann@a.com", "Ann"));
    for (const char* recipient : {"x@b.org", "y@b.org", "x@b.org", "z@c.org"})
        ASSERT_TRUE(mail->addRecipient(EmailAddress(recipient), 10, false));
    SharedFlush flush;
    OutMailStatus status;
    ASSERT_TRUE(status.createFromEmail(folder, *mail, "First: field", 7, flush));
    EXPECT_TRUE(status.getFileName().starts_with("7_20")) << status.getFileName();
    EXPECT_EQ(platform::readFile(status.getStatusPath() + ".txt"), "First: field\r\n" + TestEmails::textOf(*mail));

    status.markSent(EmailAddress("X@B.org"));
    status.markSent(EmailAddress("z@c.org"));
    status.setRecipientText(EmailAddress("y@b.org"), "Rejected with: 550 " + std::string(300, 'n'));
    status.lastSendAttemptTime = status.queueEntryTime;
    status.sendAttemptCount = 3;
    status.warningSent = true;
    ASSERT_TRUE(status.save());
    OutMailStatus again;
    ASSERT_EQ(again.load(folder, status.getFileName()), OutMailStatus::Loaded::yes);
    EXPECT_EQ(show(again),
              "y@b.org=Rejected with: 550 " + std::string(237, 'n') + " x@b.org=Unreachable. | X@B.org z@c.org");
    EXPECT_EQ(again.from.formatForHeader(), "<ann@a.com>");
    EXPECT_EQ(again.originalFromIp.toString(), "10.0.0.1");
    EXPECT_EQ(again.sendAttemptCount, 3u);
    EXPECT_TRUE(again.warningSent);
    EXPECT_EQ(again.queueEntryTime, status.queueEntryTime / 1'000'000'000 * 1'000'000'000);  // whole seconds
    EXPECT_EQ(again.lastSendAttemptTime, again.queueEntryTime);

    EXPECT_TRUE(again.removeFiles());
    EXPECT_EQ(again.load(folder, status.getFileName()), OutMailStatus::Loaded::gone);
}

TEST(OutMailStatus, ALaterFailureNeverHidesARefusal) {
    OutMailStatus status;
    for (const EmailAddress& address : addresses({"x@b.org", "y@B.ORG", "z@c.org", "z@c.org"}))
        status.notSentTo.push_back({address, "Unreachable."});
    const auto list = addresses({"x@b.org", "y@b.org", "z@c.org"});
    status.setTextForDomain("b.org", false, {}, 0, "Rejected with: 451 Later");
    EXPECT_EQ(show(status),
              "x@b.org=Rejected with: 451 Later y@B.ORG=Rejected with: 451 Later z@c.org=Unreachable. "
              "z@c.org=Unreachable. |");
    status.setRecipientText(list[0], "Rejected with: 550 No");
    status.setRecipientText(list[0], "Rejected with: 450 Come again");
    status.setTextForDomain("b.org", false, {}, 0, "Down");
    status.setTextForDomain("", true, list, 2, "Away");
    EXPECT_EQ(show(status), "x@b.org=Rejected with: 550 No y@B.ORG=Down z@c.org=Away z@c.org=Away |");
    EXPECT_TRUE(status.hasDeliverable());
    status.setTextForList(list, 1, "Rejected with: 554 Neither");
    EXPECT_FALSE(status.hasDeliverable());
    EXPECT_EQ(status.collectDomains(), (std::vector<std::string>{"b.org", "c.org"}));
    EXPECT_EQ(status.collectRecipients("B.org").size(), 2u);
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
        const char* const names[] = {"start ", "warn ", "fail ", "remove ", "finish "};
        return names[int(choice->action)] + choice->entry.fileName;
    };
    EXPECT_EQ(next(0, false), "fail refused");
    EXPECT_EQ(next(0, false), "nothing");
    EXPECT_EQ(next(0), "start new");
    EXPECT_EQ(next(10), "nothing");
    EXPECT_EQ(queue.nextDue(true), begin + 11 * minute);
    EXPECT_EQ(queue.nextDue(false), begin + 60 * minute);
    EXPECT_EQ(next(60, false), "warn tried");
    EXPECT_EQ(queue.nextDue(false), begin + 180 * minute);
    settings = std::make_shared<OutMailSettings>(*settings);
    settings->queueLifeMins = 100;
    settings->useSendFailureMails = false;
    queue.applySettings(settings);
    EXPECT_EQ(next(99, false), "nothing");
    EXPECT_EQ(next(100), "remove warned");
    EXPECT_EQ(queue.size(), 0u);
}

}  // namespace
}  // namespace ovx
