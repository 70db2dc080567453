#include "delivery/outgoing/recipient_inquiries.h"

#include <gmock/gmock.h>

#include <thread>

#include "testing/net/dns_test_server.h"
#include "testing/net/smtp_test_server.h"
#include "testing/service/test_systems.h"
#include "testing/test_folder.h"
#include "testing/test_waiting.h"

using namespace ovx;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class RecipientInquiriesTest : public testing::Test {
protected:
    RecipientInquiriesTest() {
        OutMailSettings settings;
        settings.enabled = true;
        store.set(settings);
        dns.addMX("one.example", 10, "127.0.0.1");
        systems.set([](MailServerSettings& general) { general.primaryDomain = "backup.example"; });
    }
    std::string ask(std::string_view recipient) {
        return inquiries
            .findRefusal(EmailAddress("bob@far.example"), EmailAddress(recipient), Logging(log, systems.messages), stop)
            .value_or("");
    }

    TestFolder folder;
    TestSystems systems;
    LogFile log;
    DNSTestServer dns;
    NameServerInstead instead{dns.address()};
    SMTPTestServer server;
    SettingsStoreIni<OutMailSettings> store;
    platform::WakeUp stop;
    RecipientInquiries inquiries{systems, store, server.port()};
};

TEST_F(RecipientInquiriesTest, PassOnARefusalAndRememberIt) {
    server.answer("RCPT TO:<nobody@", {"550 No such user"});
    server.answer("RCPT TO:<full@", {"452 Come again"});
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(ask("nobody@one.example"), "550 No such user");
        EXPECT_EQ(ask("full@one.example"), "452 Come again");
        EXPECT_EQ(ask("ann@one.example"), "");
    }
    EXPECT_THAT(server.takeMails(), IsEmpty());
    const auto heard = server.takeCommands();
    EXPECT_EQ(std::ranges::count(heard, "(connection) 127.0.0.1"), 3);
    EXPECT_THAT(std::vector(heard.end() - 5, heard.end()),
                ElementsAre("(connection) 127.0.0.1", "EHLO backup.example", "MAIL FROM:<bob@far.example>",
                            "RCPT TO:<ann@one.example>", "QUIT"));
}

// Who is refused is the recipient, and not this server or the sender: else honest mail would go back.
TEST_F(RecipientInquiriesTest, PassOnOnlyWhatIsAboutTheRecipient) {
    struct Case {
        std::string_view at, reply;
        bool isTakenForPostmaster, isPassedOn;
    };
    const Case cases[] = {
        {"(connection)", "554 You are on a black list", true, false},
        {"MAIL", "550 No mail from you", true, false},
        {"RCPT", "550 5.1.1 No such user", false, true},
        {"RCPT", "452 4.2.2 Mailbox full", false, true},
        {"RCPT", "554 5.7.1 Client host blocked", true, false},
        {"RCPT", "450 4.7.1 Grey listed", true, false},
        {"RCPT", "550 5.1.8 The sender has no domain", true, false},
        {"RCPT", "550 Go away", false, false},
        {"RCPT", "550 Unknown", true, true},
        {"RCPT", "550 5.4.1 Access denied", true, true},
        {"RCPT", "421 Not now!", true, false},
    };
    int number = 0;
    for (const auto& [at, reply, isTakenForPostmaster, isPassedOn] : cases) {
        server.reset();
        server.answer(at, {std::string(reply)});
        if (isTakenForPostmaster) server.answer("RCPT TO:<postmaster>", {"250 OK"});
        const std::string domain = "d" + std::to_string(number++) + ".example";
        dns.addMX(domain, 10, "127.0.0.1");
        EXPECT_EQ(ask("ann@" + domain), isPassedOn ? reply : "") << reply;
    }
}

// However many strangers ask, whoever is asked has few connections from here, and they wait for seconds at the most.
TEST_F(RecipientInquiriesTest, AskFewAtATimeAndNotLong) {
    TCPSocket silent;
    ASSERT_TRUE(silent.listenOn(server.port(), IPAddress("127.0.0.2")));
    dns.addMX("silent.example", 10, "127.0.0.2");
    std::vector<std::thread> strangers;
    for (int i = 0; i < 12; ++i)
        strangers.emplace_back([this, i] { EXPECT_EQ(ask("x" + std::to_string(i) + "@silent.example"), ""); });
    int visits = 0;
    TCPSocket visitors[12];
    ASSERT_TRUE(waitUntil([&] { return visits += silent.accept(visitors[visits]), visits >= 4; }));
    const auto begin = platform::steadyNow();
    for (std::thread& stranger : strangers) stranger.join();
    EXPECT_LT(platform::steadyNow() - begin, std::chrono::seconds(20));
    while (silent.accept(visitors[visits])) ++visits;
    EXPECT_EQ(visits, 4);
    // From now on everybody is believed at once.
    ask("y@silent.example");
    EXPECT_FALSE(silent.accept(visitors[visits]));
}

}  // namespace
