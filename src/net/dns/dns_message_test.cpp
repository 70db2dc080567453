#include "net/dns/dns_message.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {
using namespace std::literals;
using Outcome = DNSAnswer::Outcome;
constexpr std::string_view question = "\1a\2de\0\0\x0F\0\1"sv;

std::string reply(unsigned code, unsigned answers, const std::string& records) {
    return "\xFF\xFF\x81"s + char(0x80 | code) + "\0\1\0"s + char(answers) + "\0\0\0\0"s + std::string(question) +
           records;
}
std::string record(unsigned type, unsigned life, const std::string& data) {
    return "\xC0\x0C\0"s + char(type) + "\0\1\0\0"s + char(life >> 8) + char(life) + '\0' + char(data.size()) + data;
}

TEST(DNSMessage, WritesWhatServersRead) {
    EXPECT_EQ(writeDNSQuery("a.de", DNSType::mx), "\xFF\xFF\1\0\0\1\0\0\0\0\0\0"s + std::string(question));
    for (const auto& name :
         {""s, "."s, "a..de"s, ".de"s, "a.de."s, std::string(64, 'x') + ".de", std::string(256, 'x')})
        EXPECT_FALSE(writeDNSQuery(name, DNSType::a)) << name;
}

TEST(DNSMessage, ReadsRecordsInTheirOrder) {
    const auto answer = readDNSReply(reply(0, 5,
                                           record(15, 900, "\0\x14\1b\xC0\x0C"s) + record(15, 300, "\0\x0A\1a\0"s) +
                                               record(5, 600, "\xC0\x0C"s) + record(15, 900, "\0\x14\1c\0"s) +
                                               record(16, 900, "\6v=spf1\5 \0all"s)));
    EXPECT_EQ(answer.outcome, Outcome::found);
    EXPECT_EQ(answer.records, (std::vector<DNSAnswer::Record>{{"a", 10}, {"c", 20}, {"b.a.de", 20}}));
    EXPECT_EQ(answer.texts, std::vector<std::string>{"v=spf1 all"});
    EXPECT_EQ(answer.timeToLive.count(), 300);

    const auto nobody = readDNSReply(reply(0, 1, record(15, 1, "\0\0\0"s)));  // the domain takes no mail
    EXPECT_EQ(nobody.records, (std::vector<DNSAnswer::Record>{{"", 0}}));
}

TEST(DNSMessage, TellsOutcomesApart) {
    const std::string mx = record(15, 1, "\0\1\1a\0"s);
    const struct {
        std::string message;
        Outcome expected;
    } cases[] = {
        {reply(3, 1, mx), Outcome::noSuchName},
        {reply(0, 0, ""), Outcome::noRecords},
        {reply(0, 1, record(1, 1, "\1\2\3\4")), Outcome::found},
        {reply(2, 0, ""), Outcome::failed},  // the server failed: that says nothing about the name
        {reply(5, 0, ""), Outcome::failed},
        {reply(0, 2, mx), Outcome::failed},
        {reply(0, 1, mx.substr(0, mx.size() - 1)), Outcome::failed},
        {reply(0, 1, record(15, 1, "\0\1\xC0\x24"s)), Outcome::failed},  // a pointer to itself
        {reply(0, 1, record(15, 1, "\0\1\xFF\xFF"s)), Outcome::failed},
        {"", Outcome::failed},
    };
    for (const auto& [message, expected] : cases) {
        const auto answer = readDNSReply(message);
        EXPECT_EQ(answer.outcome, expected) << testing::PrintToString(message);
        EXPECT_TRUE(answer.records.empty());
    }
}
}  // namespace
}  // namespace ovx
