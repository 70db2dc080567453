#pragma once
#include <string_view>

#include "address/address_rules.h"
#include "core/result.h"
#include "core/text/sorted_by_name.h"
namespace ovx {

// Records that each belong to one domain: sorted by it, one for each, letter case aside. `taken` is the refusal of a
// second one. Only a file may have some that are not valid: whoever owns the list checks them.
template <class Entry, MessageId taken>
class DomainEntries {
public:
    Status add(const Entry& entry) { return update({}, entry); }
    // The old domain tells which record it was; a new one renames it.
    Status update(std::string_view oldDomain, const Entry& entry) {
        if (const Status valid = entry.validate(); !valid) return valid;
        if ((oldDomain.empty() || !equalsNoCase(oldDomain, entry.domain)) && has(entry.domain)) return taken;
        if (!oldDomain.empty()) remove(oldDomain);
        items_.put(entry);
        return {};
    }
    void remove(std::string_view domain) { items_.remove(domain); }
    void clear() { items_.clear(); }
    // As a file has it, whatever its other values.
    void putStored(Entry entry) {
        if (isValidMailDomain(entry.domain)) items_.put(std::move(entry));
    }
    template <class Change>
    void changeEach(Change&& change) {  // never the domain
        items_.changeEach(change);
    }

    const Entry* find(std::string_view domain) const { return items_.find(domain); }  // null when there is none
    bool has(std::string_view domain) const { return items_.contains(domain); }
    std::size_t size() const { return items_.size(); }
    bool empty() const { return items_.empty(); }
    const Entry& operator[](std::size_t index) const { return items_[index]; }
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }
    bool operator==(const DomainEntries&) const = default;

private:
    SortedByName<Entry, &Entry::domain> items_;
};

template <class Entry, MessageId taken>
std::vector<Entry> itemsOf(const DomainEntries<Entry, taken>& list) {
    return {list.begin(), list.end()};
}
template <class Entry, MessageId taken>
void setItems(DomainEntries<Entry, taken>& list, const std::vector<Entry>& items) {
    list.clear();
    for (const Entry& item : items) (void)list.add(item);
}

// Of a domain that stands there twice the later record counts. What is not valid is dropped when it cannot be off.
template <class Entry, MessageId taken>
void readValue(const SettingsFileIni& file, std::string_view key, DomainEntries<Entry, taken>& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getSectionCount(); ++i) {
        Entry entry;
        readRecord(section->getSectionAt(i), entry);
        if constexpr (requires { entry.enabled; })
            list.putStored(std::move(entry));
        else
            (void)list.update(entry.domain, entry);
    }
}
template <class Entry, MessageId taken>
void writeValue(SettingsFileIni& file, std::string_view key, const DomainEntries<Entry, taken>& list,
                const WriteOptions& options) {
    if (SettingsFileIni* section = file.addSection(key))
        for (const Entry& entry : list) writeFields(*section->addSection("-"), entry, options);
}

}  // namespace ovx
