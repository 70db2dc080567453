#include "message/server_mails.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "testing/message/test_emails.h"
namespace ovx {
namespace {
using namespace std::literals;

class ServerMails : public testing::Test {
protected:
    static EmailPtr make(std::string_view sender, std::string_view header = {}, bool trusted = false) {
        EmailPtr mail = TestEmails::make("From: x@far.example\n" + std::string(header) + "\nHello", trusted);
        mail->setEnvelopeSender(EmailAddress(sender));
        return mail;
    }
    TestEmails emails;
    AutomaticAnswers answers;
};

TEST_F(ServerMails, OnlyAProvenSenderHearsWhatBecameOfHisMail) {
    EXPECT_TRUE(maySenderBeTold(*make("ann@far.example", {}, true)));
    EXPECT_FALSE(maySenderBeTold(*make("ann@far.example")));
    EXPECT_FALSE(maySenderBeTold(*make("", {}, true)));
}

TEST_F(ServerMails, MachinesGetNoAnswer) {
    for (const std::string_view sender :
         {"", "MAILER-DAEMON@far.example", "owner-news@far.example", "news-request@far.example",
          "news-bounces+ann=example.org@far.example", "no-reply@far.example"})
        EXPECT_FALSE(answers.claim("ann", *make(sender))) << sender;
    const std::string manyFields = [] {
        std::string all;
        for (int i = 0; i < 50; ++i) all += "X-Other: x\n";
        return all;
    }();
    for (const std::string& header :
         {"Auto-Submitted: auto-replied\n"s, "auto-submitted: Auto-Generated; x=y\n"s, "Precedence: bulk\n"s,
          "Precedence: list\n"s, "List-Id: <news.far.example>\n"s, manyFields + "Precedence: junk\n"})
        EXPECT_FALSE(answers.claim("ann", *make("bob@far.example", header))) << header;
    const EmailPtr forged = make("bob@far.example");
    forged->setSPFResult(SPFResult::fail);
    EXPECT_FALSE(answers.claim("ann", *forged));
    const auto collected = [&](std::string_view sender, std::string_view date) {
        EmailPtr mail = make(sender, "Date: " + std::string(date) + "\n");
        mail->addOriginEvent(EmailOrigin::pop3Retrieval);
        return mail;
    };
    EXPECT_FALSE(answers.claim("ann", *collected("eve@far.example", "Fri, 5 Jan 2024 09:08:07 +0100")));
    EXPECT_TRUE(answers.claim("ann", *collected("eve@far.example", "Mon, 5 Jan 2099 09:08:07 +0100")));  // by her clock
    EXPECT_TRUE(answers.claim("ann", *make("bob@far.example", "Auto-Submitted: no (a person)\nPrecedence: urgent\n")));
}

TEST_F(ServerMails, APersonGetsOneAnswerADayAlsoOverARestart) {
    const EmailPtr mail = make("bob@far.example");
    answers.keepIn("answers.txt");
    EXPECT_TRUE(answers.claim("ann", *mail));
    EXPECT_FALSE(answers.claim("ANN", *make("Bob@far.example")));
    EXPECT_TRUE(answers.claim("carl", *mail));
    platform::ClockShift later(23h);
    AutomaticAnswers restarted;
    restarted.keepIn("answers.txt");
    EXPECT_FALSE(restarted.claim("ann", *mail));
    later.advance(2h);
    EXPECT_TRUE(restarted.claim("ann", *mail));
    EXPECT_TRUE(restarted.claim("dora", *mail));
    later.advance(-25h);  // a clock that was wrong silences nobody
    AutomaticAnswers corrected;
    corrected.keepIn("answers.txt");
    EXPECT_TRUE(corrected.claim("dora", *mail));
}

}  // namespace
}  // namespace ovx
