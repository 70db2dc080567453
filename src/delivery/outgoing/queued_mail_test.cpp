#include "delivery/outgoing/queued_mail.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "core/files/shared_flush.h"
#include "testing/full_disk.h"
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

    QueuedMail::Attempt attempt;
    for (int i = 0; i < 3; ++i) attempt = mail.beginAttempt({"B.org", "c.org"});
    mail.note(EmailAddress("y@b.org"), RecipientOutcome::rejected(Verdict::refused, "550 " + std::string(300, 'n')));
    mail.noteWarning();
    ASSERT_TRUE(mail.save());
    QueuedMail killed(folder);  // before another host was asked for him
    ASSERT_EQ(killed.load(mail.getFileName()), QueuedMail::Loaded::yes);
    EXPECT_FALSE(killed.getStatus().hasRefused());
    (void)mail.endAttempt(attempt, false);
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

TEST(QueuedMail, WhoeverMaySpoilItForOthersComesLastAndNobodyAlways) {
    const TestEmails emails;
    const EmailPtr email = TestEmails::make("Subject: s\n\nText");
    for (const char* address : {"a@b.org", "b@b.org", "c@b.org", "d@b.org", "e@b.org"})
        ASSERT_TRUE(email->addRecipient(EmailAddress(address), 10, false));
    QueuedMail mail(emails.folder().path());
    ASSERT_TRUE(mail.create(*email, "", 0));
    mail.noteMostTogether({EmailAddress("a@b.org"), EmailAddress("b@b.org"), EmailAddress("c@b.org")}, 1);
    mail.noteMostTogether({EmailAddress("d@b.org")}, 2);
    // A server gives up at the first, third and first of them, which another start remembers.
    for (const auto& [expected, askedLast] : {std::pair("edabc", 0u), {"dabce", 2u}, {"daceb", 0u}, {"acebd", 0u}}) {
        const auto attempt = mail.beginAttempt({"b.org"});
        std::string order;
        for (const EmailAddress& one : attempt.recipients) order += one.getAddress().front();
        EXPECT_EQ(order, expected);
        mail.noteAskedLast(attempt.recipients[askedLast]);
        (void)mail.endAttempt(attempt, askedLast == 2);
    }
    ASSERT_TRUE(mail.save());
    QueuedMail again(emails.folder().path());
    ASSERT_EQ(again.load(mail.getFileName()), QueuedMail::Loaded::yes);
    EXPECT_EQ(again.beginAttempt({"b.org"}).recipients.front().getAddress(), "c@b.org");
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
    EXPECT_EQ(mail.getStatus().collectDomains(), (std::vector<std::string>{"b.org", "c.org"}));

    // Who was refused is not asked for again, and an attempt that was cut short says nothing.
    const auto attempt = mail.beginAttempt({"B.org", "c.org"});
    EXPECT_EQ(attempt.recipients.size(), 3u);
    for (const char* address : {"y@b.org", "z@c.org"}) hear(address, Verdict::hostRefuses, "554 you");
    EXPECT_EQ(mail.giveUp(QueuedMail::GivenUp::refused).size(), 1u);  // the others may still find a better host
    mail.endGivingUp(false);
    const auto left = mail.endAttempt(attempt, true);
    EXPECT_TRUE(left.waiting && !left.refused);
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

TEST(QueuedMail, AHostHasNotNamedWhomAnAccountRedirectsTo) {
    const TestEmails emails;
    const EmailPtr email = TestEmails::make("Subject: s\n\nText");
    email->setSMTPFromHost("first.far.org");
    Recipient next("x@far.org");
    ASSERT_TRUE(email->addRecipient(next, 10, false));
    EXPECT_TRUE(OutMailEnvelope(*email, {}).isFromHost);
    next.broughtBy = "ann@a.com";  // who keeps a copy
    email->setRecipients({next});
    EXPECT_FALSE(OutMailEnvelope(*email, {}).isFromHost);
}

TEST(QueuedMail, AnotherStartKnowsWhosePlacesItTakes) {
    const TestEmails emails;
    const EmailPtr email = TestEmails::make("Subject: s\n\nText");
    Recipient next("x@far.org");
    next.broughtBy = "ann@a.com";
    next.customer = "a.com";
    email->setRecipients({next, Recipient("y@far.org")});
    QueuedMail mail(emails.folder().path()), again(emails.folder().path());
    ASSERT_TRUE(mail.create(*email, "", 0, {"bob@b.org", "b.org"}) && mail.save());
    ASSERT_EQ(again.load(mail.getFileName()), QueuedMail::Loaded::yes);
    const std::vector<OutMailHolder> holders{{"bob@b.org", "b.org"}, {"ann@a.com", OutMailHolder::sendingOn("a.com")}};
    EXPECT_EQ(again.getStatus().collectHolders(), holders);
    const auto attempt = again.beginAttempt({"far.org"});
    EXPECT_EQ(again.endAttempt(attempt, false).holders, holders);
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

TEST(QueuedMail, WhoGotItWhileTheDiskWasFullIsWrittenDownLater) {
    const TestEmails emails;
    const EmailPtr email = TestEmails::make("Subject: s\n\nText");
    for (const char* address : {"a@b.org", "b@b.org", "c@b.org", "d@b.org"})
        ASSERT_TRUE(email->addRecipient(EmailAddress(address), 10, false));
    QueuedMail mail(emails.folder().path());
    ASSERT_TRUE(mail.create(*email, "", 0) && mail.save());
    const auto serveWithoutRoom = [&](const char* address) {
        const FullDisk full;
        mail.noteServed({EmailAddress(address)}, false);
    };
    const auto showFiles = [&] {
        QueuedMail again(emails.folder().path());
        EXPECT_EQ(again.load(mail.getFileName()), QueuedMail::Loaded::yes);
        return show(again.getStatus());
    };
    serveWithoutRoom("a@b.org");
    mail.noteServed({EmailAddress("b@b.org")}, false);
    EXPECT_EQ(showFiles(), "c@b.org=Unreachable. d@b.org=Unreachable. | a@b.org b@b.org");
    serveWithoutRoom("c@b.org");
    EXPECT_TRUE(mail.save());
    EXPECT_EQ(showFiles(), "d@b.org=Unreachable. | a@b.org b@b.org c@b.org");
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

}  // namespace
}  // namespace ovx
