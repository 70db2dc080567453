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

// A book takes no other ones, but keeps those that it has.
template <class Item>
Status checkItems(std::string_view key, const std::vector<Item>& items,
                  const Item* (AddressBook::*find)(std::string_view) const, Status (AddressBook::*add)(const Item&),
                  const AddressBook& book) {
    for (const Item& item : items) {
        const std::string& name = item.commonName;
        const Item* stored = (book.*find)(name);
        AddressBook alone;
        if ((!stored || *stored != item) && !(alone.*add)(item)) return refuseEntry(key, name);
    }
    return {};
}

// Where the book is full it takes none besides those that it has.
template <class Item>
Status checkRoom(std::string_view key, const std::vector<Item>& items, const AddressBook& book) {
    for (const Item& item : items) {
        const std::string& name = item.commonName;
        if (!book.findEntry(name) && !book.findGroup(name)) return refuseExcess(key, name);
    }
    return {};
}

template <class Item>
std::vector<Item> readItems(const PostedValue& list, const ContactKeys& keys,
                            void (*table)(Fields&, Item&, const ContactKeys&)) {
    const auto elements = list.objects();
    std::vector<Item> items;
    items.reserve(elements.size());
    for (const JsonValue* element : elements)
        items.push_back(recordFromJson<Item>(*element, [&](Fields& field, Item& item) { table(field, item, keys); }));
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
        const auto entries = readContacts(list, keys);
        const Status sound = checkItems(keys.entries, entries, &AddressBook::findEntry, &AddressBook::addEntry, book);
        if (!sound || !list.json().isList()) return sound;
        book.replaceEntries(entries);
        return checkRoom(keys.entries, entries, book);
    });
    field.shownRecords(keys.groups, book.groups(), group, ListForm::jsonText);
    field.posted(keys.groups, [&](const PostedValue& list) {
        const auto groups = readItems(list, keys, contactGroupFields);
        const Status sound = checkItems(keys.groups, groups, &AddressBook::findGroup, &AddressBook::addGroup, book);
        if (!sound || !list.json().isList()) return sound;
        book.replaceGroups(groups);
        return checkRoom(keys.groups, groups, book);
    });
}

void sharedBookFields(Fields& field, SharedAddressBook& shared) {
    originalKeys(field, {"originalName"});
    field.text("name", shared.name, [&](const std::string& name) { shared.setName(name); });
    addressBookFields(field, shared.book, sharedContacts);
}

}  // namespace ovx
