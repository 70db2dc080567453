/*
 * Checks how the registry finds the account behind a mail address, which logins may use an address
 * as their own, and which domains belong together as one customer. The tests write domains, lists,
 * groups and aliases straight to the registry and then mostly compare the short text that follow()
 * makes of the answer. The fixture starts with ann and bob in a.com; whatever else a test needs it
 * adds itself.
 */
#include <gtest/gtest.h>

#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

class RegistryAddresses : public ::testing::Test, protected TestAccounts {
protected:
    RegistryAddresses() {
        domain("a.com");
        user("ann", "a.com");
        user("bob", "a.com");
    }
    // "user@domain", "list:name@domain", "backup:" with the address as it became, or "nobody".
    std::string follow(std::string_view text) const {
        const EmailAddress address(text);
        const auto found = registry.resolveRecipient(address.getLocalPart(), address.getDomain());
        if (!found) return "nobody";
        const std::string domain = (*found.domain)->name;
        if (found.localUser) return found.localUser->name.str() + "@" + domain;
        if (found.mailingList) return "list:" + found.mailingList->name.str() + "@" + domain;
        return "backup:" + found.user + "@" + found.domainName;
    }
    void list(std::string_view name, std::string_view domain) {
        MailingListSettings list;
        list.enabled = true;
        list.name = name;
        registry.putMailingList(domain, list);
    }
    template <class Change>
    void changeDomain(std::string_view name, Change&& change) {
        // Changes a copy and puts it back under the same name, which leaves the users and lists of
        // the domain in place. The domain must exist already. validateDomain is not asked, so a
        // test is free in what it sets.
        Domain domain = *registry.findDomain(name)->settings;
        change(domain);
        registry.putDomain(domain);
    }
};

TEST_F(RegistryAddresses, FindsUsersThenListsThenWhoeverCatchesTheRest) {
    list("news", "a.com");
    EXPECT_EQ(follow("ANN@A.com"), "ann@a.com");
    EXPECT_EQ(follow("news@a.com"), "list:news@a.com");
    EXPECT_EQ(follow("nobody@a.com"), "nobody");
    changeDomain("a.com", [](Domain& d) {
        d.useCatchAllUser = true;
        // The one who catches the rest may be a list as well as a user.
        d.catchAllUser = "news";
    });
    EXPECT_EQ(follow("nobody@a.com"), "list:news@a.com");
    changeDomain("a.com", [](Domain& d) { d.enabled = false; });
    EXPECT_EQ(follow("ann@a.com"), "nobody");
    EXPECT_EQ(follow("ann@other.com"), "nobody");
}

TEST_F(RegistryAddresses, LinkedDomainsAreOneCustomers) {
    const auto link = [&](std::string_view administrators, std::string_view others) {
        changeDomain(administrators, [&](Domain& d) {
            d.useDomainAdmins = true;
            d.useMultiDomainAdmin = !others.empty();
            d.multiDomainAdmin = ExtensionList(others, ';');
        });
    };
    EXPECT_EQ(registry.customerOf("a.com"), "") << "he shares with nobody";
    for (const auto* name : {"b.com", "c.com", "d.com"}) {
        domain(name);
        EXPECT_EQ(registry.customerOf("a.com"), name == std::string_view("b.com") ? "" : "a.com") << "people count";
        user("ann", name);
    }
    // A link counts in both directions and along a chain: b.com administers a.com and c.com
    // administers b.com, so the three share the name a.com, while d.com stays alone.
    link("b.com", "A.com");
    link("c.com", "b.com");
    EXPECT_EQ(registry.customerOf("A.com") + registry.customerOf("c.com"), "a.coma.com");
    EXPECT_EQ(registry.customerOf("d.com"), "d.com");

    // A domain that administers the whole rest does not join it, or everybody would be one
    // customer. c.com is still a.com's by the earlier links.
    link("d.com", "a.com;b.com;c.com");  // the provider has them all
    EXPECT_EQ(registry.customerOf("d.com") + registry.customerOf("c.com"), "d.coma.com");
    // The lists of other domains stay set but stop counting. The answer is empty again although
    // four domains have people, so people alone do not make customers.
    for (const auto* name : {"b.com", "c.com"}) changeDomain(name, [](Domain& d) { d.useDomainAdmins = false; });
    EXPECT_EQ(registry.customerOf("c.com"), "") << "only he makes accounts there";
}

TEST_F(RegistryAddresses, AliasesComeFirstWhileTheirAccountIsInUse) {
    registry.aliases.add({"info", "elsewhere.com", "ann", "a.com"});
    // validateUser would refuse this alias, since bob exists. Put in directly it wins over him
    // while ann is in use; once she is switched off it is passed over and bob gets his own mail.
    registry.aliases.add({"bob", "a.com", "ann", "a.com"});
    EXPECT_EQ(follow("info@elsewhere.com"), "ann@a.com");
    EXPECT_EQ(follow("bob@a.com"), "ann@a.com");
    User ann = *registry.findUser("ann", "a.com");
    ann.enabled = false;
    registry.putUser("a.com", ann);
    EXPECT_EQ(follow("info@elsewhere.com"), "nobody");
    EXPECT_EQ(follow("bob@a.com"), "bob@a.com");
}

TEST_F(RegistryAddresses, DomainsConvertAddresses) {
    domain("b.com", DomainMode::alias);
    changeDomain("b.com", [](Domain& d) { d.convertDomain = "a.com"; });
    domain("c.com", DomainMode::alias);
    changeDomain("c.com", [](Domain& d) {
        d.useConvertDomain = false;
        d.convertAddress = EmailAddress("bob@b.com");
    });
    domain("d.com", DomainMode::backup);
    domain("e.com", DomainMode::alias);
    changeDomain("e.com", [](Domain& d) { d.convertDomain = "d.com"; });
    EXPECT_EQ(follow("ann@b.com"), "ann@a.com");
    EXPECT_EQ(follow("whoever@c.com"), "bob@a.com");
    EXPECT_EQ(follow("x@e.com"), "backup:x@d.com");
    // What counts is the end of the chain: c.com leads by way of b.com to a.com, which is
    // standard, while e.com ends at a backup domain.
    EXPECT_TRUE(registry.isStandardLocalDomain("c.com"));
    EXPECT_FALSE(registry.isStandardLocalDomain("e.com"));

    // A ring leads nowhere, and ends.
    domain("r1.com", DomainMode::alias);
    changeDomain("r1.com", [](Domain& d) { d.convertDomain = "r2.com"; });
    domain("r2.com", DomainMode::alias);
    changeDomain("r2.com", [](Domain& d) { d.convertDomain = "r1.com"; });
    EXPECT_EQ(follow("ann@r1.com"), "nobody");
    EXPECT_FALSE(registry.isStandardLocalDomain("r1.com"));
    // The search backwards has to end in the ring too.
    EXPECT_EQ(registry.collectAddressesOf("x", "r1.com").size(), 2u);
}

TEST_F(RegistryAddresses, ALoginSpeaksForItsDomainItsAddressesAndWhatItAdministers) {
    domain("a.net", DomainMode::alias);
    changeDomain("a.net", [](Domain& d) { d.convertDomain = "a.com"; });
    domain("b.com");
    user("eve", "b.com");
    domain("c.com");
    domain("off.com");
    changeDomain("off.com", [](Domain& d) { d.enabled = false; });
    // Makes one address in b.com ann's, not the whole domain.
    registry.aliases.add({"ann", "b.com", "ann", "a.com"});
    changeDomain("a.com", [](Domain& d) {
        d.useDomainAdmins = d.useMultiDomainAdmin = true;
        d.domainAdmins = ExtensionList("bob");
        d.multiDomainAdmin = ExtensionList("c.com");
    });
    // Gives the first letters of the logins that may use the address, in the order of the list, so
    // "ab" stands for ann and bob.
    const auto speakers = [&](std::string_view address) {
        std::string all;
        for (const char* login : {"ann@a.com", "bob@a.com", "eve@b.com"})
            if (registry.speaksFor(EmailAddress(login), EmailAddress(address))) all += login[0];
        return all;
    };
    // No account boss is needed: the logins of a.com speak for its addresses, for a domain that
    // converts to it and for a subdomain.
    EXPECT_EQ(speakers("boss@A.com"), "ab");
    EXPECT_EQ(speakers("boss@a.net"), "ab");
    EXPECT_EQ(speakers("boss@mail.a.com"), "ab");
    for (const char* address : {"boss@b.com", "boss@b.com.", "boss@mail.b.com."})
        EXPECT_EQ(speakers(address), "e") << address;
    EXPECT_EQ(speakers("ann@b.com"), "ae");
    EXPECT_EQ(speakers("boss@c.com"), "b");
    // A domain that is switched off is still known here, so it is not open like far.org, which the
    // registry does not have.
    EXPECT_EQ(speakers("boss@off.com"), "");
    EXPECT_EQ(speakers("boss@far.org"), "abe");
    EXPECT_EQ(speakers(""), "abe");
}

TEST_F(RegistryAddresses, CollectsAllThatLeadsToAnAccount) {
    domain("b.com", DomainMode::alias);
    changeDomain("b.com", [](Domain& d) { d.convertDomain = "a.com"; });
    registry.aliases.add({"info", "x.com", "ann", "a.com"});
    registry.aliases.add({"more", "y.com", "ann", "b.com"});
    std::string found;
    for (const EmailAddress& address : registry.collectAddressesOf("ann", "a.com")) found += address.getAddress() + " ";
    EXPECT_EQ(found, "info@x.com ann@b.com more@y.com ");
}

TEST_F(RegistryAddresses, ABackupDomainMayAcceptOnlySomeUsers) {
    domain("d.com", DomainMode::backup);
    changeDomain("d.com", [&](Domain& d) {
        d.useBackupAllowUsers = true;
        d.backupAllowUsersFile = file("new\\allowed.txt");
    });
    // The test has not written the file yet. Loading succeeds all the same and the file exists
    // afterwards; without entries nobody is accepted.
    ASSERT_TRUE(registry.loadAllowedUsers("d.com"));
    EXPECT_TRUE(platform::fileExists(file("new\\allowed.txt")));
    EXPECT_EQ(follow("ann@d.com"), "nobody");
    write("new\\allowed.txt", "Bob\r\nann\nBOB\r\n\r\n");
    ASSERT_TRUE(registry.loadAllowedUsers("d.com"));
    // Case does not count and both kinds of line ends are taken, so Bob and BOB are one entry:
    // with ann and the empty line that makes 3.
    EXPECT_EQ(registry.findDomain("d.com")->allowedUsers->size(), 3u);  // the empty line is an entry
    EXPECT_EQ(follow("ANN@d.com"), "backup:ANN@d.com");
    EXPECT_EQ(follow("bob@d.com"), "backup:bob@d.com");
    EXPECT_EQ(follow("eve@d.com"), "nobody");
}

TEST_F(RegistryAddresses, GroupsDecideWhoReceivesAndWhoIsInUse) {
    Group closed;
    closed.name = "closed";
    closed.allowMailRecv = false;
    registry.groups.put(closed);
    user("carl", "a.com", "x", "closed");
    user("dora", "a.com", "x", "no such group");
    // allowMailRecv stops only delivery, so carl's address still resolves. A group that does not
    // exist, as dora's, stops nothing.
    EXPECT_EQ(follow("carl@a.com"), "nobody");
    EXPECT_TRUE(registry.resolveAddress("carl", "a.com"));
    EXPECT_EQ(follow("dora@a.com"), "dora@a.com");
    closed.enableUsers = false;
    registry.groups.put(closed);
    EXPECT_FALSE(registry.resolveAddress("carl", "a.com"));
}

}  // namespace
}  // namespace ovx
