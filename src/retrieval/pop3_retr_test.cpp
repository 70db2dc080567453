#include <gmock/gmock.h>

#include "accounts/edit_session.h"
#include "accounts/user_edit.h"
#include "store/login_retrievals.h"
#include "testing/retrieval/test_retrieval.h"
using namespace ovx;
using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

namespace {

class POP3RetrTest : public TestRetrieval {
protected:
    POP3RetrConnection mailboxOf(std::string_view user, bool enabled = true) const {
        POP3RetrConnection other = mailbox;
        other.user = user;
        other.enabled = enabled;
        return other;
    }
    POP3RetrAuto& addAutomatic(std::string_view user, bool enabled = true) {
        POP3RetrAuto& retrieval = settings.retrievals.emplace_back();
        retrieval.connection = mailboxOf(user, enabled);
        retrieval.setForAddresses({EmailAddress("bob@example.com")});
        return retrieval;
    }
    std::string awaitLog(std::string_view text) {
        std::string all;
        EXPECT_TRUE(waitUntil([&] { return (all += takeLog()).find(text) != all.npos; })) << all;
        return all;
    }
};

TEST_F(POP3RetrTest, QueuesEachRemoteAccountOnceWhileThereIsRoom) {
    EXPECT_EQ(trigger({mailbox}).error(), MessageId::pop3RetrDisabled);
    platform::WakeUp goOn;
    remote.setScript([&](std::string_view, std::string&) { (void)goOn.wait(std::chrono::minutes(1)); });
    settings.maxConnections = 0;  // counts as 1: that one is held up, and the others wait for it
    settings.maxQueueSize = 4;
    addAutomatic("off", false);
    for (const char* user : {"a", "A", "b", "c", "d"}) addAutomatic(user);
    service.applySettings(settings);
    EXPECT_EQ(trigger({mailbox}).error(), MessageId::pop3RetrDisabled);  // not started yet
    apply();

    EXPECT_TRUE(trigger({mailbox}));
    EXPECT_EQ(trigger({mailboxOf("Far")}).error(), MessageId::pop3RetrBeingProcessed);
    POP3RetrConnection otherPassword = mailbox;
    otherPassword.password = "AWAY";
    EXPECT_TRUE(trigger({otherPassword, mailbox}));
    EXPECT_TRUE(service.triggerAutomaticRetrievals());
    EXPECT_THAT(awaitLog("Unable to add 2 requests due to queue being full."),
                AllOf(HasSubstr("Success: Action=[Add Request To Queue], Details=[By IP=10.0.0.1, Host=127.0.0.1:"),
                      HasSubstr("Failed: Action=[Auto-Poll Add Request To Queue], Details=[Host="),
                      HasSubstr("Success: Action=[Auto-Poll Add Request To Queue], Details=[Host=")));
    EXPECT_EQ(service.triggerAutomaticRetrieval(settings.retrievals[0]).error(), MessageId::pop3RetrQueueFull);
    EXPECT_EQ(service.statusText(), "1 connections - 0 KB in and 0 KB out. 4 entries in queue.");

    goOn.set();
    awaitEnd();
    EXPECT_TRUE(service.triggerAutomaticRetrieval(settings.retrievals[0]));  // though it is disabled
    awaitEnd();
    const std::string visit = "(connection)|USER|PASS|LIST|UIDL|QUIT";
    EXPECT_EQ(remote.takeTalk(), visit + "|" + visit + "|" + visit + "|" + visit + "|" + visit);
}

// The first download is held up, and the others wait for it.
TEST_F(POP3RetrTest, NobodyFillsTheQueueForOthers) {
    platform::WakeUp goOn;
    std::atomic<bool> isCatsFetched = false;
    remote.setScript([&](std::string_view command, std::string&) {
        (void)goOn.wait(std::chrono::minutes(1));
        if (command == "USER cat's") isCatsFetched = true;
    });
    settings.maxConnections = 1;
    settings.maxQueueSize = 20;
    user("cat", "example.com");
    load();
    apply();
    const auto triggerFor = [&](std::string_view account, const std::string& mailboxUser) {
        POP3RetrUser list;
        EXPECT_TRUE(list.addConnection(mailboxOf(mailboxUser)));
        return bool(service.triggerUserRetrievals(IPAddress("10.0.0.1"), EmailAddress(account), list));
    };
    ASSERT_TRUE(triggerFor("bob@example.com", "held"));
    ASSERT_TRUE(waitUntil([&] { return service.getTraffic().connections == 1; }));
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(triggerFor("ann@example.com", "changed" + std::to_string(i))) << i;
    EXPECT_EQ(service.queuedCount(), 2u) << "what she no longer has has left";

    for (int i = 0; i < 30; ++i) (void)triggerFor("made" + std::to_string(i) + "@evil.test", std::to_string(i));
    EXPECT_EQ(service.queuedCount(), 20u);
    EXPECT_TRUE(triggerFor("cat@example.com", "cat's"));
    for (int i = 0; i < 30; ++i) (void)triggerFor("more" + std::to_string(i) + "@evil.test", std::to_string(i));
    EXPECT_EQ(service.queuedCount(), 20u);
    goOn.set();
    awaitEnd();
    EXPECT_TRUE(isCatsFetched);
}

TEST_F(POP3RetrTest, WhoeverGetsAnAddressGetsNothingThatTheFormerOneAskedFor) {
    platform::WakeUp goOn;
    remote.setScript([&](std::string_view command, std::string& reply) {
        (void)goOn.wait(std::chrono::minutes(1));
        if (command == "USER held") reply = "-ERR no\r\n";
    });
    offer({"hers"});
    remote.add("large", "\r\n" + std::string(20'000, 'x') + "\r\n");
    change([](MailServerSettings& s) { s.maxMailSizeKB = 10; });
    settings.maxConnections = 1;
    apply();
    ASSERT_TRUE(trigger({mailboxOf("held"), mailbox}));
    ASSERT_TRUE(waitUntil([&] { return service.getTraffic().connections == 1; }));
    const UserEdit ann = *accounts.getUser("ann", "example.com");
    std::vector<MessageId> errors;
    const EditHandle session = accounts.beginEdit(true, errors);
    ASSERT_TRUE(session->deleteUsers({"ann"}, "example.com", true) && session->addUser(ann));
    goOn.set();
    awaitEnd();
    EmailAddress to("ann@example.com");
    for (const auto& kept : mails.take())
        EXPECT_FALSE(accounts.getRegistry()->resolveWritten(to, kept.mail->getEnvelope().writtenAt)) << kept.text();
    EXPECT_THAT(remote.ids(), ElementsAre("hers", "large"));
}

// Whoever guesses at somebody else's remote password hears the same of a right guess as of a wrong one.
TEST_F(POP3RetrTest, NobodyLearnsWhatIsFetchedForOthers) {
    platform::WakeUp goOn;
    remote.setScript([&](std::string_view, std::string&) { (void)goOn.wait(std::chrono::minutes(1)); });
    apply();
    ASSERT_TRUE(trigger({mailbox}));
    ASSERT_TRUE(waitUntil([&] { return service.getTraffic().connections == 1; }));
    POP3RetrUser guess;
    ASSERT_TRUE(guess.addConnection(mailbox));
    EXPECT_TRUE(service.triggerUserRetrievals(IPAddress("10.0.0.2"), EmailAddress("eve@evil.test"), guess));
    addAutomatic("other");
    apply();
    EXPECT_TRUE(service.triggerAutomaticRetrieval(settings.retrievals[0]));
    ASSERT_TRUE(waitUntil([&] { return service.getTraffic().connections == 2; }));
    EXPECT_EQ(service.queuedCount(), 3u) << "one at a time has a remote mailbox open";
    goOn.set();
    awaitEnd();
}

TEST_F(POP3RetrTest, TellsWhyAFetchHasFailedAndTriesNoRefusedPasswordAtEachLogin) {
    const auto ann = *accounts.openAccount("TEST", "ann", "example.com", false);
    POP3RetrUser list;
    ASSERT_TRUE(list.addConnection(mailbox) && ann->save(list));
    const auto failure = [&] { return service.conditionOf(ann->getEmailAddress(), mailbox).failure; };
    const auto isFetchedAtLogin = [&] {
        remote.takeTalk();
        triggerRetrievalsOfLogin(service, IPAddress("10.0.0.1"), *ann, Logging(log, systems.messages));
        awaitEnd();
        return !remote.takeTalk().empty();
    };
    const auto answer = [&](std::string to, std::string with) {
        remote.setScript([=](std::string_view command, std::string& reply) {
            if (command.starts_with(to)) reply = with + "\r\n";
            if (command == "QUIT") reply = "!";
        });
    };
    answer("PASS", "-ERR [IN-USE] somebody reads it");
    for (int i = 0; i < 3; ++i) fetch();
    EXPECT_TRUE(isFetchedAtLogin());
    answer("PASS", "-ERR wrong");
    fetch();
    EXPECT_TRUE(isFetchedAtLogin());
    EXPECT_FALSE(isFetchedAtLogin());
    EXPECT_EQ(failure(), "Login details rejected with: -ERR wrong");
    platform::ClockShift later(15min);
    EXPECT_TRUE(isFetchedAtLogin());

    answer("(connection)", "220 a server behind the same firewall");
    fetch();
    EXPECT_EQ(failure(), "No POP3 server answers there.");
    const int port = std::exchange(mailbox.port, 1);
    EXPECT_EQ(failure(), "");  // nothing is known of that one yet
    fetch();
    EXPECT_EQ(failure(), "No POP3 server answers there.");
    mailbox.port = port;
    remote.setScript({});
    fetch();
    EXPECT_EQ(failure(), "");
    settings.enabled = false;
    apply();
    EXPECT_THAT(failure(), HasSubstr("switched off"));
}

TEST_F(POP3RetrTest, CountsTriggersForADay) {
    settings.maxTriggersPerDay = 4;
    settings.maxTriggersPerDayPerIP = 2;
    apply();
    const POP3RetrConnection off = mailboxOf("off", false);
    EXPECT_TRUE(trigger({off, mailboxOf("off too", false)}));
    EXPECT_EQ(trigger({off}).error(), MessageId::pop3RetrDailyIPLimitReached);
    EXPECT_TRUE(trigger({off}, "10.0.0.2"));
    EXPECT_TRUE(trigger({off}, "10.0.0.3"));
    EXPECT_EQ(trigger({off}, "10.0.0.4").error(), MessageId::pop3RetrDailyLimitReached);
    EXPECT_EQ(remote.takeTalk(), "");

    const int day = DateTime::now().dayOfMonth();
    platform::ClockShift later(24h);
    while (DateTime::now().dayOfMonth() != day) later.advance(23h);  // of another month
    EXPECT_TRUE(trigger({off}));
}

TEST_F(POP3RetrTest, ACustomerLeavesOthersHalfOfTheDay) {
    const POP3RetrConnection off = mailboxOf("off", false);
    settings.maxTriggersPerDay = 8;
    apply();
    domain("example.org");
    user("cat", "example.org");
    load();
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(trigger({off}));
    EXPECT_EQ(trigger({off}).error(), MessageId::pop3RetrDailyLimitReached);
    POP3RetrUser list;
    EXPECT_TRUE(list.addConnection(off));
    EXPECT_TRUE(service.triggerUserRetrievals(IPAddress("10.0.0.1"), EmailAddress("cat@example.org"), list));
}

TEST_F(POP3RetrTest, PollsOnePeriodAfterItsStart) {
    offer({"a"});
    addAutomatic("all");
    settings.pollFrequencyMins = 71583;  // more milliseconds than 32 bits hold
    const auto hasPolled = [&] { return fetch().find("Auto-Poll") != std::string::npos; };
    mailbox.port = 1;  // a session that only shows that the poller has looked at its clock
    EXPECT_FALSE(hasPolled());
    platform::ClockShift later(71000min);
    EXPECT_FALSE(hasPolled());
    later.advance(583min);
    apply();  // wakes it
    awaitLog("downloaded 1 emails.");
    EXPECT_THAT(takeSubjects(), ElementsAre("a"));
    EXPECT_FALSE(hasPolled());
}

TEST_F(POP3RetrTest, AStopEndsADownloadAndIsNotHeldAgainstItsMessage) {
    offer({"a"});
    std::atomic<int> asked = 0;
    remote.setScript([&](std::string_view command, std::string& reply) {
        if (command == "RETR 1" && ++asked <= 3) reply = "+OK\r\nSubject: and then silence\r\n";
    });
    for (int round = 1; round <= 3; ++round) {
        apply();
        ASSERT_TRUE(trigger({mailbox}));
        ASSERT_TRUE(waitUntil([&] { return asked == round; }));
        EXPECT_EQ(service.getTraffic().connections, 1u);
        service.deinit();
        EXPECT_EQ(service.statusText(), "Offline.");
    }
    EXPECT_THAT(fetch(), AllOf(HasSubstr("closed unexpectedly or forced shutdown."), Not(HasSubstr("Ignoring"))));
    EXPECT_THAT(takeSubjects(), ElementsAre("a"));
}

}  // namespace
