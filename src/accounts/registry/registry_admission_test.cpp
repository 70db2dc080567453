#include <gtest/gtest.h>

#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

class RegistryAdmission : public ::testing::Test, protected TestAccounts {
protected:
    RegistryAdmission() {
        domain("a.com");
        domain("b.com");
        user("ann", "a.com", "one");
        user("bob", "a.com", "two");
        list("news");
        registry.aliases.add({"info", "a.com", "ann", "a.com"});
    }
    void list(std::string_view name) {
        MailingListSettings list;
        list.name = name;
        list.file = file("news.ini");
        registry.putMailingList("a.com", list);
    }
    static User make(std::string_view name, std::string_view password = "pass") {
        User user;
        user.enabled = true;
        user.name = name;
        user.password = password;
        user.setDir("C:\\mail\\" + std::string(name));
        return user;
    }
    AccountChange add(const User& user, std::string_view domain = "a.com", std::vector<EmailAddress> aliases = {}) {
        // Empty old names make this a new user and not a change.
        return registry.validateUser("", "", domain, user, aliases);
    }
    template <class Change>
    void changeDomain(std::string_view name, Change&& change) {
        Domain domain = *registry.findDomain(name)->settings;
        change(domain);
        // Goes through validateDomain, so the change must itself be acceptable. On failure
        // ASSERT_TRUE leaves only this helper, and the test goes on.
        ASSERT_TRUE(registry.validateDomain(name, domain));
    }
};

// "in detail" where the refusal names another account.
std::string refusal(const AccountChange& change) {
    // Accepted gives an empty text, so one comparison serves both outcomes.
    if (change) return "";
    return std::to_string(int(change.error())) + (change.detail.empty() ? "" : " " + change.detail);
}

TEST_F(RegistryAdmission, NamesOfUsersAreTheirOwn) {
    const struct {
        User user;
        std::string_view domain;
        std::vector<EmailAddress> aliases;
        std::string_view refusal;
    } cases[] = {
        {make("ANN"), "a.com", {}, "193"},
        {make("news"), "a.com", {}, "195"},
        {make("info"), "a.com", {}, "196 In account: ann@a.com"},
        {make("eve"), "no.com", {}, "207"},
        {make("eve"), "a.com", {EmailAddress("bob@a.com")}, "203 Alias: bob@a.com"},
        {make("eve"), "a.com", {EmailAddress("news@a.com")}, "204 Alias: news@a.com"},
        {make("eve"), "a.com", {EmailAddress("info@a.com")}, "202 Alias: info@a.com"},
        {make("e..ve"), "a.com", {}, "228"},
        {make("eve."), "a.com", {}, "228"},
        {make(".eve"), "a.com", {}, "228"},
        {make("eve", ""), "a.com", {}, "229"},
        {make("eve"), "a.com", {EmailAddress("eve@a.com"), EmailAddress("e@x.com")}, ""},
        {make("ann", "one"), "b.com", {}, ""},
    };
    // The cases share the registry. eve is refused four times in a.com before she is accepted
    // there, which shows that a refusal leaves nothing behind: otherwise the last try would find
    // her already present.
    for (const auto& c : cases)
        EXPECT_EQ(refusal(add(c.user, c.domain, c.aliases)), c.refusal) << c.user.name.str() << "@" << c.domain;
    User lost = make("sam");
    lost.group = "no such group";
    EXPECT_EQ(refusal(add(lost)), "208");
    EXPECT_EQ(registry.aliases.getAliasesOf("eve", "a.com").size(), 1u);
}

TEST_F(RegistryAdmission, DomainsLimitWhatTheyHold) {
    changeDomain("a.com", [](Domain& d) {
        d.useMaxUsers = d.useMaxAliasesPerUser = d.useMaxMailingLists = true;
        // ann and bob fill a.com, as news does for the lists, so from here on only changes that
        // add nothing can pass.
        d.maxUsers = 2;
        d.maxAliasesPerUser = 1;
        d.maxMailingLists = 1;
    });
    EXPECT_EQ(refusal(add(make("eve"))), "190");
    EXPECT_TRUE(registry.validateUser("ann", "a.com", "a.com", make("anna"), {}));  // no more than before
    const std::vector<EmailAddress> two{EmailAddress("x@x.com"), EmailAddress("y@x.com")};
    // The change before gave anna no aliases, so the limit of 1 applies and two are too many.
    EXPECT_EQ(refusal(registry.validateUser("anna", "a.com", "a.com", make("anna"), two)), "192");
    MailingListSettings more = *registry.findMailingList("news", "a.com");
    more.name = "more";
    EXPECT_EQ(refusal(registry.validateMailingList("", "", "a.com", more)), "191");
    // The same record that was refused as an addition passes as a new name for news, because the
    // number of lists stays 1.
    EXPECT_TRUE(registry.validateMailingList("news", "a.com", "a.com", more));
    EXPECT_FALSE(registry.findMailingList("news", "a.com"));
    more.name = "bob";
    EXPECT_EQ(refusal(registry.validateMailingList("more", "a.com", "a.com", more)), "200");
}

TEST_F(RegistryAdmission, OnlyAStandardDomainTakesUsersAndLists) {
    MailingListSettings news = *registry.findMailingList("news", "a.com"), more = news;
    more.name = "more";
    for (const DomainMode mode : {DomainMode::alias, DomainMode::backup}) {
        // Serves twice: b.com has no accounts and may change its mode, a.com has some and may not.
        const auto change = [&](Domain& d) {
            d.mode = mode;
            d.convertDomain = "a.com";
        };
        changeDomain("b.com", change);
        EXPECT_EQ(refusal(add(make("eve"), "b.com")), "212");
        EXPECT_EQ(refusal(registry.validateUser("ann", "a.com", "b.com", make("ann"), {})), "212");
        EXPECT_EQ(refusal(registry.validateMailingList("", "", "b.com", more)), "212");
        // A move is an addition for the domain it goes to, so it is refused like a new list.
        EXPECT_EQ(refusal(registry.validateMailingList("news", "a.com", "b.com", news)), "212");
        Domain turned = *registry.findDomain("a.com")->settings;
        change(turned);
        EXPECT_EQ(refusal(registry.validateDomain("a.com", turned)), "212");

        // Whoever is there all the same, since a file says so, can be changed and leave.
        registry.putUser("b.com", make("sam"));
        // Passes with sam in the domain, since validateDomain refuses only the step from standard
        // to another mode, and b.com has taken that already.
        changeDomain("b.com", [](Domain& d) { d.maxUsers = 7; });
        // Renaming within b.com adds nobody, so its mode is not asked about. The move after it
        // adds one to a.com, which takes users.
        EXPECT_TRUE(registry.validateUser("sam", "b.com", "b.com", make("samuel"), {}));
        EXPECT_TRUE(registry.validateUser("samuel", "b.com", "a.com", make("samuel"), {}));
        // Otherwise the second round would find a samuel in a.com and its move would be refused.
        registry.remove(RecordKind::users, {"samuel"}, "a.com");
    }
}

TEST_F(RegistryAdmission, RenamingTakesEverythingAlong) {
    ASSERT_TRUE(registry.validateUser("ann", "a.com", "b.com", make("anna"), {EmailAddress("info@a.com")}));
    EXPECT_FALSE(registry.findUser("ann", "a.com"));
    EXPECT_EQ(registry.aliases.getAliasesOf("anna", "b.com").size(), 1u);

    Domain renamed = *registry.findDomain("b.com")->settings;
    renamed.name = "c.com";
    // The old name is found in any spelling, and B.com to c.com is a real renaming that takes anna
    // and her alias along.
    ASSERT_TRUE(registry.validateDomain("B.com", renamed));
    EXPECT_FALSE(registry.findDomain("b.com"));
    EXPECT_TRUE(registry.findUser("anna", "c.com"));
    EXPECT_EQ(registry.aliases.getAliasesOf("anna", "c.com").size(), 1u);
    renamed.name = "A.com";
    // A.com is a.com in another spelling, so it is taken, for a renaming as for a new domain.
    EXPECT_EQ(refusal(registry.validateDomain("c.com", renamed)), "197");
    EXPECT_EQ(refusal(registry.validateDomain("", renamed)), "197");

    Group group;
    group.name = "staff";
    EXPECT_EQ(refusal(registry.validateGroup("<default>", group)), "216");
    ASSERT_TRUE(registry.validateGroup("", group));
    group.name = "STAFF";
    EXPECT_TRUE(registry.validateGroup("staff", group));  // another spelling is no other name
    // The default group and staff: the new spelling replaced the entry and did not add one.
    EXPECT_EQ(registry.groups.size(), 2u);
    group.name = "<Default>";
    EXPECT_EQ(refusal(registry.validateGroup("staff", group)), "198");
}

}  // namespace
}  // namespace ovx
