#pragma once
#include <concepts>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/settings/settings_fields.h"
#include "core/text/sorted_by_name.h"
#include "core/text/strings.h"

// Several people and every hand in a file change the same records. What an editor saves is therefore a difference: what
// he was shown, and what he made of it. It is put into the record as that is by then, field by field along `eachField`,
// and in lists item by item. Where two changed the same, the last save wins.
namespace ovx {

// --- Lists ---
//
// A type that holds a list of items has a pair of functions beside it: `itemsOf` answers them as a vector, `setItems`
// puts such a vector in their place.

template <class Item>
const std::vector<Item>& itemsOf(const std::vector<Item>& list) {
    return list;
}
template <class Item>
void setItems(std::vector<Item>& list, std::vector<Item> items) {
    list = std::move(items);
}
inline const std::vector<std::string>& itemsOf(const ExtensionList& list) { return list.items(); }
inline void setItems(ExtensionList& list, const std::vector<std::string>& items) {
    list.clear();
    for (const std::string& item : items) list.add(item);
}
template <class Item, auto nameOf>
std::vector<Item> itemsOf(const SortedByName<Item, nameOf>& list) {
    return {list.begin(), list.end()};
}
template <class Item, auto nameOf>
void setItems(SortedByName<Item, nameOf>& list, const std::vector<Item>& items) {
    list.clear();
    for (const Item& item : items) list.put(item);
}

// What makes an item the same one after a change: its name, or else all that it says, so that a changed one is a new
// one.
template <class Item>
std::string nameOfItem(const Item& item) {
    if constexpr (std::convertible_to<const Item&, std::string_view>) {
        return toLowerCase(std::string_view(item));
    } else if constexpr (requires { item.nameInList(); }) {
        return toLowerCase(item.nameInList());
    } else if constexpr (requires { toLowerCase(item.getAddress()); }) {
        return toLowerCase(item.getAddress());
    } else if constexpr (requires { toLowerCase(item.name); }) {
        return toLowerCase(item.name);
    } else if constexpr (requires { toLowerCase(item.domain); }) {
        return toLowerCase(item.domain);
    } else {
        SettingsFileIni all;
        writeFields(all, item, {.encryptPasswords = false});
        return all.text();
    }
}

template <class Value>
void putChange(const Value& shown, const Value& made, Value& now);

// The items of one list by their names.
template <class Item>
class NamedItems {
public:
    explicit NamedItems(const std::vector<Item>& items) : items_(items) {
        for (std::size_t i = 0; i < items.size(); ++i)
            areUnique_ = places_.emplace(nameOfItem(items[i]), i).second && areUnique_;
    }
    bool areUnique() const { return areUnique_; }
    const Item* find(const Item& other) const {
        const auto found = places_.find(nameOfItem(other));
        return found == places_.end() ? nullptr : &items_[found->second];
    }

private:
    const std::vector<Item>& items_;
    std::unordered_map<std::string, std::size_t> places_;
    bool areUnique_ = true;
};

// In the order that the editor left, with what others added behind the item that it followed.
template <class Item>
std::vector<Item> mergeItems(const std::vector<Item>& shown, const std::vector<Item>& made,
                             const std::vector<Item>& now) {
    const NamedItems<Item> byShown(shown), byMade(made), byNow(now);
    if (!byShown.areUnique() || !byMade.areUnique() || !byNow.areUnique()) return made;

    std::unordered_map<const Item*, std::vector<const Item*>> addedBehind;  // null: at the beginning
    const Item* before = nullptr;
    for (const Item& item : now) {
        if (const Item* kept = byMade.find(item))
            before = kept;
        else if (!byShown.find(item))
            addedBehind[before].push_back(&item);
    }
    std::vector<Item> merged;
    const auto addOthers = [&](const Item* behind) {
        if (const auto others = addedBehind.find(behind); others != addedBehind.end())
            for (const Item* other : others->second) merged.push_back(*other);
    };
    addOthers(nullptr);
    for (const Item& item : made) {
        const Item *former = byShown.find(item), *current = byNow.find(item);
        if (former && current) {
            merged.push_back(*current);
            putChange(*former, item, merged.back());
        } else if (!former || !(item == *former)) {
            merged.push_back(item);  // new, or changed although somebody has deleted it
        }
        addOthers(&item);
    }
    return merged;
}

// --- Values ---

template <class Value>
void putChange(const Value& shown, const Value& made, Value& now) {
    if (shown == made) return;
    if (now == shown) {
        now = made;
    } else if constexpr (requires { setItems(now, itemsOf(now)); }) {
        setItems(now, mergeItems(itemsOf(shown), itemsOf(made), itemsOf(now)));
    } else if constexpr (SettingsRecord<Value>) {
        std::vector<const void*> before, after;  // the fields, in their order
        Value::eachField(shown, [&](std::string_view, const auto& field, auto&&...) { before.push_back(&field); });
        Value::eachField(made, [&](std::string_view, const auto& field, auto&&...) { after.push_back(&field); });
        std::size_t next = 0;
        Value::eachField(now, [&](std::string_view, auto& field, auto&&...) {
            using Field = std::remove_reference_t<decltype(field)>;
            putChange(*static_cast<const Field*>(before[next]), *static_cast<const Field*>(after[next]), field);
            ++next;
        });
    } else {
        now = made;
    }
}

// A record that somebody is editing.
template <class Record>
class EditedRecord {
public:
    EditedRecord() = default;
    explicit EditedRecord(Record shown) : made(shown), shown_(std::move(shown)) {}
    void restart(const Record& shown) { made = shown_ = shown; }  // the copy stays where it is: pages point into it

    Record made;  // what he has made of it until now
    const Record& shown() const { return shown_; }
    void putInto(Record& now) const { putChange(shown_, made, now); }

private:
    Record shown_;
};

}  // namespace ovx
