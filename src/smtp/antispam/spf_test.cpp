#include "smtp/antispam/spf.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/clock.h"
#include "testing/net/dns_test_server.h"

using namespace ovx;

namespace {

class SPFTest : public ::testing::Test {
protected:
    SPFTest() {
        server.addAddress("host.example", "192.0.2.3");
        server.addAddress("host.example", "2001:db8::3");
        server.addMX("mail.example", 10, "");
        server.addMX("mail.example", 20, "other.example");
        server.addMX("mail.example", 30, "host.example");
        server.addReverse("192.0.2.3", "host.example");
        server.addReverse("2001:db8::3", "host.example");
        server.addReverse("192.0.2.4", "host.example");  // which it is not
        server.addAddress("3.2.0.192.in-addr.ann.known.example", "127.0.0.2");
        server.addAddress("1.0.0.2.ip6.known.example", "127.0.0.2");
        server.addAddress("host.example.known.example", "127.0.0.2");
        server.addAddress("helo.example", "192.0.2.5");
        server.addMX("half.example", 10, "broken.example");
        server.addMX("half.example", 20, "host.example");
        for (unsigned i = 0; i < 11; ++i) server.addMX("many.example", i, i == 9 ? "host.example" : "none.example");
        server.addTXT("passes.example", "v=spf1 ip4:192.0.2.0/24 -all");
        server.addTXT("fails.example", "v=spf1 -all exp=why.example");
        server.addTXT("silent.example", "no policy");
        server.addTXT("twice.example", "v=spf1 -all");
        server.addTXT("twice.example", "V=SPF1 +all");
        server.setCode("broken.example", 2);
        server.addEmpty("empty.example");
    }
    SPF make() { return {dns, true, ExtensionList(server.address()), "mx.receiver.example"}; }
    SPFResult check(std::string_view domain, std::string_view client = "192.0.2.3") {
        return make().check(IPAddress(client), "helo.example", EmailAddress("ann@" + std::string(domain)));
    }
    // What a domain with this policy says.
    SPFResult follow(std::string_view policy, std::string_view client = "192.0.2.3") {
        const std::string domain = "d" + std::to_string(++domains) + ".example";
        server.addTXT(domain, policy);
        return check(domain, client);
    }
    DNSTestServer server;
    const NameServerInstead instead{server.address()};  // addresses come from the system's resolver
    DNSResolver dns;
    int domains = 0;
};

std::string repeated(std::string_view text, int times) {
    std::string out;
    for (int i = 0; i < times; ++i) out += text;
    return out;
}

TEST_F(SPFTest, FollowsPolicies) {
    const struct {
        std::string policy;
        SPFResult result;
        std::string_view client = "192.0.2.3";
    } cases[] = {
        {"v=spf1 ", SPFResult::neutral},
        {"v=spf1", SPFResult::none},
        {"v=spf10 -all", SPFResult::none},
        {"V=SPF1 -ALL", SPFResult::fail},
        {"v=spf1 \t ~all -all", SPFResult::softFail},
        {"v=spf1 ?all", SPFResult::neutral},
        {"v=spf1 foo=bar -all", SPFResult::fail},

        {"v=spf1 ip4:192.0.2.3 -all", SPFResult::pass},
        {"v=spf1 ip4:192.0.2.0/30 -all", SPFResult::pass},
        {"v=spf1 ip4:192.0.2.0/30 -all", SPFResult::fail, "192.0.2.4"},
        {"v=spf1 ip6:2001:db8::/32 -all", SPFResult::pass, "2001:db8::3"},
        {"v=spf1 ip6:2001:db8::/32 -all", SPFResult::fail, "2001:db9::3"},
        {"v=spf1 ip4:0.0.0.0/0 -all", SPFResult::fail, "2001:db8::3"},
        {"v=spf1 ip4:192.0.2/0 ip6:none/0 -all", SPFResult::fail},

        {"v=spf1 a:host.example -all", SPFResult::pass},
        {"v=spf1 a:host.example -all", SPFResult::pass, "2001:db8::3"},
        {"v=spf1 a:host.example -all", SPFResult::fail, "192.0.2.4"},
        {"v=spf1 a:host.example/24//64 -all", SPFResult::pass, "192.0.2.4"},
        {"v=spf1 a:host.example/24//64 -all", SPFResult::pass, "2001:db8::4"},
        {"v=spf1 a a:nobody.example a:192.0.2.3 -all", SPFResult::fail},
        {"v=spf1 mx:mail.example -all", SPFResult::pass},
        {"v=spf1 mx:mail.example/24 -all", SPFResult::pass, "192.0.2.9"},
        {"v=spf1 mx mx:host.example mx:mail.example -all", SPFResult::fail, "192.0.2.4"},
        {"v=spf1 ptr:example -all", SPFResult::pass},
        {"v=spf1 ptr:HOST.example -all", SPFResult::pass},
        {"v=spf1 ptr:example -all", SPFResult::pass, "2001:db8::3"},
        {"v=spf1 mx:mail.example -all", SPFResult::pass, "2001:db8::3"},
        {"v=spf1 ptr:st.example ptr -all", SPFResult::fail},
        {"v=spf1 ptr:example -all", SPFResult::fail, "192.0.2.4"},
        {"v=spf1 exists:%{ir}.%{v}.%{l}.known.example -all", SPFResult::pass},
        {"v=spf1 exists:%{ir}.%{v}.%{l}.known.example -all", SPFResult::fail, "192.0.2.4"},
        {"v=spf1 exists:%{p}.known.example -all", SPFResult::pass},
        {"v=spf1 exists:%{p}.known.example -all", SPFResult::fail, "192.0.2.4"},

        {"v=spf1 a:%{h} -all", SPFResult::pass, "192.0.2.5"},
        {"v=spf1 a:host.example//64 -all", SPFResult::pass, "2001:db8::4"},
        {"v=spf1 a:host.example//0 -all", SPFResult::fail, "192.0.2.4"},
        {"v=spf1 exists:%{i4r}.%{v}.known.example -all", SPFResult::pass, "2001:db8::3"},
        {"v=spf1 mx:mail.example. -all", SPFResult::pass},
        {"v=spf1 redirect=passes.example.", SPFResult::pass},
        {"v=spf1 a:broken.example -all", SPFResult::tempError},
        {"v=spf1 mx:broken.example -all", SPFResult::tempError},
        {"v=spf1 exists:broken.example -all", SPFResult::tempError},
        {"v=spf1 mx:half.example -all", SPFResult::pass},
        {"v=spf1 mx:half.example -all", SPFResult::tempError, "192.0.2.4"},
        {"v=spf1 a:empty.example a:a..example mx:a..example a:%{x}.example mx:%{x}.example -all", SPFResult::fail},

        {"v=spf1 include:passes.example -all", SPFResult::pass},
        {"v=spf1 ?include:passes.example -all", SPFResult::neutral},
        {"v=spf1 include:fails.example ~all", SPFResult::softFail},
        {"v=spf1 include:nobody.example ~all", SPFResult::softFail},
        {"v=spf1 include:silent.example -all", SPFResult::permError},
        {"v=spf1 include:twice.example -all", SPFResult::permError},
        {"v=spf1 include:broken.example -all", SPFResult::tempError},
        {"v=spf1 redirect=passes.example", SPFResult::pass},
        {"v=spf1 redirect=%{l1r-}.example", SPFResult::fail},
        {"v=spf1 redirect=silent.example", SPFResult::none},
        {"v=spf1 redirect=passes.example ~all", SPFResult::softFail},

        {"v=spf1 foo -all", SPFResult::permError},
        {"v=spf1 +all foo", SPFResult::permError},
        {"v=spf1 redirect=a redirect=b", SPFResult::permError},
        {"v=spf1 exp=a EXP=b -all", SPFResult::permError},
        {"v=spf1 a/24 mx/24//64 mx/24/64 -all", SPFResult::fail},
        {"v=spf1 a// -all", SPFResult::permError},
        {"v=spf1 a/ -all", SPFResult::permError},
        {"v=spf1 all/8", SPFResult::permError},
        {"v=spf1 include:x/24 -all", SPFResult::permError},
        {"v=spf1 include -all", SPFResult::permError},
        {"v=spf1 ip4:192.0.2.0/24/8 -all", SPFResult::permError},
        {"v=spf1 " + repeated("ip4:10.0.0.1 ", 200) + "-all", SPFResult::fail},
        {"v=spf1 " + repeated("a:nobody.example ", 10) + "-all", SPFResult::fail},
        {"v=spf1 " + repeated("a:nobody.example ", 11) + "-all", SPFResult::permError},
        {"v=spf1 mx:many.example -all", SPFResult::pass},
        {"v=spf1 mx:many.example -all", SPFResult::permError, "192.0.2.4"},
    };
    for (const auto& [policy, result, client] : cases) EXPECT_EQ(follow(policy, client), result) << policy;
}

TEST_F(SPFTest, TellsDomainsWithoutAPolicyApart) {
    EXPECT_EQ(check("silent.example"), SPFResult::none);
    EXPECT_EQ(check("empty.example"), SPFResult::none);
    EXPECT_EQ(check("twice.example"), SPFResult::permError);
    EXPECT_EQ(check("broken.example"), SPFResult::tempError);
    EXPECT_EQ(SPF(dns, true, {}, "").check(IPAddress("192.0.2.3"), "", EmailAddress("a@passes.example")),
              SPFResult::tempError);

    const std::pair<std::string_view, std::string_view> failures[] = {
        {"ann@nobody.example", "Domain does not exist."},
        {"ann@no body", "Malformed domain found."},
    };
    for (const auto& [sender, reason] : failures) {
        SPF spf = make();
        EXPECT_EQ(spf.check(IPAddress("192.0.2.3"), "passes.example", EmailAddress(sender)), SPFResult::fail);
        EXPECT_EQ(spf.getReason(), reason);
    }
    SPF spf = make();
    EXPECT_EQ(spf.check(IPAddress("192.0.2.3"), "passes.example", {}), SPFResult::pass);
    EXPECT_EQ(spf.getDomain(), "passes.example");
    // Nobody's policy.
    for (const std::string_view sender : {"ann", "ann@[192.0.2.3]", ""})
        EXPECT_EQ(spf.check(IPAddress("192.0.2.3"), "inside.nobody.example", EmailAddress(sender)), SPFResult::none);
}

// The second server answers what the first does not know.
TEST_F(SPFTest, AsksOneServerAfterTheOther) {
    DNSTestServer other;
    other.setCode("passes.example", 2);
    const auto checkBoth = [&](std::string_view domain) {
        SPF spf(dns, true, ExtensionList(other.address() + ";" + server.address()), "");
        return spf.check(IPAddress("192.0.2.3"), "", EmailAddress("ann@" + std::string(domain)));
    };
    EXPECT_EQ(checkBoth("passes.example"), SPFResult::pass);
    EXPECT_EQ(checkBoth("silent.example"), SPFResult::none);
    EXPECT_EQ(checkBoth("broken.example"), SPFResult::fail);  // which one server says does not exist
}

TEST_F(SPFTest, ExplainsFailures) {
    server.addTXT("why.example", "%{c} is no host of %{o},%_says %{r}\r\n");
    SPF spf = make();
    EXPECT_EQ(spf.check(IPAddress("192.0.2.3"), "", EmailAddress("ann@fails.example")), SPFResult::fail);
    EXPECT_EQ(spf.getReason(), "Not Permitted.");
    EXPECT_EQ(spf.getExplanation(), "192.0.2.3 is no host of fails.example, says mx.receiver.example  ");

    EXPECT_EQ(spf.check(IPAddress("2001:db8::a"), "", EmailAddress("ann@fails.example")), SPFResult::fail);
    EXPECT_THAT(spf.getExplanation(), ::testing::StartsWith("2001:db8::a is no host"));

    server.addTXT("includes.example", "v=spf1 include:fails.example -all");
    EXPECT_EQ(spf.check(IPAddress("192.0.2.3"), "", EmailAddress("ann@includes.example")), SPFResult::fail);
    EXPECT_EQ(spf.getExplanation(), "");
}

TEST_F(SPFTest, EndsChainsOfPolicies) {
    for (int i = 1; i <= 12; ++i) {
        const std::string next = std::to_string(i + 1) + ".example";
        server.addTXT("include" + std::to_string(i) + ".example",
                      i == 12 ? "v=spf1 +all" : "v=spf1 include:include" + next);
    }
    EXPECT_EQ(check("include2.example"), SPFResult::pass);
    EXPECT_EQ(check("include1.example"), SPFResult::permError);
    server.addTXT("loop.example", "v=spf1 redirect=loop.example");
    EXPECT_EQ(check("loop.example"), SPFResult::permError);
}

// Nor is a name server that takes its time.
TEST_F(SPFTest, AStopIsNoReasonToRefuse) {
    server.addTXT("slow.example", "v=spf1 mx:mail.example -all");
    EXPECT_EQ(check("slow.example", "192.0.2.4"), SPFResult::fail);
    server.setSilent(true);
    platform::WakeUp stop;
    std::thread stopper([&, before = server.getQueryCount()] {
        while (server.getQueryCount() == before) std::this_thread::yield();
        stop.set();
    });
    SPF spf(dns, true, ExtensionList(server.address()), "", &stop);
    EXPECT_EQ(spf.check(IPAddress("192.0.2.4"), "", EmailAddress("ann@passes.example")), SPFResult::tempError);
    stopper.join();
    // What is remembered needs no name server; the addresses do.
    EXPECT_EQ(spf.check(IPAddress("192.0.2.4"), "", EmailAddress("ann@slow.example")), SPFResult::tempError);
}

TEST(SPFMacros, ReplaceWhatTheyMean) {
    const auto valueOf = [](char letter) -> std::optional<std::string> {
        switch (letter) {
            case 'd': return "a.b.example.com";
            case 'l': return "a b+c-d";
            case 'x': return std::string(200, 'x') + "." + std::string(99, 'y');
            default: return std::nullopt;
        }
    };
    const std::pair<std::string, std::string> cases[] = {
        {"100%% %_%-%a %", "100%  %20%a %"},
        {"%{d}", "a.b.example.com"},
        {"%{d2}|%{d0}|%{dr}|%{D2R}", "example.com||com.example.b.a|b.a"},
        {"%{l-}|%{l+-}|%{l1-}", "a b+c.d|a b.c.d|d"},
        {"%{L}", "a%20b%2Bc%2Dd"},
        {"%{h}%{}%{d;}%{d", "%{h}%{}%{d;}a.b.example.com"},
        {"%{x}", std::string(99, 'y')},
        {"%{x_}" + std::string(300, 'z'), std::string(253, 'z')},
    };
    for (const auto& [text, expanded] : cases) EXPECT_EQ(expandSPFMacros(text, valueOf), expanded) << text;
}

}  // namespace
