#include "service/mail_exchangers.h"

#include <gtest/gtest.h>

#include <sstream>
#include <thread>

#include "platform/clock.h"
#include "testing/net/dns_test_server.h"
#include "testing/service/greeting_service.h"
#include "testing/service/test_systems.h"

using namespace ovx;

namespace {

// This server listens at 127.0.0.2 and greets as "us.example".
class MailExchangersTest : public testing::Test {
protected:
    MailExchangersTest() {
        systems.set([](MailServerSettings& general) { general.primaryDomain = "us.example"; });
        service.change([](GreetingSettings& settings) {
            settings.ports = ExtensionList("25");
            settings.bindIPs = ExtensionList("127.0.0.2");
        });
        systems.smtp = &service;
        dns.addAddress("us.example", "192.0.2.2");  // as a router's other side knows it
        dns.addAddress("one.example", "192.0.2.1");
        dns.addAddress("three.example", "192.0.2.3");
    }
    static std::vector<DNSAnswer::Record> read(std::string_view text) {  // "10 host 20 host"
        std::vector<DNSAnswer::Record> records;
        std::istringstream words{std::string(text)};
        for (DNSAnswer::Record record; words >> record.value >> record.text;) records.push_back(record);
        return records;
    }

    // The order matters: instead is built with the address of dns, and service with systems.
    DNSTestServer dns;
    NameServerInstead instead{dns.address()};
    TestSystems systems;
    GreetingService service{systems};
};

TEST_F(MailExchangersTest, MailGoesOnlyToWhoeverIsBetter) {
    struct Case {
        std::string_view records;
        bool isBackedUp;
        std::string_view broughtBy, expected;
    };
    const Case cases[] = {
        {"10 one.example 20 three.example", false, "", "one.example three.example"},
        {"10 one.example 20 127.0.0.2 30 three.example", false, "", "one.example"},
        {"10 one.example 20 three.example 20 127.0.0.2", true, "", "one.example"},
        {"10 one.example 20 three.example 30 127.0.0.2", true, "", "one.example three.example"},
        {"10 one.example 20 us.example 30 three.example", false, "", "one.example"},
        // A router may hide which one it is.
        {"10 one.example 20 three.example 30 192.0.2.9", true, "", "one.example"},
        // The first server may greet by the same name.
        {"10 us.example 20 three.example", true, "", "us.example"},
        // Where this one stands first, others may know whom it does not.
        {"10 127.0.0.2 20 three.example", false, "", "three.example"},
        {"10 127.0.0.2 20 three.example", true, "", "three.example"},
        {"10 127.0.0.2 10 one.example 20 three.example", true, "", "one.example"},
        {"10 127.0.0.2", false, "", ""},
        {"10 one.example 10 three.example 10 127.0.0.2", true, "192.0.2.3", "one.example"},
        {"10 one.example 20 127.0.0.2", true, "192.0.2.1", ""},
    };
    for (const auto& [records, isBackedUp, broughtBy, expected] : cases) {
        MailExchangers exchangers(systems, read(records), {isBackedUp, IPAddress(broughtBy)});
        std::string found;
        while (const auto host = exchangers.next()) found += (found.empty() ? "" : " ") + host->name;
        EXPECT_EQ(found, expected) << records;
    }
}

TEST_F(MailExchangersTest, KnowsTheOthersByTheirAddresses) {
    const MailExchangers exchangers(systems, read("10 127.0.0.2 20 us.example 30 one.example"));
    for (const char* other : {"192.0.2.1", "192.0.2.2"}) EXPECT_TRUE(exchangers.include(IPAddress(other)));
    for (const char* none : {"127.0.0.2", "192.0.2.3"}) EXPECT_FALSE(exchangers.include(IPAddress(none)));
}

TEST_F(MailExchangersTest, AClientDoesNotWaitForSilentNameServers) {
    const IPAddress other("192.0.2.1");
    platform::WakeUp stop;
    const MailExchangers exchangers(systems, read("10 one.example 20 three.example"), {.stop = &stop});
    {
        // The five seconds began with the constructor, so no time is left and no query goes out.
        // The shift has to end with its block, or the client below would not ask either.
        const platform::ClockShift later(std::chrono::seconds(5));
        EXPECT_FALSE(exchangers.include(other));
        EXPECT_EQ(dns.getQueryCount(), 0u);
    }
    dns.setSilent(true);
    std::thread client([&] { EXPECT_FALSE(exchangers.include(other)); });
    while (dns.getQueryCount() == 0) std::this_thread::yield();
    // Set only after a query has arrived, so that the client is stopped in the middle of a
    // look-up, which then stays behind in the pool.
    stop.set();
    client.join();
    EXPECT_EQ(systems.pool.leftBehindCount(), 1u);
    dns.setSilent(false);  // the system's resolver asks again
    while (systems.pool.leftBehindCount() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(exchangers.include(other));
    const platform::ClockShift later(std::chrono::seconds(301));
    EXPECT_TRUE(exchangers.include(other)) << "nobody has said anything else";
}

TEST_F(MailExchangersTest, KnowsWhoStandsBesideIt) {
    const auto standBeside = [this](std::string_view records) {
        return MailExchangers(systems, read(records)).standBeside(IPAddress("192.0.2.1"));
    };
    EXPECT_TRUE(standBeside("10 127.0.0.2 10 one.example 10 three.example"));
    EXPECT_TRUE(standBeside("10 192.0.2.9 10 one.example"));  // a router may hide which one it is
    // one.example has the best preference, but this server is found at 20, so the two are not side
    // by side.
    EXPECT_FALSE(standBeside("10 one.example 20 127.0.0.2"));
    EXPECT_FALSE(standBeside("10 three.example 20 127.0.0.2 30 one.example"));
    EXPECT_FALSE(standBeside("10 127.0.0.2 10 three.example"));
}

TEST_F(MailExchangersTest, OneCanTurnOutToBeThisServer) {
    MailExchangers later(systems, read("10 one.example 20 192.0.2.9 20 three.example"));
    EXPECT_EQ(later.next()->name, "one.example");
    EXPECT_EQ(later.next()->name, "192.0.2.9");
    // The last one had 20 and the best is 10, so the list ends here, and three.example goes
    // unasked.
    later.wasThisServer();
    EXPECT_FALSE(later.next());
    MailExchangers first(systems, read("10 192.0.2.9 20 three.example"), {.isBackedUp = true});
    EXPECT_TRUE(first.next());
    // This time it was the best preference. That somebody was offered is forgotten with it;
    // otherwise isBackedUp would end the list before three.example.
    first.wasThisServer();
    EXPECT_EQ(first.next()->name, "three.example");
}

}  // namespace
