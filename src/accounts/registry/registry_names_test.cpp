/*
 * Tests that renaming or removing a record reaches those that mention it: domain settings,
 * aliases, groups and users. The fixture has the domains a.com and b.com, with ann and bob in
 * a.com. The tests change the registry through rename, remove and the validate methods, which also
 * carry out what they approve, and then look at the records that named the changed one.
 */
#include <gmock/gmock.h>

#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

class RegistryNames : public ::testing::Test, protected TestAccounts {
protected:
    RegistryNames() {
        for (const auto* name : {"a.com", "b.com"}) domain(name);
        user("ann", "a.com", "one");
        user("bob", "a.com", "two");
    }
    template <class Change>
    void changeDomain(std::string_view name, Change&& change) {
        // Settings in the registry are const, so the change is made to a copy that is then put in
        // their place.
        Domain settings = *registry.findDomain(name)->settings;
        change(settings);
        registry.putDomain(settings);
    }
    // The reference lasts only while the registry holds these very settings, so it has to be
    // fetched anew after a change.
    const Domain& settingsOf(std::string_view domain) const { return *registry.findDomain(domain)->settings; }
};

TEST_F(RegistryNames, TheLastAdministratorTakesTheOptionAlong) {
    changeDomain("a.com", [](Domain& d) {
        d.useDomainAdmins = d.useCatchAllUser = true;
        d.domainAdmins = ExtensionList("ann;bob");
        d.catchAllUser = "Bob";
    });
    // bob is still an administrator, so the option stays on.
    registry.remove(RecordKind::users, {"ann"}, "a.com");
    EXPECT_TRUE(settingsOf("a.com").useDomainAdmins);
    // The catch-all user was written "Bob", and still has to be found as "bob" and become "rob".
    registry.rename({RecordKind::users, "a.com", "bob", "a.com", "rob"});
    EXPECT_EQ(settingsOf("a.com").domainAdmins.join(), "rob");
    EXPECT_EQ(settingsOf("a.com").catchAllUser.str(), "rob");
    // In b.com he is no member of a.com any more. He was its last administrator and its catch-all
    // user, so both options go off along with the emptied values.
    registry.rename({RecordKind::users, "a.com", "rob", "b.com", "rob"});  // no member any more
    const Domain& left = settingsOf("a.com");
    EXPECT_FALSE(left.useDomainAdmins || left.useCatchAllUser);
    EXPECT_TRUE(left.domainAdmins.empty() && left.catchAllUser.empty());
    EXPECT_TRUE(left.enabled && left.validate());
}

TEST_F(RegistryNames, ARenamedDomainMeetsNoOthersAlias) {
    registry.aliases.add({"bob", "new.com", "ann", "a.com"});
    Domain renamed = settingsOf("a.com");
    renamed.name = "new.com";
    const AccountChange refused = registry.validateDomain("a.com", renamed);
    EXPECT_EQ(refused.error(), MessageId::userExistsAsAlias);
    EXPECT_EQ(refused.detail, "Alias: bob@new.com, in account: ann@a.com");

    registry.aliases.setUserAliases("ann", "a.com", {EmailAddress("ann@new.com"), EmailAddress("info@a.com")});
    // b.com now names a.com in two fields, once in other letter case, and both must follow the
    // renaming.
    changeDomain("b.com", [](Domain& d) {
        d.mode = DomainMode::alias;
        d.convertDomain = "a.com";
        d.multiDomainAdmin = ExtensionList("A.com");
        d.useMultiDomainAdmin = true;
    });
    ASSERT_TRUE(registry.validateDomain("a.com", renamed));
    for (const auto* local : {"ann", "info"}) EXPECT_TRUE(registry.resolveAddress(local, "new.com")) << local;
    EXPECT_EQ(registry.resolveAddress("bob", "b.com").localUser, registry.findUser("bob", "new.com"));
    EXPECT_EQ(settingsOf("b.com").multiDomainAdmin.join(), "new.com");
    // b.com was an alias of the domain that goes, so it cannot stay enabled, and its list of
    // administrating domains ends empty.
    registry.remove(RecordKind::domains, {"new.com"});
    EXPECT_FALSE(settingsOf("b.com").enabled || settingsOf("b.com").useMultiDomainAdmin);
}

TEST_F(RegistryNames, WhoeverGetsADeletedDomainNextHasAllItsAddresses) {
    registry.aliases.add({"info", "b.com", "ann", "a.com"});
    registry.aliases.add({"info", "c.com", "ann", "a.com"});
    // This alias is of a user who does not exist, so it is held as a kept section and not among
    // the aliases. Removing the domain has to take it away too.
    SettingsFileIni unused;
    unused.setValue("address", "sales@b.com");
    unused.setValue("foruser", "nobody");
    unused.setValue("fordomain", "a.com");
    registry.keepSection(RecordKind::aliases, {"b.com", "sales"}, unused, false);
    registry.remove(RecordKind::domains, {"B.com"});
    EXPECT_EQ(registry.aliases.getAliasesOf("ann", "a.com"), std::vector{EmailAddress("info@c.com")});
    EXPECT_TRUE(registry.keptOf(RecordKind::aliases).empty());
}

TEST_F(RegistryNames, GroupsAndAddressBooksKeepTheirUsers) {
    Group staff;
    staff.name = "staff";
    staff.useSharedAddressBooks = true;
    staff.sharedAddressBooks = ExtensionList("clients");
    ASSERT_TRUE(registry.validateGroup("", staff));
    SharedAddressBook book;
    book.name = "clients";
    ASSERT_TRUE(registry.validateSharedAddressBook("", book));
    User ann = *registry.findUser("ann", "a.com");
    // Written with a capital, so that the renaming of "staff" has to find her regardless of case.
    ann.group = "Staff";
    registry.putUser("a.com", ann);

    book.name = "customers";
    ASSERT_TRUE(registry.validateSharedAddressBook("clients", book));
    // Fetched again because the registry has renamed the address book in its own record; the older
    // copy would put "clients" back.
    staff = *registry.findGroup("staff");
    EXPECT_EQ(staff.sharedAddressBooks.join(), "customers");
    staff.name = "crew";
    ASSERT_TRUE(registry.validateGroup("staff", staff));
    EXPECT_EQ(registry.findUser("ann", "a.com")->group.str(), "crew");
    registry.remove(RecordKind::sharedAddressBooks, {"customers"});
    EXPECT_FALSE(registry.findGroup("crew")->useSharedAddressBooks);
    // ann's group goes, so she falls back to the default group, which stays although it is named
    // here too.
    registry.remove(RecordKind::groups, {"crew", "<default>"});
    EXPECT_EQ(registry.findUser("ann", "a.com")->group.str(), defaultGroupName);
    EXPECT_EQ(registry.groups.size(), 1u);
}

}  // namespace
}  // namespace ovx
