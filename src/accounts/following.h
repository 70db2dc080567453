#pragma once
#include <concepts>
#include <string>
#include <vector>

#include "accounts/references.h"
namespace ovx {

// How a record follows those whom it names; accounts/references.h says which fields do. The same questions serve who
// renames, moves or deletes somebody, and who wants to know whether a name is still in use.

namespace naming {
// The name that a value, or an item of its list, holds.
template <class Value>
const std::string& nameIn(const Value& value) {
    if constexpr (requires { value.getAddress(); })
        return value.getAddress();
    else if constexpr (requires { value.domain; })
        return value.domain;
    else
        return value;
}
template <class Value>
void setName(Value& value, const std::string& name) {
    if constexpr (requires { value.setAddress(name); })
        value.setAddress(name);
    else if constexpr (requires { value.domain = name; })
        value.domain = name;
    else
        value = name;
}

template <class Value, class Matches>
bool holds(const Value& value, Matches&& matches) {
    if constexpr (requires { itemsOf(value); }) {
        const auto& items = itemsOf(value);
        return std::ranges::any_of(items, [&](const auto& item) { return matches(nameIn(item)); });
    } else {
        return matches(nameIn(value));
    }
}

// `next` is as `NameChanges::follow`. Answers whether no name is left.
template <class Value, class Next>
bool replace(Names what, Value& value, bool keepsWhoIsGone, Next&& next) {
    if constexpr (requires { itemsOf(value); }) {
        auto items = itemsOf(value);
        std::erase_if(items, [&](auto& item) {
            const auto name = next(nameIn(item));
            if (name && !name->empty()) setName(item, *name);
            return name && name->empty() && !keepsWhoIsGone;
        });
        setItems(value, std::move(items));
        return itemsOf(value).empty();
    } else {
        const auto name = next(nameIn(value));
        if (name->empty() && keepsWhoIsGone) return false;
        setName(value, name->empty() && what == Names::group ? std::string(defaultGroupName) : *name);
        return name->empty();
    }
}

template <class Record>
std::string domainOf(const Record& record) {
    if constexpr (std::same_as<Record, Domain>)
        return record.name;
    else
        return {};
}

// Whether a row of the record names one of them, and `matches(name's new form, what happens when it is gone)`.
template <class Record, class Matches>
bool any(const Record& record, const NameChanges& changes, Matches&& matches) {
    bool found = false;
    const std::string domain = domainOf(record);
    eachReference(const_cast<Record&>(record), [&](Names what, const auto& value, const WhenGone& whenGone) {
        found = found || holds(value, [&](const std::string& name) {
                    const auto next = changes.follow(what, name, domain);
                    return next && matches(*next, whenGone);
                });
    });  // it only looks
    return found;
}
}  // namespace naming

template <class Record>
bool namesAny(const Record& record, const NameChanges& changes) {
    return naming::any(record, changes, [](auto&&...) { return true; });
}
// False when no record of this kind names any of them, whatever its fields say. (Not for records with lists of others.)
template <class Record>
bool canNameAny(const NameChanges& changes) {
    Record record;
    bool can = false;
    eachReference(record, [&](Names what, auto&&...) { can = can || changes.isAbout(what); });
    return can;
}
// Whether somebody goes who must not.
template <class Record>
bool needsAny(const Record& record, const NameChanges& changes) {
    return naming::any(record, changes, [](const std::string& next, const WhenGone& whenGone) {
        return next.empty() && whenGone.what == WhenGone::refuses;
    });
}
// Puts the new names into the record. False when there is nothing to change.
template <class Record>
bool followNames(Record& record, const NameChanges& changes) {
    if (!namesAny(record, changes)) return false;
    const Record before = record;
    const std::string domain = naming::domainOf(record);
    eachReference(record, [&](Names what, auto& value, const WhenGone& whenGone) {
        const auto next = [&](const std::string& name) { return changes.follow(what, name, domain); };
        if (!naming::holds(value, [&](const std::string& name) { return next(name).has_value(); })) return;
        const bool isEmpty = naming::replace(what, value, whenGone.what != WhenGone::goes, next);
        if (isEmpty && whenGone.option) *whenGone.option = false;
    });
    return !(record == before);
}

}  // namespace ovx
