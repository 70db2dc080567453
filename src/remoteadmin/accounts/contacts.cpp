#include "remoteadmin/accounts/contacts.h"

#include <map>
#include <set>

#include "core/text/charsets.h"
#include "remoteadmin/accounts/account_fields.h"
namespace ovx {
namespace {
template <class Item>
using ByName = std::map<std::string, Item, LessNoCase>;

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

// Under its own name, so that a contact and a group who share one both stay.
Status put(AddressBook& book, const AddressBookEntry& entry) { return book.updateEntry(entry.commonName.str(), entry); }
Status put(AddressBook& book, const AddressBookGroup& group) { return book.updateGroup(group.commonName.str(), group); }

// The items of one kind after a post, by the names that the form has for them. `others` are those of the other kind.
template <class Item, class Stored, class Others>
ByName<Item> merge(const Stored& stored, std::vector<Item> posted, const Others& others, unsigned limit) {
    std::set<std::string_view, LessNoCase> postedNames;
    for (const Item& item : posted) postedNames.insert(item.commonName.str());
    ByName<Item> merged;
    for (const Item& item : stored)
        if (std::string name = toUtf8(item.commonName.str()); postedNames.contains(name))
            merged.emplace_hint(merged.end(), std::move(name), item);

    for (Item& item : posted) {
        const std::string name = item.commonName.str();
        if (AddressBook trial; !put(trial, item)) continue;
        if (merged.contains(name) || (!others.contains(name) && merged.size() + others.size() < limit))
            merged.insert_or_assign(name, std::move(item));
    }
    return merged;
}

// The book is made anew in the order of its names, which moves nothing within it.
void mergeEntries(AddressBook& book, std::vector<AddressBookEntry> posted, unsigned limit) {
    const auto entries = merge(book.entries(), std::move(posted), book.groups(), limit);
    AddressBook next(AddressBook::noLimit);
    for (const auto& [name, entry] : entries) (void)put(next, entry);
    for (AddressBookGroup group : book.groups()) {
        for (const std::string& member : std::exchange(group.members, {})) {
            if (!book.findEntry(member))
                group.members.add(member);
            else if (const auto now = entries.find(toUtf8(member)); now != entries.end())
                group.members.add(now->second.commonName.str());
        }
        (void)put(next, group);
    }
    book = std::move(next);
}

void mergeGroups(AddressBook& book, std::vector<AddressBookGroup> posted, unsigned limit) {
    AddressBook next(AddressBook::noLimit);
    for (const AddressBookEntry& entry : book.entries()) (void)put(next, entry);
    for (const auto& [name, group] : merge(book.groups(), std::move(posted), book.entries(), limit))
        (void)put(next, group);
    book = std::move(next);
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

void addressBookFields(Fields& field, AddressBook& book, const ContactKeys& keys, unsigned limit) {
    field.shown(keys.entries, [&] { return contactsToJsonText(book.entries(), keys); });
    field.posted(keys.entries, [&](const PostedValue& list) {
        if (list.json().isList()) mergeEntries(book, readContacts(list, keys), limit);
    });
    field.shown(keys.groups, [&] {
        return writeCompactJson(recordsToJson(
            book.groups(), [&](Fields& row, AddressBookGroup& group) { contactGroupFields(row, group, keys); }));
    });
    field.posted(keys.groups, [&](const PostedValue& list) {
        if (list.json().isList()) mergeGroups(book, readItems(list, keys, contactGroupFields), limit);
    });
}

void sharedBookFields(Fields& field, SharedAddressBook& shared) {
    originalKeys(field, {"originalName"});
    field.text("name", shared.name, [&](const std::string& name) { shared.setName(name); });
    addressBookFields(field, shared.book, sharedContacts);
}

}  // namespace ovx
