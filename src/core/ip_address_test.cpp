#include "core/ip_address.h"

#include <gtest/gtest.h>

namespace ovx {
namespace {

TEST(IPAddress, ReadsAndWritesItsTexts) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"192.168.001.010", "192.168.1.10"},
        {"0.0.0.0", "0.0.0.0"},
        {"::", "::"},
        {"::1", "::1"},
        {"1::", "1::"},
        {"fe80::abcd", "FE80::ABCD"},
        {"1:0:0:1:0:0:0:1", "1:0:0:1::1"},
        {"1:0:0:1:0:0:1:1", "1::1:0:0:1:1"},
        {"1:0:1:1:1:1:1:1", "1:0:1:1:1:1:1:1"},
        {"1:2:3:4:5:6:7::", "1:2:3:4:5:6:7:0"},
        {"::ffff:a00:1", "::FFFF:A00:1"},
    };
    for (const auto& [text, written] : cases) {
        IPAddress address;
        EXPECT_TRUE(address.parse(text)) << text;
        EXPECT_EQ(address.toString(), written) << text;
    }
    EXPECT_EQ(IPAddress("10.0.0.1").toIPv6Text(true), "0000:0000:0000:0000:0000:FFFF:0A00:0001");
    EXPECT_EQ(IPAddress("1.2.3.4").toReversedText(), "4.3.2.1");
    EXPECT_EQ(IPAddress("102::").toReversedText(), "::201");
}

TEST(IPAddress, RefusesWhatIsNone) {
    for (const std::string_view text : {"",
                                        "1",
                                        "1.2.3",
                                        "1.2.3.4.",
                                        "1..2.3",
                                        ".1.2.3",
                                        "1.2.3.256",
                                        "1.2.3.4.5",
                                        "1.2.3.a",
                                        "1.2.3.99999999999",
                                        "12345::1",
                                        "1::2::3",
                                        "1:2:3:4:5:6:7:8:9",
                                        "::1:2:3:4:5:6:7:8",
                                        ":1::2",
                                        "1:2:3:4:5:6:7:",
                                        "::ffff:1.2.3.4",
                                        "1:2:3:4:5::6:7:8:9",
                                        "::1 ",
                                        "[::1]",
                                        "g::",
                                        ":",
                                        ":::"}) {
        IPAddress address("::5");
        EXPECT_FALSE(address.parse(text)) << text;
        EXPECT_TRUE(address.isZero() && !address.isIPv4()) << text;
    }
}

TEST(IPAddress, ComparesByBytes) {
    EXPECT_NE(IPAddress("0.0.0.0"), IPAddress());
    EXPECT_EQ(IPAddress("::ffff:a00:1"), IPAddress("10.0.0.1"));
    EXPECT_EQ(IPAddress::Hash()(IPAddress("::ffff:a00:1")), IPAddress::Hash()(IPAddress("10.0.0.1")));
    EXPECT_LT(IPAddress("9.255.0.0"), IPAddress("10.0.0.0"));
    EXPECT_LT(IPAddress("::1"), IPAddress("0.0.0.0"));
    EXPECT_GT(IPAddress("2001::"), IPAddress("255.255.255.255"));
}

TEST(IPAddress, KnowsItsSubnets) {
    struct Case {
        std::string_view address, net;
        int prefix;
        bool inside;
    };
    const Case cases[] = {
        {"10.1.2.3", "10.0.0.0", 8, true},       {"10.1.2.3", "10.0.0.0", 16, false},
        {"10.1.2.3", "200.0.0.0", 0, true},      {"10.1.2.3", "10.1.2.0", 30, true},
        {"10.1.2.4", "10.1.2.0", 30, false},     {"10.1.2.3", "10.1.2.3", 99, true},
        {"2001:db8::1", "2001:db8::", 32, true}, {"2001:db9::1", "2001:db8::", 32, false},
        {"::ffff:a00:1", "10.0.0.1", 0, false},
    };
    for (const Case& c : cases)
        EXPECT_EQ(IPAddress(c.address).isInSubnet(IPAddress(c.net), c.prefix), c.inside)
            << c.address << ' ' << c.prefix;
}

}  // namespace
}  // namespace ovx
