#include "records/store/address_book.h"

#include <map>
#include <set>

#include "address/address_rules.h"
#include "core/text/charsets.h"
namespace ovx {
namespace {

Status validateItem(const AddressBookGroup& group) {
    const Status valid = group.validate();
    return valid && group.commonName.empty() ? MessageId::invalidDisplayName : valid;
}
Status validateItem(const AddressBookEntry& entry) {
    if (const Status valid = entry.validate(); !valid) return valid;
    if (entry.commonName.empty()) return MessageId::invalidDisplayName;
    return entry.getEmailAddress().isValid() ? Status() : MessageId::invalidAddressBookEmail;
}

// By the names that pages have for them, whatever the bytes of a stored one are.
template <class Item>
using ByShownName = std::map<std::string, Item, LessNoCase>;

template <class Items, class Item, class Others>
ByShownName<Item> replaceItems(const Items& stored, std::vector<Item> made, const Others& others, unsigned capacity) {
    std::set<std::string_view, LessNoCase> names;
    for (const Item& item : made) names.insert(Items::nameOf(item));
    ByShownName<Item> items;
    for (const Item& item : stored)
        if (std::string name = toUtf8(Items::nameOf(item)); names.contains(name))
            items.emplace_hint(items.end(), std::move(name), item);
    for (Item& item : made) {
        std::string name(Items::nameOf(item));
        const bool fits = items.contains(name) || (!others.contains(name) && items.size() + others.size() < capacity);
        if (fits && validateItem(item)) items.insert_or_assign(std::move(name), std::move(item));
    }
    return items;
}

}  // namespace

Status AddressBook::hasRoom() const {
    return getItemCount() < capacity_ ? Status() : Status(MessageId::maxContactsReached);
}
const AddressBookEntry* AddressBook::findEntryByAddress(const EmailAddress& address) const {
    for (const AddressBookEntry& entry : entries_)
        if (entry.hasEmailAddress(address)) return &entry;
    return nullptr;
}
bool AddressBook::expandName(std::string_view name, std::vector<EmailAddress>& out) const {
    if (const AddressBookEntry* entry = findEntry(name)) {
        out.push_back(entry->getEmailAddress());
        return true;
    }
    const AddressBookGroup* group = findGroup(name);
    if (!group) return false;
    for (const std::string& member : group->members)
        if (const AddressBookEntry* entry = findEntry(member)) out.push_back(entry->getEmailAddress());
    return true;
}

Status AddressBook::updateEntry(std::string_view oldName, const AddressBookEntry& entry) {
    return changeEntry(oldName, entry, capacity_);
}
Status AddressBook::updateGroup(std::string_view oldName, const AddressBookGroup& group) {
    return changeGroup(oldName, group, capacity_);
}

bool AddressBook::canTakeName(std::string_view oldName, const std::string& newName) const {
    const bool keepsName = !oldName.empty() && equalsNoCase(oldName, newName);
    return keepsName || !(entries_.contains(newName) || groups_.contains(newName));
}
Status AddressBook::changeEntry(std::string_view oldName, const AddressBookEntry& entry, unsigned capacity) {
    if (const Status valid = validateItem(entry); !valid) return valid;
    if (!canTakeName(oldName, entry.commonName)) return MessageId::displayNameAlreadyExists;
    const bool replaces = !oldName.empty() && entries_.contains(oldName);
    if (!replaces && getItemCount() >= capacity) return MessageId::maxContactsReached;

    // The names may look into what is replaced here.
    const std::string before(oldName);
    const AddressBookEntry added = entry;
    if (replaces) {
        entries_.remove(before);
        groups_.changeEach([&](AddressBookGroup& group) { group.renameMember(before, added.commonName.str()); });
    }
    entries_.add(added);
    return {};
}
Status AddressBook::changeGroup(std::string_view oldName, const AddressBookGroup& group, unsigned capacity) {
    if (const Status valid = validateItem(group); !valid) return valid;
    if (!canTakeName(oldName, group.commonName)) return MessageId::displayNameAlreadyExists;
    const bool replaces = !oldName.empty() && groups_.contains(oldName);
    if (!replaces && getItemCount() >= capacity) return MessageId::maxContactsReached;

    const AddressBookGroup added = group;
    if (replaces) groups_.remove(oldName);
    groups_.add(added);
    return {};
}
void AddressBook::replaceEntries(std::vector<AddressBookEntry> entries) {
    const Entries stored = std::exchange(entries_, {});
    const auto items = replaceItems(stored, std::move(entries), groups_, capacity_);
    for (const auto& [name, entry] : items) entries_.put(entry);  // in their order, which moves nothing
    groups_.changeEach([&](AddressBookGroup& group) {
        for (const std::string& member : std::exchange(group.members, {})) {
            const auto now = items.find(toUtf8(member));
            if (!stored.contains(member))
                group.members.add(member);
            else if (now != items.end())
                group.members.add(now->second.commonName.str());
        }
    });
}
void AddressBook::replaceGroups(std::vector<AddressBookGroup> groups) {
    const Groups stored = std::exchange(groups_, {});
    for (auto& [name, group] : replaceItems(stored, std::move(groups), entries_, capacity_)) groups_.put(group);
}
bool AddressBook::deleteEntry(std::string_view name) {
    const std::string gone(name);
    if (!entries_.remove(gone)) return false;
    groups_.changeEach([&](AddressBookGroup& group) { group.members.remove(gone); });
    return true;
}
void AddressBook::clear() {
    entries_.clear();
    groups_.clear();
}
void AddressBook::mergeFrom(const AddressBook& other) {
    for (const AddressBookEntry& entry : other.entries_) (void)addEntry(entry);
    for (const AddressBookGroup& group : other.groups_) (void)addGroup(group);
}
Status AddressBook::validate() const {
    for (const AddressBookEntry& entry : entries_) {
        if (const Status valid = entry.validate(); !valid) return valid;
        if (!entry.getEmailAddress().isValid()) return MessageId::invalidAddressBookEmail;
    }
    for (const AddressBookGroup& group : groups_)
        if (const Status valid = group.validate(); !valid) return valid;
    return {};
}

// Each item comes in under its own name: of two contacts of a name the later one stays, and a group may share its name
// with a contact.
void readValue(const SettingsFileIni& file, std::string_view key, AddressBook& book) {
    const SettingsFileIni* items = key.empty() ? &file : file.getSection(key);
    if (!items) return;
    book.clear();
    for (std::size_t i = 0; i < items->getSectionCount(); ++i) {
        const SettingsFileIni& item = items->getSectionAt(i);
        if (item.getBool("isgroup").value_or(false)) {
            AddressBookGroup group;
            readRecord(item, group);
            (void)book.changeGroup(group.commonName.str(), group, AddressBook::noLimit);
        } else {
            AddressBookEntry entry;
            readRecord(item, entry);
            (void)book.changeEntry(entry.commonName.str(), entry, AddressBook::noLimit);
        }
    }
}
void writeValue(SettingsFileIni& file, std::string_view key, const AddressBook& book, const WriteOptions& options) {
    SettingsFileIni* items = key.empty() ? &file : file.addSection(key);
    if (!items) return;
    const auto writeItem = [&](const auto& item, bool isGroup) {
        SettingsFileIni* section = items->addSection("-");
        section->setBool("isgroup", isGroup);
        writeFields(*section, item, options);
    };
    for (const AddressBookEntry& entry : book.entries()) writeItem(entry, false);
    for (const AddressBookGroup& group : book.groups()) writeItem(group, true);
}

Status SharedAddressBook::validate() const {
    if (!isMadeOf(name, "!#$%&-='+^_`{}~.@")) return MessageId::invalidSharedAddressBookName;
    return book.validate();
}

void putChange(const AddressBook& shown, const AddressBook& made, AddressBook& now) {
    const auto put = [](const auto& before, const auto& after, auto&& remove, auto&& update) {
        for (const auto& item : before)
            if (!after.contains(item.commonName.str())) remove(item.commonName.str());
        for (const auto& item : after)
            if (const auto* former = before.find(item.commonName.str()); !former || !(*former == item))
                update(item.commonName.str(), item);
    };
    put(
        shown.entries(), made.entries(), [&](const std::string& name) { now.deleteEntry(name); },
        [&](const std::string& name, const AddressBookEntry& entry) {
            (void)now.changeEntry(name, entry, AddressBook::noLimit);
        });
    put(
        shown.groups(), made.groups(), [&](const std::string& name) { now.deleteGroup(name); },
        [&](const std::string& name, const AddressBookGroup& group) {
            (void)now.changeGroup(name, group, AddressBook::noLimit);
        });
}

}  // namespace ovx
