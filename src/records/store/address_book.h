#pragma once
#include <array>
#include <climits>
#include <string>
#include <string_view>
#include <vector>

#include "core/catalogue/message_store.h"
#include "core/files/csv_file.h"
#include "core/not_compared.h"
#include "records/accounts/group.h"
#include "records/store/address_book_entry.h"
namespace ovx {

// Which column of a CSV file feeds which field of a contact.
// clang-format off
struct CsvColumnMap {
    enum Position : unsigned {
        displayName, emailAddress, firstName, lastName, company, department,
        street, city, state, postalCode, country, phone, notes, count
    };
    std::array<std::string, count> columns;  // a title, or a number from 0; empty: no column
    bool positional = false;                 // numbers: the file has no header row

    bool operator==(const CsvColumnMap&) const = default;
    void clear() { *this = {}; }
};
// clang-format on

// Contacts and named groups of them; the file "addrbook.ini" of an account, and part of a shared address book. Names
// are in order and unique among both kinds, letter case aside. A book belongs to one thread.
class AddressBook {
public:
    static constexpr unsigned noLimit = UINT_MAX;
    using Entries = SortedByName<AddressBookEntry, &AddressBookEntry::commonName>;
    using Groups = SortedByName<AddressBookGroup, &AddressBookGroup::commonName>;

    explicit AddressBook(unsigned capacity = 200) : capacity_(capacity) {}
    void applyGroupLimit(const Group& group) { capacity_ = group.maxAddressBookEntries; }
    bool operator==(const AddressBook&) const = default;

    const Entries& entries() const { return entries_; }
    const Groups& groups() const { return groups_; }
    std::size_t getItemCount() const { return entries_.size() + groups_.size(); }
    Status hasRoom() const;  // `maxContactsReached` when the book is full
    const AddressBookEntry* findEntry(std::string_view name) const { return entries_.find(name); }
    const AddressBookGroup* findGroup(std::string_view name) const { return groups_.find(name); }
    const AddressBookEntry* findEntryByAddress(const EmailAddress& address) const;  // the first in name order
    bool hasEmailAddress(const EmailAddress& address) const { return findEntryByAddress(address) != nullptr; }
    // Appends the address of the contact of that name, or those of the group's members. False when it is neither.
    bool expandName(std::string_view name, std::vector<EmailAddress>& out) const;

    // What is refused changes nothing. An update may change the name, which the groups then follow; without an item of
    // the old name it adds.
    Status addEntry(const AddressBookEntry& entry) { return updateEntry({}, entry); }
    Status updateEntry(std::string_view oldName, const AddressBookEntry& entry);
    Status addGroup(const AddressBookGroup& group) { return updateGroup({}, group); }
    Status updateGroup(std::string_view oldName, const AddressBookGroup& group);
    // All contacts, or all groups, as a page made them; the capacity counts for those that it added. One that is
    // refused is left out, and what had its name stays.
    void replaceEntries(std::vector<AddressBookEntry> entries);
    void replaceGroups(std::vector<AddressBookGroup> groups);
    bool deleteEntry(std::string_view name);  // from the groups too; false when there is none
    bool deleteGroup(std::string_view name) { return groups_.remove(name); }
    void clear();
    void mergeFrom(const AddressBook& other);  // all that it takes; the rest is left out
    Status validate() const;

    // The open file's rows become contacts; with `overwrite` they replace those of the same name that were there.
    struct CsvImport {
        unsigned imported = 0, failed = 0;  // contacts that are there now, and rows that made none
        struct Refusal {
            std::uint32_t row;  // as a spreadsheet numbers it
            std::string name;
            Status why;
        };
        static constexpr std::size_t mostRefusals = 200;
        std::vector<Refusal> refusals{};  // of the first rows that made none
        std::vector<std::string> tellRefusals(const MessageStore& texts) const;
    };
    Result<CsvImport> importCsv(SettingsFileCSV& csv, const CsvColumnMap& map, bool overwrite);
    [[nodiscard]] bool exportCsv(std::string_view path) const;  // the contacts; leaves no partial file

    // The book's items stand in the file itself: a section "-" for each contact, then for each group.
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("", r);
    }

private:
    friend void readValue(const SettingsFileIni& file, std::string_view key, AddressBook& book);
    friend void putChange(const AddressBook& shown, const AddressBook& made, AddressBook& now);
    Status changeEntry(std::string_view oldName, const AddressBookEntry& entry, unsigned capacity);
    Status changeGroup(std::string_view oldName, const AddressBookGroup& group, unsigned capacity);
    bool canTakeName(std::string_view oldName, const std::string& newName) const;

    NotCompared<unsigned> capacity_;
    Entries entries_;
    Groups groups_;
};
// In the section `key`, or in the file itself when that is empty. Items that are refused are left out; the capacity
// does not count.
void readValue(const SettingsFileIni& file, std::string_view key, AddressBook& book);
void writeValue(SettingsFileIni& file, std::string_view key, const AddressBook& book, const WriteOptions& options);
// What somebody changed in a book that he was shown, contact by contact, into the book as it is by then. That it had
// room was asked when he changed it.
void putChange(const AddressBook& shown, const AddressBook& made, AddressBook& now);
inline bool changesList(const AddressBook& now, const AddressBook& made) { return !(now == made); }

// A book that the registry keeps for the groups of users that are granted it.
struct SharedAddressBook {
    std::string name;
    AddressBook book{AddressBook::noLimit};

    bool operator==(const SharedAddressBook&) const = default;
    void setName(std::string_view text) { name = truncateString(text, 100); }
    Status validate() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("name", r.name);
        field("book", r.book);
    }
};

// The column layouts of well-known mail programs, and "Other".
constexpr unsigned getCsvLayoutCount() { return 10; }
std::string_view getCsvLayoutName(unsigned layout);  // empty beyond them
void buildAddressBookCsvLayout(unsigned layout, CsvColumnMap& map);
// Call it with the layout's own map. Columns that the open file lacks are looked for under other titles, and emptied
// when there is none; false when the map had to change, so that somebody looks at it.
bool matchAddressBookCsvHeader(unsigned layout, CsvColumnMap& map, const SettingsFileCSV& csv);

}  // namespace ovx
