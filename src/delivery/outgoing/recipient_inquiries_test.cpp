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
        return inquiries.findRefusal(EmailAddress(recipient), Logging(log, systems.messages), stop).value_or("");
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

TEST_F(RecipientInquiriesTest, PassOnARefusalForGoodAndRememberIt) {
    server.answer("RCPT TO:<nobody@", {"550 No such user"});
    server.answer("RCPT TO:<full@", {"452 Come again"});
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(ask("nobody@one.example"), "550 No such user");
        EXPECT_EQ(ask("full@one.example"), "");
        EXPECT_EQ(ask("ann@one.example"), "");
    }
    EXPECT_THAT(server.takeMails(), IsEmpty());
    const auto heard = server.takeCommands();
    EXPECT_EQ(std::ranges::count(heard, "(connection) 127.0.0.1"), 3);
    EXPECT_THAT(std::vector(heard.end() - 5, heard.end()),
                ElementsAre("(connection) 127.0.0.1", "EHLO backup.example", "MAIL FROM:<>",
                            "RCPT TO:<ann@one.example>", "QUIT"));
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
