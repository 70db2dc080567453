/*
 * Checks what a gate keeps of its stored text, why it refuses entries, and which addresses and
 * texts it matches. The tests of addresses ask a test name server with a handful of records, which
 * has to be in place before the first look-up. The others need no network.
 */
#include "net/ip_gate.h"

#include <gtest/gtest.h>

#include "net/dns/dns_resolver.h"
#include "testing/net/dns_test_server.h"
namespace ovx {
namespace {
using Type = IPGateEntry::Type;

TEST(IPGate, KeepsWhatMeansSomething) {
    // Pairs of stored text and what loading and saving leaves of it. The second row loses
    // everything: reversed bounds, equal bounds, mixed families and empty entries. The third shows
    // that keys become lower case and that an unknown key, a host entry without a host and an
    // address after a blank are dropped. In the fourth the first spelling of a host wins over one
    // that differs in case alone.
    const std::pair<std::string, std::string> cases[] = {
        {"10.0.0.1;10.0.0.1-10.0.0.9;h=mail.example.org;LOCALIP;junk",
         "10.0.0.1;10.0.0.1-10.0.0.9;h=mail.example.org;localip"},
        {"10.0.0.5-10.0.0.1;10.0.0.1-10.0.0.1;10.0.0.1-::1;;::2-::1", ""},
        {"R=*.example.org;s=*@a.example;D=b@*;n=host;x=y;h=; 10.0.0.1", "r=*.example.org;s=*@a.example;d=b@*;n=host"},
        {"h=Example.org;h=example.org;10.0.0.1;010.0.0.1;::a;::A", "h=Example.org;10.0.0.1;::A"},
    };
    for (const auto& [stored, kept] : cases) EXPECT_EQ(IPGate(stored).saveToText(), kept);
}

TEST(IPGate, SaysWhyAnEntryIsRefused) {
    const IPAddress low("10.0.0.1"), high("10.0.0.9"), ip6("::1");
    const std::pair<IPGateEntry, std::string> cases[] = {
        {IPGateEntry(), "Invalid IP."},
        {IPGateEntry::ofRange(low, {}), "Invalid upper IP."},
        {IPGateEntry::ofRange(low, low), "Invalid IP range."},
        {IPGateEntry::ofRange(low, ip6), "Both IPs must be of same type."},
        {IPGateEntry::ofRange(high, low), "Lower IP is greater than higher IP."},
        {IPGateEntry::ofHost(Type::senderPattern, "a;b"), "Invalid address provided."},
        {IPGateEntry::ofHost(Type::reverseName, ""), "Invalid host provided."},
        {IPGateEntry::ofAddress(low), ""},
        {IPGateEntry::ofAddress(low), "Entry already exists."},
        {IPGateEntry::ofHost(Type::senderPattern, "*.example.org"), ""},
        {IPGateEntry::ofHost(Type::localAddress, ""), ""},
    };
    IPGate gate;
    for (const auto& [entry, error] : cases) EXPECT_EQ(gate.addEntry(entry), error) << entry.getDisplayText();
    EXPECT_EQ(gate.getEntry(1).getDisplayText(), "Sender Address=*.example.org");
    // An entry does not count as a duplicate of itself, but its copy in another place does. The
    // text saved at the end shows that the refused replacement left entry 1 as it was.
    EXPECT_EQ(gate.replaceEntry(0, gate.getEntry(0)), "");
    EXPECT_EQ(gate.replaceEntry(1, gate.getEntry(0)), "Entry already exists.");
    gate.removeEntry(0);
    EXPECT_EQ(gate.saveToText(), "s=*.example.org;localip");
}

TEST(IPGate, MatchesAddresses) {
    DNSTestServer server;
    // The capitals differ from the pattern in the cases below, which must not matter.
    server.addReverse("192.0.2.1", "mx1.EXAMPLE.org");
    server.addAddress("mx1.example.org", "192.0.2.1");
    server.addReverse("192.0.2.2", "liar.example.org");  // whoever owns the address may say so
    server.addAddress("liar.example.org", "192.0.2.1");
    const NameServerInstead instead(server.address());
    DNSResolver dns;
    const struct {
        std::string gate, remote;
        bool blocks, allows;
    } cases[] = {
        {"10.0.0.1", "10.0.0.1", true, true},
        {"10.0.0.0-10.0.0.255", "10.0.0.255", true, true},
        {"10.0.0.0-10.0.0.255", "10.0.1.0", false, false},
        {"10.0.0.0-10.0.0.255", "::ffff:a00:1", false, false},
        {"localip", "192.168.1.5", true, true},
        {"localip", "127.0.0.1", false, false},
        {"127.0.0.1", "::1", true, true},  // whoever names one means this machine
        {"h=mx1.example.org", "192.0.2.1", true, true},
        {"h=mx1.example.org", "192.0.2.2", false, false},
        {"r=*.example.org", "192.0.2.1", true, true},
        {"r=*.example.org", "192.0.2.2", true, false},
        {"r=*.example.org", "192.0.2.3", false, false},
        {"s=*;d=*;n=*", "10.0.0.1", false, false},
    };
    const IPAddress local("192.168.1.5");
    for (const auto& [text, remote, blocks, allows] : cases) {
        const IPGate gate(text);
        EXPECT_EQ(gate.matchesIP(dns, IPAddress(remote), local, GatePurpose::blocks), blocks) << text << " " << remote;
        EXPECT_EQ(gate.matchesIP(dns, IPAddress(remote), local, GatePurpose::allows), allows) << text << " " << remote;
    }
}

TEST(IPGate, MatchesTextsByTheirKind) {
    const IPGate gate("s=*@a.example;d=b@*;n=host*");
    EXPECT_TRUE(gate.matchesSenderAddress("me@A.example") && gate.matchesRecipientAddress("b@c") &&
                gate.matchesHostName("host1"));
    EXPECT_FALSE(gate.matchesSenderAddress("b@c") || gate.matchesRecipientAddress("host1") ||
                 gate.matchesHostName("me@a.example"));
}
}  // namespace
}  // namespace ovx
