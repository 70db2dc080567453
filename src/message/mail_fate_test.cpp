#include "message/mail_fate.h"

#include <gtest/gtest.h>

#include "testing/message/test_emails.h"
#include "testing/service/test_systems.h"
namespace ovx {
namespace {

Recipient sentOn(std::string_view address, std::string_view by) {
    Recipient recipient(address);
    recipient.sentOnBy.add(by);
    recipient.concernsSender = false;
    return recipient;
}

TEST(MailFate, NobodyLosesAMailInSilence) {
    Recipient both("x@far.org");
    both.join(sentOn("x@far.org", "ann@a.com"));
    const Recipient named("x@far.org"), owned = sentOn("x@far.org", "ann@a.com");
    Recipient backedUp = named, lastReader = named, copied = named;  // to him, who sends it on and has it himself
    backedUp.isBackedUp = lastReader.isLastReader = true;
    copied.concernsSender = false;
    const auto show = [](const Fate& fate) {
        return std::string(fate.waits ? "waits" : "") + (fate.goesBack ? "back" : "") + (fate.isTold ? "told" : "") +
               (fate.isKept ? "kept" : "") + (fate.isSetAside ? "aside" : "") + (fate.ends() ? "ends" : "");
    };
    struct Row {
        Obstacle obstacle;
        const char *owned, *told, *both, *neither;
    };
    for (const Row& row : {Row{Obstacle::busy, "waits", "waits", "waits", "waits"},
                           {Obstacle::passing, "waits", "waits", "waits", "waits"},
                           {Obstacle::lasting, "waits", "told", "backtold", "waits"},
                           {Obstacle::overdue, "back", "told", "backtold", "waits"},
                           {Obstacle::final, "back", "told", "backtold", "ends"}}) {
        SCOPED_TRACE(int(row.obstacle));
        EXPECT_EQ(show(fateOf(owned, row.obstacle, true)), row.owned);
        EXPECT_EQ(show(fateOf(named, row.obstacle, true)), row.told);
        EXPECT_EQ(show(fateOf(both, row.obstacle, true)), row.both);
        EXPECT_EQ(show(fateOf(named, row.obstacle, false)), row.neither);
        EXPECT_EQ(show(fateOf(backedUp, row.obstacle, true)), row.told);
        EXPECT_EQ(show(fateOf(backedUp, row.obstacle, false)), row.obstacle < Obstacle::overdue ? "waits" : "kept");
        EXPECT_EQ(show(fateOf(copied, row.obstacle, true)), row.obstacle < Obstacle::overdue ? "waits" : "ends");
        EXPECT_EQ(show(fateOf(lastReader, row.obstacle, true)), row.obstacle < Obstacle::final ? "waits" : "aside");
    }
}

TEST(MailFate, EachOwnerHasItBackOnce) {
    const TestEmails emails;
    TestSystems systems;
    LogFile log;
    const EmailPtr mail = TestEmails::make("Subject: s\n\nText", false);
    mail->setEnvelopeSender(EmailAddress("eve@far.org"));
    for (const char* next : {"x@far.org", "y@far.org"})
        ASSERT_TRUE(mail->addRecipient(sentOn(next, "ann@a.com"), 10, true));
    ASSERT_TRUE(mail->addRecipient(sentOn("y@far.org", "bob@a.com"), 10, true));
    std::vector<EmailPtr> made;
    const Unserved refused{mail->getRecipient(0), Obstacle::final, "No."};
    EXPECT_TRUE(settle(*mail, {refused}, systems, Logging(log, systems.messages), made).empty());
    ASSERT_EQ(made.size(), 1u);
    EXPECT_EQ(made[0]->getRecipients(), std::vector<Recipient>{Recipient("ann@a.com")});
    EXPECT_TRUE(made[0]->getEnvelope().passedAccounts.contains("ann@a.com"));
    EXPECT_EQ(mail->getRecipient(1).sentOnBy.items(), std::vector<std::string>{"bob@a.com"});
}

}  // namespace
}  // namespace ovx
