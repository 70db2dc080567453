#include "delivery/sorting/mail_loop_protection.h"

#include <gtest/gtest.h>

#include "core/text/strings.h"
#include "testing/delivery/test_delivery.h"

namespace ovx {
namespace {

class MailLoopProtectionTest : public ::testing::Test, protected TestDelivery {
protected:
    void limit(unsigned similar, unsigned perPair) {
        change([&](MailServerSettings& settings) {
            settings.maxSimilarMails = similar;
            settings.maxMailsPerPair = perPair;
        });
    }
    // Who was refused, and who is left.
    std::string check(std::initializer_list<std::string_view> recipients, std::string_view subject,
                      std::string_view sender = "ann@a.com") {
        const EmailPtr mail = makeMail(recipients, sender, subject);
        std::string result;
        for (const MailLoopHit& hit : protection.checkEmail(*mail))
            result += hit.from.getAddress() + ">" + hit.to.getAddress() + " " + std::to_string(int(hit.code)) + " ";
        result += "|";
        for (const EmailAddress& left : mail->getRecipients()) result += " " + left.getAddress();
        return result;
    }
    platform::ClockShift clock{std::chrono::milliseconds(0)};
    MailLoopProtection protection{systems};
};

TEST_F(MailLoopProtectionTest, SimilarMailsPassUpToTheLimit) {
    limit(3, 100);
    for (const char* subject : {"Re: Order 17", "RE: order 18", "Fwd: Order19"})
        EXPECT_EQ(check({"x@b.org"}, subject), "| x@b.org");
    EXPECT_EQ(check({"X@B.org", "y@b.org"}, "order 20"), "ann@a.com>X@B.org 159 | y@b.org");
    EXPECT_EQ(check({"x@b.org"}, "Another"), "| x@b.org");
    clock.advance(std::chrono::hours(25));
    EXPECT_EQ(check({"x@b.org"}, "order 21"), "| x@b.org");
    limit(0, 0);
    change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
    EXPECT_EQ(check({"x@b.org"}, "order 22"), "| x@b.org");
}

TEST_F(MailLoopProtectionTest, LocalPeopleHearOfItAFewTimes) {
    limit(100, 1);
    change([](MailServerSettings& settings) {
        settings.useInsertCopyOfLoopedMailsInto = true;
        settings.insertCopyOfLoopedMailsInto.items = {EmailAddress("bob@a.com")};
    });
    EXPECT_EQ(check({"bob@a.com"}, "s"), "| bob@a.com");
    for (int i = 0; i < 7; ++i) EXPECT_EQ(check({"bob@a.com"}, "s"), "ann@a.com>bob@a.com 160 |");
    EXPECT_EQ(inbox("ann").size(), 5u);
    EXPECT_TRUE(containsText(inbox("ann")[0], "undeliverable email")) << inbox("ann")[0];
    EXPECT_TRUE(containsText(inbox("ann")[0], "\r\nIn-Reply-To: <1@a.com>\r\n"));
    const auto bob = inbox("bob");
    ASSERT_EQ(bob.size(), 2u);  // a copy and a notice, for the first time only
    EXPECT_TRUE(containsText(bob[0], "How are you?"));
    EXPECT_TRUE(containsText(bob[1], "loop protection limit reached"));
}

TEST_F(MailLoopProtectionTest, ANamelessSenderIsTheOneOfTheHeader) {
    limit(100, 0);
    EXPECT_EQ(check({"x@b.org"}, "s", ""), "ann@a.com>x@b.org 160 |");
    const EmailPtr mail = TestEmails::make("Subject: s\n\n");
    (void)mail->addRecipient(EmailAddress("x@b.org"), 1, false);
    EXPECT_EQ(protection.checkEmail(*mail).at(0).from.getAddress(), "unknown@unknown");
}

}  // namespace
}  // namespace ovx
