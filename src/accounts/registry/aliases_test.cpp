#include "accounts/registry/aliases.h"

#include <gtest/gtest.h>

namespace ovx {
namespace {

std::vector<EmailAddress> addresses(std::initializer_list<const char*> texts) {
    std::vector<EmailAddress> list;
    for (const char* text : texts) list.emplace_back(text);
    return list;
}
std::string all(const Aliases& aliases) {
    std::string text;
    for (const Alias& alias : aliases.all())
        text += alias.localPart + "@" + alias.domain + ">" + alias.user + "@" + alias.userDomain + " ";
    return text;
}

TEST(Aliases, BelongToOneAccountEach) {
    Aliases aliases;
    aliases.setUserAliases("ann", "a.com", addresses({"sales@z.com", "Info@a.com", "ann@a.com"}));
    EXPECT_EQ(all(aliases), "Info@a.com>ann@a.com sales@z.com>ann@a.com ");  // never to itself

    const AccountChange taken = aliases.canHave("bob", "a.com", addresses({"bob@z.com", "INFO@A.com"}));
    EXPECT_EQ(taken.error(), MessageId::aliasExistsForAnotherUser);
    EXPECT_EQ(taken.detail, "Alias: INFO@A.com");
    EXPECT_EQ(aliases.all().size(), 2u);

    aliases.follow({RecordKind::users, "A.com", "ANN", "b.com", "anna"});
    EXPECT_EQ(all(aliases), "Info@a.com>anna@b.com sales@z.com>anna@b.com ");
    aliases.setUserAliases("anna", "b.com", addresses({"info@a.com"}));
    EXPECT_EQ(all(aliases), "info@a.com>anna@b.com ");
    EXPECT_EQ(aliases.getAliasesOf("ANNA", "B.com"), addresses({"info@a.com"}));
}

TEST(Aliases, FollowTheirDomains) {
    Aliases aliases;
    aliases.add({"one", "x.com", "ann", "a.com"});
    aliases.add({"ann", "b.com", "ann", "a.com"});
    aliases.add({"two", "x.com", "bob", "c.com"});
    aliases.add({"sales", "a.com", "bob", "c.com"});
    aliases.follow({RecordKind::domains, {}, "A.com", {}, "b.com"});
    EXPECT_EQ(
        all(aliases),
        "sales@b.com>bob@c.com one@x.com>ann@b.com two@x.com>bob@c.com ");  // ann's other one would lead to itself
    aliases.follow({RecordKind::domains, {}, "c.com"});
    EXPECT_EQ(all(aliases), "one@x.com>ann@b.com ");
    EXPECT_EQ(aliases.getAliasesOf("ann", "b.com").size(), 1u);
}

}  // namespace
}  // namespace ovx
