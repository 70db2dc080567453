#include "webmail/compose/recipient_texts.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {

TEST(RecipientTexts, MeanAddressesAndNamesOfTheBook) {
    AddressBook book;
    AddressBookGroup team;
    team.commonName = "Team";
    for (const auto& [name, address, surname] :
         {std::tuple{"Smith, John", "john@example.org", "Smith"}, {"Ann", "ann@example.org", ""}}) {
        AddressBookEntry contact;
        contact.commonName = name;
        contact.surname = surname;
        contact.setEmailAddress(EmailAddress(address));
        ASSERT_TRUE(book.addEntry(contact));
        team.members.add(name);
    }
    ASSERT_TRUE(book.addGroup(team));

    const std::pair<std::string, std::string_view> cases[] = {
        {" a@example.org ,b@example.org;A@EXAMPLE.ORG", "|a@example.org |b@example.org "},
        {"\"Doe; c@example.org\" <doe@example.org>, Mr X <x@example.org>", "|doe@example.org |x@example.org "},
        {"\"a b\"@example.org, \"X\" <\"c, d\"@example.org>", "|\"a b\"@example.org |\"c, d\"@example.org "},
        {"smith, john ; nobody", "Smith|john@example.org "},
        {"JOHN@example.org", "Smith|JOHN@example.org "},
        {"team;ann@example.org", "|ann@example.org Smith|john@example.org "},
        {std::string(300, 'x') + "@example.org;z@example.org;\"open a@example.org", "|z@example.org "},
    };
    for (const auto& [text, meant] : cases) {
        std::string found;
        for (const EmailAddress& a : splitRecipients(text, book))
            found += a.getPersonalName() + "|" + a.getAddress() + " ";
        EXPECT_EQ(found, meant) << text;
    }
}

}  // namespace
}  // namespace ovx
