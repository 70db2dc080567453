#pragma once
#include <functional>
#include <iterator>
#include <set>
#include <string>
#include <string_view>

#include "core/settings/settings_fields.h"
namespace ovx {

// Items in ascending order of their names, no name twice. Letter case does not count, but each item keeps its own.
// `name` is where an item has it; a plain text is its own name.
template <class Item, auto name = std::identity{}>
class SortedByName {
public:
    static std::string_view nameOf(const Item& item) {
        const std::string& text = std::invoke(name, item);
        return text;
    }

    const Item* find(std::string_view wanted) const {
        const auto place = placeOf(wanted);
        return isAt(place, wanted) ? &*place : nullptr;
    }
    bool contains(std::string_view wanted) const { return find(wanted) != nullptr; }
    bool add(Item item) {  // false when the name is taken
        const auto place = placeOf(nameOf(item));
        if (isAt(place, nameOf(item))) return false;
        items_.emplace_hint(place, std::move(item));
        return true;
    }
    void put(Item item) {  // replaces the one of the same name
        const auto place = placeOf(nameOf(item));
        if (isAt(place, nameOf(item)))
            changeable(place) = std::move(item);
        else
            items_.emplace_hint(place, std::move(item));
    }
    bool remove(std::string_view wanted) {
        const auto place = placeOf(wanted);
        if (!isAt(place, wanted)) return false;
        items_.erase(place);
        return true;
    }
    void clear() { items_.clear(); }

    std::size_t size() const { return items_.size(); }
    bool empty() const { return items_.empty(); }
    const Item& operator[](std::size_t i) const { return *std::next(begin(), std::ptrdiff_t(i)); }  // walks there
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }
    bool operator==(const SortedByName&) const = default;

    // For owners whose change of an item leaves its name alone.
    template <class Change>
    void changeEach(Change&& change) {
        for (auto place = items_.begin(); place != items_.end(); ++place) change(changeable(place));
    }

private:
    struct Order {
        using is_transparent = void;
        static std::string_view textOf(const Item& item) { return nameOf(item); }
        static std::string_view textOf(std::string_view text) { return text; }
        bool operator()(const auto& a, const auto& b) const { return lessNoCase(textOf(a), textOf(b)); }
    };
    using Items = std::set<Item, Order>;  // an import brings tens of thousands in any order
    using Place = typename Items::const_iterator;
    Place placeOf(std::string_view wanted) const { return items_.lower_bound(wanted); }
    bool isAt(Place place, std::string_view wanted) const {
        return place != items_.end() && equalsNoCase(nameOf(*place), wanted);
    }
    static Item& changeable(Place place) { return const_cast<Item&>(*place); }  // in all but its name

    Items items_;
};
using SortedNames = SortedByName<std::string>;
// A section of values "-"; of a name that stands there twice the first counts.
void readValue(const SettingsFileIni& file, std::string_view key, SortedNames& list);
void writeValue(SettingsFileIni& file, std::string_view key, const SortedNames& list, const WriteOptions&);

}  // namespace ovx
