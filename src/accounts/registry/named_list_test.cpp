#include "accounts/registry/named_list.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace ovx {
namespace {

struct Item {
    std::string name;
    int value = 0;
};

TEST(NamedList, KeepsOrderAndFormerStatesThroughManyChanges) {
    std::mt19937 random(7);
    NamedList<Item> list, former;
    std::map<std::string, int, LessNoCase> expected, formerExpected;
    const auto check = [](const NamedList<Item>& is, const auto& should) {
        ASSERT_EQ(is.size(), should.size());
        auto next = should.begin();
        for (const Item& item : is) {
            ASSERT_TRUE(equalsNoCase(item.name, next->first)) << item.name << " " << next->first;
            ASSERT_EQ(item.value, next++->second);
        }
    };
    for (int i = 0; i < 20000; ++i) {
        std::string name = std::to_string(random() % 3000) + "a";
        if (random() % 2) name.back() = 'A';
        if (random() % 3 == 0) {
            EXPECT_EQ(list.remove(name) != nullptr, expected.erase(name) > 0);
        } else {
            list.put({name, i});
            expected[name] = i;
        }
        if (i == 9000) {
            former = list;
            formerExpected = expected;
        }
    }
    check(list, expected);
    check(former, formerExpected);
    EXPECT_EQ(list.find("no such"), nullptr);
    for (std::size_t i = 0; i < list.size(); i += 97) EXPECT_EQ(list.find(list[i].name), &list[i]);
}

TEST(NamedList, TellsRecordsOfSeveralDomainsApart) {
    struct Member {
        std::string domain, name;
        RecordKey key() const { return {domain, name}; }
    };
    NamedList<Member> list;
    list.put({"b.com", "ann"});
    list.put({"a.com.au", "ann"});
    list.put({"a.com", "zoe"});
    list.put({"A.COM", "Zoe"});
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(list[0].domain, "A.COM");
    EXPECT_EQ(list[1].domain, "a.com.au");
    EXPECT_FALSE(list.contains({"a.com", "ann"}));
}

}  // namespace
}  // namespace ovx
