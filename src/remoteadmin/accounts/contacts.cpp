#include "remoteadmin/accounts/contacts.h"

#include "remoteadmin/accounts/account_fields.h"
namespace ovx {
namespace {
void contactGroupFields(Fields& field, AddressBookGroup& group, const ContactKeys& keys) {
    field(keys.name, group.commonName);
    field("description", group.description);
    field.texts(keys.members, group.members, ListForm::array, [&](const std::vector<std::string>& names) {
        for (const std::string& name : names) group.members.add(name);
    });
}

template <class Item>
std::vector<Item> readItems(const PostedValue& list, const ContactKeys& keys,
                            void (*table)(Fields&, Item&, const ContactKeys&)) {
    const auto elements = list.items();
    std::vector<Item> items;
    items.reserve(elements.size());
    for (const JsonValue* element : elements)
        if (isObjectOrNull(*element))
            items.push_back(
                recordFromJson<Item>(*element, [&](Fields& field, Item& item) { table(field, item, keys); }));
    return items;
}

}  // namespace

// clang-format off
void contactFields(Fields& field, AddressBookEntry& e, const ContactKeys& keys) {
    field.shown(keys.address, [&] { return e.getEmailAddress().getAddress(); });
    field.posted(keys.address, [&](const PostedValue& value) { e.setEmailAddress(EmailAddress(value.text())); });
    field(keys.name,     e.commonName);
    field("firstName",   e.givenName);
    field("surname",     e.surname);
    field("company",     e.organization);
    field("department",  e.organizationalUnit);
    field("street",      e.street);
    field("city",        e.locality);
    field("state",       e.state);
    field("postcode",    e.postalCode);
    field("country",     e.countryCode);
    field("telephone",   e.telephoneNumber);
    field("description", e.description);
}
// clang-format on

std::vector<AddressBookEntry> readContacts(const PostedValue& list, const ContactKeys& keys) {
    return readItems(list, keys, contactFields);
}

void addressBookFields(Fields& field, AddressBook& book, const ContactKeys& keys) {
    const auto contact = [&](Fields& row, AddressBookEntry& entry) { contactFields(row, entry, keys); };
    const auto group = [&](Fields& row, AddressBookGroup& one) { contactGroupFields(row, one, keys); };
    field.shownRecords(keys.entries, book.entries(), contact, ListForm::jsonText);
    field.posted(keys.entries, [&](const PostedValue& list) {
        if (list.json().isList()) book.replaceEntries(readContacts(list, keys));
    });
    field.shownRecords(keys.groups, book.groups(), group, ListForm::jsonText);
    field.posted(keys.groups, [&](const PostedValue& list) {
        if (list.json().isList()) book.replaceGroups(readItems(list, keys, contactGroupFields));
    });
}

void sharedBookFields(Fields& field, SharedAddressBook& shared) {
    originalKeys(field, {"originalName"});
    field.text("name", shared.name, [&](const std::string& name) { shared.setName(name); });
    addressBookFields(field, shared.book, sharedContacts);
}

}  // namespace ovx
