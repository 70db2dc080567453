#include "net/dns/dns_resolver.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/clock.h"
#include "testing/net/dns_test_server.h"
namespace ovx {
namespace {
using std::chrono::seconds;
using Outcome = DNSAnswer::Outcome;

TEST(DNSResolver, RemembersAnswersForTheirTime) {
    DNSTestServer server;
    server.addMX("example.org", 20, "b.example.org");
    server.addMX("example.org", 10, "a.example.org");
    server.addTXT("example.org", std::string(30000, 'x'));
    server.setTimeToLive(86400);
    DNSResolver dns;
    const auto mx = dns.queryMX("example.org", server.address());
    EXPECT_EQ(mx.records, (std::vector<DNSAnswer::Record>{{"a.example.org", 10}, {"b.example.org", 20}}));
    EXPECT_EQ(dns.queryTXT("example.org", server.address()).texts, std::vector<std::string>{std::string(30000, 'x')});
    EXPECT_EQ(dns.queryMX("nobody.example", server.address()).outcome, Outcome::noSuchName);

    const auto costs = [&](auto&& ask) {
        const unsigned before = server.getQueryCount();
        ask();
        return server.getQueryCount() - before;
    };
    const auto known = [&] { EXPECT_EQ(dns.queryMX("EXAMPLE.org", server.address()), mx); };
    const auto unknown = [&] {
        EXPECT_EQ(dns.queryMX("nobody.example", server.address()).outcome, Outcome::noSuchName);
    };
    EXPECT_EQ(costs(known), 0u);
    EXPECT_EQ(costs(unknown), 0u);
    EXPECT_EQ(costs([&] { dns.queryMX("example.org", server.address(), {.useCache = false}); }), 1u);
    platform::ClockShift later(seconds(31));
    EXPECT_EQ(costs(known), 0u);
    EXPECT_EQ(costs(unknown), 1u);
    later.advance(seconds(7200));
    EXPECT_EQ(costs(known), 1u);
    dns.setLookupMode(IPLookupMode::ip4);
    EXPECT_EQ(costs(known), 1u);
}

TEST(DNSResolver, RemembersOnlySoManyBytes) {
    DNSTestServer server;
    DNSResolver dns;
    const auto isRemembered = [&](int number) {
        const std::string name = std::to_string(number) + ".example";
        server.addTXT(name, std::string(60'000, 'x'));
        EXPECT_TRUE(dns.queryTXT(name, server.address()));
        const unsigned before = server.getQueryCount();
        return dns.queryTXT(name, server.address()) && server.getQueryCount() == before;
    };
    int number = 0;
    while (number < 300 && isRemembered(number)) ++number;
    EXPECT_GT(number, 100);
    EXPECT_LT(number, 300);
    const platform::ClockShift later(seconds(7201));
    EXPECT_TRUE(isRemembered(1000));
}

TEST(DNSResolver, AsksTheMachinesServers) {
    DNSTestServer server;
    server.addMX("example.org", 10, "a.example.org");
    server.addAddress("a.example.org", "192.0.2.1");
    server.addEmpty("empty.example");
    server.setCode("broken.example", 2);
    const NameServerInstead instead(server.address());
    DNSResolver dns;
    EXPECT_EQ(dns.getDetectedNameServers(), std::vector{server.address()});
    EXPECT_TRUE(dns.queryMXAnyServer("example.org"));
    EXPECT_EQ(dns.queryMXAnyServer("empty.example").outcome, Outcome::noRecords);
    EXPECT_EQ(dns.queryMXAnyServer("broken.example").outcome, Outcome::failed);
    EXPECT_EQ(dns.checkAddressRecordAnyServer("a.example.org"), Outcome::found);
    EXPECT_EQ(dns.checkAddressRecordAnyServer("b.example.org"), Outcome::noSuchName);
}

TEST(DNSResolver, LooksUpHostsAndAddressesThroughTheSystem) {
    DNSTestServer server;
    server.addAddress("both.example", "192.0.2.1");
    server.addAddress("both.example", "2001:db8::1");
    server.addReverse("192.0.2.1", "both.example");
    const NameServerInstead instead(server.address());

    const IPAddress ip4("192.0.2.1"), ip6("2001:db8::1");
    EXPECT_EQ(resolveHostAddresses(IPLookupMode::ip4, "both.example "), std::vector{ip4});
    EXPECT_EQ(resolveHostAddresses(IPLookupMode::ip6ThenIp4, "both.example"), (std::vector{ip6, ip4}));
    EXPECT_TRUE(resolveHostAddresses(IPLookupMode::ip4, "nobody.example").empty());
    EXPECT_EQ(resolveHostAddress(IPLookupMode::ip4, "10.0.0.1"), IPAddress("10.0.0.1"));
    EXPECT_TRUE(resolveHostAddresses(IPLookupMode::ip4, "10.0.0.1", Literals::refused).empty());

    DNSResolver dns;
    EXPECT_EQ(dns.lookupHostName(ip4), "both.example");
    EXPECT_FALSE(dns.lookupHostName(IPAddress("192.0.2.2")));
    EXPECT_EQ(dns.lookupHostAddresses("both.example"), (std::vector{ip4, ip6}));
    const unsigned before = server.getQueryCount();
    dns.lookupHostName(IPAddress("192.0.2.2"));
    dns.lookupHostAddresses("both.example");
    EXPECT_EQ(server.getQueryCount(), before);
}

TEST(DNSResolver, WhatIsKnownOfAHostHoldsOnWhileNoNameServerAnswers) {
    constexpr unsigned failed = 2, noSuchName = 3, ip4Address = 1, ip6Address = 28;
    constexpr std::string_view host = "both.example", reverse = "1.2.0.192.in-addr.arpa";
    DNSTestServer server;
    server.addAddress(host, "192.0.2.1");
    server.addAddress(host, "2001:db8::1");
    server.addReverse("192.0.2.1", host);
    server.addMX(host, 10, "a.example");
    server.setTimeToLive(60);
    const NameServerInstead instead(server.address());
    const IPAddress ip4("192.0.2.1"), ip6("2001:db8::1");
    const std::vector<IPAddress> none, both{ip4, ip6};
    DNSResolver dns;
    platform::ClockShift later(seconds(0));
    const auto expectBoth = [&](unsigned code, bool isKnown) {
        for (const auto name : {host, reverse}) server.setCode(name, code);
        EXPECT_EQ(dns.lookupHostAddresses(host), isKnown ? both : none);
        EXPECT_EQ(dns.lookupHostName(ip4).has_value(), isKnown);
        EXPECT_EQ(bool(dns.queryMXAnyServer(host)), isKnown);
    };
    expectBoth(0, true);
    later.advance(seconds(301));
    expectBoth(failed, true);
    later.advance(std::chrono::hours(1));
    expectBoth(failed, false);
    later.advance(seconds(31));
    expectBoth(0, true);  // what nobody could say is soon asked again
    later.advance(seconds(301));
    server.setCode(host, failed, ip4Address);
    EXPECT_EQ(dns.lookupHostAddresses(host), both) << "it failed for one of them";
    later.advance(seconds(301));
    server.setCode(host, failed, ip6Address);
    server.addAddress(host, "192.0.2.2");
    for (int i = 0; i < 2; ++i) {
        const auto found = dns.lookupHostAddresses(host);
        for (const IPAddress& one : {IPAddress("192.0.2.2"), ip6})
            EXPECT_EQ(std::ranges::count(found, one), 1) << "it has moved, and nobody can say of its other family";
        later.advance(seconds(301));
        server.setCode(host, failed);
    }
    expectBoth(noSuchName, false);
    later.advance(seconds(301));
    expectBoth(failed, false);
    const auto before = server.getQueryCount();
    later.advance(seconds(31));
    EXPECT_FALSE(dns.lookupHostName(ip4));
    EXPECT_EQ(server.getQueryCount(), before) << "that it has no name is known as well";
}

TEST(DNSResolver, AStopEndsAQueryAndIsNotRemembered) {
    DNSTestServer server;
    server.addMX("example.org", 10, "a.example.org");
    server.setSilent(true);
    DNSResolver dns;
    platform::WakeUp stop;
    std::thread stopper([&] {
        while (server.getQueryCount() == 0) std::this_thread::yield();
        stop.set();
    });
    EXPECT_EQ(dns.queryMX("example.org", server.address(), {.stop = &stop}).outcome, Outcome::failed);
    stopper.join();
    DNSTestServer other;
    EXPECT_EQ(dns.queryMX("example.org", other.address()).outcome, Outcome::noSuchName);
}

TEST(NameResolution, ParentDomainsEndWhereNamesAreRegistered) {
    const std::pair<std::string, std::string> cases[] = {
        {"a.b.example.org", "b.example.org"},
        {"mail.example.com", "example.com"},
        {"mail.example.co.uk", "example.co.uk"},
        {"example.com", ""},
        {"example.co.uk", ""},
        {"mail.example.de", ""},
        {".example.com", ""},
        {"mail.example.", ""},
        {"com", ""},
    };
    for (const auto& [name, parent] : cases) {
        std::string domain = name;
        EXPECT_EQ(toParentDomain(domain), !parent.empty()) << name;
        EXPECT_EQ(domain, parent.empty() ? name : parent);
    }
}
}  // namespace
}  // namespace ovx
