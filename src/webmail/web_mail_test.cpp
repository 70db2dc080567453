// What a running server cannot be brought to do from outside.
#include <gmock/gmock.h>

#include "platform/clock.h"
#include "service/mail_send_usage.h"
#include "testing/full_disk.h"
#include "testing/webmail/test_web_mail.h"
namespace ovx {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

struct WebMailTest : testing::Test, TestWebMail {
    std::size_t countIn(const std::string& folder) {
        return get("folder?folder=" + folder).get("data").get("emails").size();
    }
    void allowSignUps() {
        set([](WebMailSettings& s) {
            s.enableAutoSignups = true;
            s.useAntiBotGraphicOnSignup = s.requiredSignupPasswordResetQuestion = false;
            s.signupDomains = {{"example.com", false, ""}};
        });
    }
    std::string signUp(const std::string& user) {
        return errorOf("register", "domain=example.com&password=pass&confirmPassword=pass&username=" + user);
    }
};

TEST_F(WebMailTest, MailThatTheSorterRefusesIsNotSent) {
    logIn("ann");
    const std::string form = "to=bob@example.com&usecopyto=1&body=Hello";
    ASSERT_EQ(errorOf("composesavedraft", form), "");
    const auto draft = get("folder?folder=Drafts").get("data").get("emails").at(0).get("uid").asInt();
    ASSERT_FALSE(get("compose?mode=edit&uid=" + std::to_string(draft)).has("errors"));

    sorter.refuses = true;
    EXPECT_EQ(errorOf("composesend", form), "errorSendFailed");
    EXPECT_EQ(countIn("Sent") + countIn("Deleted"), 0u);
    EXPECT_EQ(countIn("Drafts"), 1u);
    EXPECT_FALSE(systems.sendUsage.checkSender("ann@example.com", {.mails = 1}));

    const auto asking = deliver("ann", "Inbox", "Disposition-Notification-To: bob@example.com\r\n\r\n");
    countIn("Inbox");
    EXPECT_EQ(errorOf("emailreadreceipt", "sendReceipt=true&uid=" + std::to_string(asking)), "");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Send Read Receipt]"));

    sorter.refuses = false;
    EXPECT_EQ(errorOf("composesend", form), "");
    EXPECT_EQ(countIn("Sent"), 1u);
    EXPECT_EQ(countIn("Drafts"), 0u);
    EXPECT_TRUE(systems.sendUsage.checkSender("ann@example.com", {.mails = 1}));
}

TEST_F(WebMailTest, ALongMailIsQuotedWhole) {
    std::string text = "Subject: Long\r\n\r\n";
    for (int line = 0; line < 30000; ++line) text += std::string(70, 'x') + "\r\n";
    const auto uid = deliver("ann", "Inbox", text + "The end\r\n");
    logIn("ann");
    countIn("Inbox");
    const std::string body = get("compose?mode=reply&uid=" + std::to_string(uid)).get("data").get("body").asText();
    EXPECT_TRUE(body.size() > text.size() && body.ends_with("The end<br></div>"));
}

TEST_F(WebMailTest, SessionsEndWhenIdleAndOutliveANewInitialisation) {
    Neighbours::addRemoteMailbox(*open("ann"), "pop.example.net");
    logIn("ann");
    EXPECT_THAT(neighbours.fetched, testing::ElementsAre("pop.example.net for ann@example.com"));
    set([](WebMailSettings& s) { s.maxSessions = 1; });
    service.deinit();
    EXPECT_TRUE(get("folder").get("data").get("canTriggerPop3Retrievals").asBool());
    EXPECT_EQ(errorOf("login", "username=bob@example.com&password=secret"), "errorMaxSessions");
    const platform::ClockShift later(121min);
    EXPECT_EQ(get("folder").get("invalidSessionId").asText(), sessionId);
}

TEST_F(WebMailTest, SignUpsAreCountedByDate) {
    allowSignUps();
    set([](WebMailSettings& s) { s.maxSignupsPerDay = 1; });
    EXPECT_EQ(signUp("one"), "");
    EXPECT_EQ(signUp("two"), "errorRegister");
    platform::ClockShift later(0h);
    const int day = DateTime::now().dayOfMonth();
    do later.advance(24h);
    while (DateTime::now().dayOfMonth() != day);
    EXPECT_EQ(signUp("two"), "");
}

TEST_F(WebMailTest, ASignUpThatIsNotSavedLeavesNoAccount) {
    allowSignUps();
    for (int i = 0; i < 200; ++i) user("user" + std::to_string(i), "example.com");  // too many for what follows
    load();
    for (const bool clones : {false, true}) {
        set([&](WebMailSettings& s) {
            s.useCloneUser = clones;
            s.cloneUser = EmailAddress("ann@example.com");
        });
        {
            const FullDisk full(8000);
            EXPECT_EQ(signUp("new"), "errorRegister");
        }
        EXPECT_FALSE(accounts.userExists("new", "example.com"));
        EXPECT_FALSE(accounts.isEditLockHeld());
        EXPECT_TRUE(platform::folderIsAbsent(file("example.com\\new")));
    }
    EXPECT_EQ(signUp("new"), "");
}

}  // namespace
}  // namespace ovx
