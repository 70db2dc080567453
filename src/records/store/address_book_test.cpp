#include "records/store/address_book.h"

#include <gmock/gmock.h>

#include "testing/test_records.h"
using namespace ovx;
using ::testing::ElementsAre;

namespace {

AddressBookEntry contact(std::string_view name, std::string_view address) {
    AddressBookEntry entry;
    entry.commonName = name;
    entry.setEmailAddress(EmailAddress(address));
    return entry;
}
AddressBookGroup groupOf(std::string_view name, std::initializer_list<const char*> members) {
    AddressBookGroup group;
    group.commonName = name;
    for (const char* member : members) group.members.add(member);
    return group;
}
std::string namesIn(const AddressBook& book) {
    std::string names;
    for (const auto& entry : book.entries()) names += entry.commonName.str() + " ";
    for (const auto& group : book.groups()) {
        names += group.commonName.str() + "(";
        for (const std::string& member : group.members) names += " " + member;
        names += " ) ";
    }
    return names;
}

TEST(AddressBook, GroupsFollowTheirContacts) {
    AddressBook book;
    for (const char* name : {"Zoe", "Ann", "carl"}) ASSERT_TRUE(book.addEntry(contact(name, "x@example.com")));
    ASSERT_TRUE(book.addGroup(groupOf("Team", {"ZOE", "Ann", "stranger", "ann"})));
    EXPECT_EQ(namesIn(book), "Ann carl Zoe Team( Ann stranger ZOE ) ");

    EXPECT_TRUE(book.updateEntry("ann", contact("Xenia", "x@example.com")));
    EXPECT_EQ(namesIn(book), "carl Xenia Zoe Team( stranger Xenia ZOE ) ");
    EXPECT_TRUE(book.updateEntry(book.entries()[1].commonName.str(), contact("XENIA", "x@example.com")));
    EXPECT_TRUE(book.deleteEntry(book.entries()[2].commonName.str()));
    EXPECT_FALSE(book.deleteEntry("Zoe"));
    EXPECT_EQ(namesIn(book), "carl XENIA Team( stranger XENIA ) ");
}

TEST(AddressBook, RefusesWhatItCannotHoldAndStaysAsItWas) {
    AddressBook book(3);
    ASSERT_TRUE(book.addEntry(contact("Ann", "ann@example.com")));
    ASSERT_TRUE(book.addGroup(groupOf("Team", {})));
    const AddressBook before = book;
    const std::pair<MessageId, AddressBookEntry> refused[] = {
        {MessageId::invalidDisplayName, contact("", "a@example.com")},
        {MessageId::invalidContactDisplayName, contact("a\nb", "a@example.com")},
        {MessageId::invalidContactEmailUser, contact("Bea", "b ea@example.com")},
        {MessageId::invalidContactEmailDomain, contact("Bea", "bea@exa mple.com")},
        {MessageId::invalidAddressBookEmail, contact("Bea", "bea")},
        {MessageId::displayNameAlreadyExists, contact("ANN", "bea@example.com")},
        {MessageId::displayNameAlreadyExists, contact("team", "bea@example.com")},
    };
    for (const auto& [error, entry] : refused) {
        const Status added = book.addEntry(entry);
        ASSERT_FALSE(added);
        EXPECT_EQ(added.error(), error) << entry.commonName.str();
    }
    EXPECT_EQ(book.addGroup(groupOf("ann", {})).error(), MessageId::displayNameAlreadyExists);
    EXPECT_EQ(book, before);

    ASSERT_TRUE(book.addEntry(contact("Bea", "bea@example.com")));
    EXPECT_EQ(book.addEntry(contact("Carl", "c@example.com")).error(), MessageId::maxContactsReached);
    EXPECT_EQ(book.updateEntry("nobody", contact("Carl", "c@example.com")).error(), MessageId::maxContactsReached);
    EXPECT_TRUE(book.updateEntry("Bea", contact("Carl", "c@example.com")));
}

TEST(AddressBook, ANameStandsForOneOrMoreAddresses) {
    AddressBook book;
    AddressBookEntry ann = contact("Ann", "ann@example.com");
    ann.givenName = "Ann";
    ann.surname = "Lee";
    ASSERT_TRUE(book.addEntry(ann));
    ASSERT_TRUE(book.addEntry(contact("Bea", "bea@example.com")));
    ASSERT_TRUE(book.addGroup(groupOf("Team", {"nobody", "bea", "Ann"})));
    std::vector<EmailAddress> found;
    EXPECT_FALSE(book.expandName("nobody", found));
    EXPECT_TRUE(book.expandName("team", found));
    EXPECT_THAT(found, ElementsAre(EmailAddress("ann@example.com", "Ann Lee"), EmailAddress("bea@example.com")));
    EXPECT_TRUE(book.hasEmailAddress(EmailAddress("ANN@Example.com", "Somebody")));
    EXPECT_FALSE(book.hasEmailAddress(EmailAddress("lee@example.com")));
}

TEST(AddressBook, ReadsBackWhatItWrote) {
    const std::string text =
        "{ -\n isgroup=0\n commonname=Ann\n userid=ann\n domaincomponent=example.com\n givenname=\n surname=\n"
        " organization=\n organizationalunit=\n street=\n locality=\n state=\n postalcode=\n countrycode=DE\n"
        " telephonenumber=\n description=\n}\n"
        "{ -\n isgroup=1\n commonname=Team\n description=All of us\n { entries\n  -=Ann\n  -=bob\n }\n}\n";
    EXPECT_EQ(textOf(recordFrom<AddressBook>(text)), text);

    SharedAddressBook shared;
    shared.name = "Staff";
    shared.book = recordFrom<AddressBook>(text);
    EXPECT_EQ(textOf(shared).substr(0, 26), "name=Staff\n{ book\n { -\n  i");
    EXPECT_EQ(recordFrom<SharedAddressBook>(textOf(shared)), shared);
    EXPECT_TRUE(shared.validate());
    shared.name = "All staff";
    EXPECT_EQ(shared.validate().error(), MessageId::invalidSharedAddressBookName);
}

TEST(AddressBook, TakesWhatIsSoundInAFile) {
    std::string text =
        "{ -\ncommonname= Ann \t\nuserid=old\ndomaincomponent=example.com\n}\n"
        "{ -\ncommonname=ann\nuserid=new\ndomaincomponent=example.com\ncountrycode=UK\n}\n"
        "{ -\ncommonname=No address\n}\n"
        "{ -\nisgroup=1\ncommonname=ANN\n}\n";
    for (int i = 0; i < 300; ++i)
        text += "{ -\ncommonname=n" + std::to_string(i) + "\nuserid=u\ndomaincomponent=example.com\n}\n";
    const auto book = recordFrom<AddressBook>(text);
    EXPECT_EQ(book.getItemCount(), 302u);
    EXPECT_EQ(book.hasRoom().error(), MessageId::maxContactsReached);
    ASSERT_TRUE(book.findEntry("Ann"));
    EXPECT_EQ(book.findEntry("Ann")->userId.str(), "new");
    EXPECT_EQ(book.findEntry("Ann")->countryCode.str(), "GB");
    EXPECT_EQ(book.entries()[1].countryCode.str(), "US");
    EXPECT_TRUE(book.findGroup("ann"));
}

TEST(AddressBookEntry, NamesTheFirstFieldWithALineEnd) {
    AddressBookEntry entry;
    entry.locality = "a\nb";
    EXPECT_EQ(entry.validate().error(), MessageId::invalidContactCity);
    entry.state = "a\rb";
    EXPECT_EQ(entry.validate().error(), MessageId::invalidContactRegion);
    entry.commonName = std::string(249, 'x') + std::string(6, ' ') + "y";
    EXPECT_EQ(entry.commonName.str(), std::string(249, 'x'));
}

}  // namespace
