#pragma once
#include <algorithm>
#include <string_view>
#include <vector>

#include "core/settings/checks.h"
#include "core/text/strings.h"
namespace ovx {

// Rules or scanners in the order in which they run, each with a name of its own, letter case aside. `taken` is the
// refusal of a name that another one has. Their order is changed with core/text/list_moves.h.
template <class Entry, MessageId taken>
struct FilterList {
    std::vector<Entry> items;

    bool operator==(const FilterList&) const = default;

    Status add(const Entry& entry) { return update({}, entry); }
    // Puts it in the place of the one with the old name; when there is none, nothing changes.
    Status update(std::string_view oldName, const Entry& entry) {
        if (const Status valid = entry.validate(); !valid) return valid;
        const bool keepsName = !oldName.empty() && equalsNoCase(oldName, entry.name);
        if (!keepsName && has(entry.name)) return taken;
        if (oldName.empty())
            items.push_back(entry);
        else if (const auto old = placeOf(oldName); old != items.end())
            *old = entry;
        return {};
    }
    bool remove(std::string_view name) {  // false when there is none
        const auto place = placeOf(name);
        if (place == items.end()) return false;
        items.erase(place);
        return true;
    }

    bool has(std::string_view name) const {
        return std::ranges::any_of(items, [&](const Entry& entry) { return equalsNoCase(entry.name, name); });
    }
    // By its exact name; null when there is none.
    const Entry* find(std::string_view name) const {
        const auto place = std::ranges::find(items, name, &Entry::name);
        return place == items.end() ? nullptr : &*place;
    }
    auto begin() const { return items.begin(); }
    auto end() const { return items.end(); }
    std::size_t countEnabled() const { return std::size_t(std::ranges::count(items, true, &Entry::enabled)); }

    // The files that entries need were there when they came in: one that has vanished since does not stand in the way
    // of other changes.
    void check(Checks& checks) {
        for (Entry& entry : items)
            checks.orEntryOff(*this, entry.name, entry.enabled, entry.validate(MissingFiles::accepted));
    }

private:
    auto placeOf(std::string_view name) {
        return std::ranges::find_if(items, [&](const Entry& entry) { return equalsNoCase(entry.name, name); });
    }
};

template <class Entry, MessageId taken>
const std::vector<Entry>& itemsOf(const FilterList<Entry, taken>& list) {
    return list.items;
}
template <class Entry, MessageId taken>
void setItems(FilterList<Entry, taken>& list, std::vector<Entry> items) {
    list.items = std::move(items);
}

template <class Entry, MessageId taken>
void readValue(const SettingsFileIni& file, std::string_view key, FilterList<Entry, taken>& list) {
    readValue(file, key, list.items);
}
template <class Entry, MessageId taken>
void writeValue(SettingsFileIni& file, std::string_view key, const FilterList<Entry, taken>& list,
                const WriteOptions& options) {
    writeValue(file, key, list.items, options);
}

}  // namespace ovx
