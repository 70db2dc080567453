#pragma once
#include <algorithm>
#include <concepts>
#include <iterator>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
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

template <SettingsRecord Item>
std::string contentOfItem(const Item& item) {
    SettingsFileIni all;
    writeFields(all, item, {.encryptPasswords = false});
    return all.text();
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
        return contentOfItem(item);
    }
}

// A text or an address is nothing but its name: in other letters it is no changed item.
template <class Item>
bool isChangedItem(const Item& before, const Item& after) {
    if constexpr (std::convertible_to<const Item&, std::string_view> || requires { before.getAddress(); })
        return false;
    else
        return !(before == after);
}

template <class Value>
void putChange(const Value& shown, const Value& made, Value& now);

// Items by their names, in the order of their list. Those who share a name in any of the lists that are compared go by
// all that they say, and equal ones by their number.
template <class Item>
class NamedItems {
public:
    using SharedNames = std::unordered_set<std::string>;
    static void findSharedNames(const std::vector<Item>& items, SharedNames& shared) {
        SharedNames seen;
        for (const Item& item : items)
            if (const auto [name, isNew] = seen.insert(nameOfItem(item)); !isNew) shared.insert(*name);
    }

    NamedItems(const std::vector<Item>& items, const SharedNames& shared) {
        for (const Item& item : items) {
            std::string name = nameOfItem(item);
            if constexpr (SettingsRecord<Item>)
                if (shared.contains(name)) name.append("\n").append(contentOfItem(item));
            while (!items_.emplace(name, &item).second) name += "\n";
            names_.push_back(std::move(name));
        }
    }
    const std::vector<std::string>& names() const { return names_; }
    const Item* find(const std::string& name) const {
        const auto found = items_.find(name);
        return found == items_.end() ? nullptr : found->second;
    }
    std::vector<std::string> namesAlsoIn(const NamedItems& other) const {
        std::vector<std::string> names;
        std::ranges::copy_if(names_, std::back_inserter(names), [&](const auto& name) { return other.find(name); });
        return names;
    }

private:
    std::vector<std::string> names_;
    std::unordered_map<std::string, const Item*> items_;
};

// In the order that the editor gave the list, or else in that which it has by now. What the other list has besides
// comes behind the item that it followed there.
template <class Item>
std::vector<Item> mergeItems(const std::vector<Item>& shown, const std::vector<Item>& made,
                             const std::vector<Item>& now) {
    typename NamedItems<Item>::SharedNames shared;
    for (const auto* items : {&shown, &made, &now}) NamedItems<Item>::findSharedNames(*items, shared);
    const NamedItems<Item> byShown(shown, shared), byMade(made, shared), byNow(now, shared);

    std::vector<Item> merged;
    const auto put = [&](const std::string& name) {
        const Item *former = byShown.find(name), *mine = byMade.find(name), *current = byNow.find(name);
        if (mine && current) {
            merged.push_back(*current);
            putChange(former ? *former : *current, *mine, merged.back());
        } else if (mine && (!former || isChangedItem(*former, *mine))) {
            merged.push_back(*mine);  // new, or changed although somebody has deleted it
        } else if (current && !former) {
            merged.push_back(*current);
        }
    };
    const bool hasMoved = byMade.namesAlsoIn(byShown) != byShown.namesAlsoIn(byMade);
    const NamedItems<Item>&leading = hasMoved ? byMade : byNow, &other = hasMoved ? byNow : byMade;
    std::unordered_map<std::string, std::vector<std::string>> followers;
    std::vector<std::string> first;
    auto* behind = &first;
    for (const std::string& name : other.names())
        if (leading.find(name))
            behind = &followers[name];
        else
            behind->push_back(name);
    std::ranges::for_each(first, put);
    for (const std::string& name : leading.names()) {
        put(name);
        std::ranges::for_each(followers[name], put);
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

// Whether somebody has made another list of one that the record has. For an editor of whom nobody knows any more what
// he was shown: his list would undo all that others have done there since.
template <class Value>
bool changesList(const Value& now, const Value& made) {
    if (now == made) return false;
    if constexpr (requires { itemsOf(made); } || requires { std::tuple_size<Value>::value; }) {
        return true;
    } else if constexpr (SettingsRecord<Value>) {
        std::vector<const void*> before;  // the fields, in their order
        Value::eachField(now, [&](std::string_view, const auto& field, auto&&...) { before.push_back(&field); });
        std::size_t next = 0;
        bool changes = false;
        Value::eachField(made, [&](std::string_view, const auto& field, auto&&...) {
            using Field = std::remove_reference_t<decltype(field)>;
            changes = changesList(*static_cast<Field*>(before[next++]), field) || changes;
        });
        return changes;
    } else {
        return false;
    }
}

// A record that somebody is editing.
template <class Record>
class EditedRecord {
public:
    EditedRecord() = default;
    explicit EditedRecord(Record shown) : made(shown), shown_(std::move(shown)) {}
    bool operator==(const EditedRecord&) const = default;
    void restart(const Record& shown) { made = shown_ = shown; }  // the copy stays where it is: pages point into it

    Record made;  // what he has made of it until now
    const Record& shown() const { return shown_; }
    void putInto(Record& now) const { putChange(shown_, made, now); }

private:
    Record shown_;
};

}  // namespace ovx
