#pragma once
#include <string>
#include <string_view>

#include "records/store/address_book.h"
#include "remoteadmin/fields.h"

// Address books as forms have them: their contacts and their groups, each a list in JSON text.
namespace ovx {

// The keys in which the two forms of a book differ.
struct ContactKeys {
    std::string_view entries, groups;         // the lists
    std::string_view name, address, members;  // within them
};
constexpr ContactKeys personalContacts{"addressBookEntries", "addressBookGroups", "displayName", "emailAddress",
                                       "names"};
constexpr ContactKeys sharedContacts{"entries", "groups", "commonName", "email", "members"};

// A posted list takes the place of the stored one.
void addressBookFields(Fields& field, AddressBook& book, const ContactKeys& keys);
void sharedBookFields(Fields& field, SharedAddressBook& shared);

void contactFields(Fields& field, AddressBookEntry& entry, const ContactKeys& keys);
std::vector<AddressBookEntry> readContacts(const PostedValue& list, const ContactKeys& keys);
template <class Entries>
std::string contactsToJsonText(const Entries& entries, const ContactKeys& keys) {
    return writeCompactJson(
        recordsToJson(entries, [&](Fields& field, AddressBookEntry& entry) { contactFields(field, entry, keys); }));
}

}  // namespace ovx
