#pragma once
#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/text/strings.h"
namespace ovx {

// The order of folders: without regard to letter case, each folder directly followed by its sub-folders. Names are the
// levels of the hierarchy joined by ".".
bool dirNameLess(std::string_view a, std::string_view b);
bool isBelowDir(std::string_view name, std::string_view parent);  // "Work.2024" is below "work"

// Folders in their order, no two names equal but for letter case.
template <class Entry>
class FolderList {
public:
    std::size_t getCount() const { return entries_.size(); }
    const Entry& getEntry(std::size_t index) const { return entries_[index]; }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

    bool contains(std::string_view name) const { return indexOf(name).has_value(); }
    std::optional<std::size_t> indexOf(std::string_view name) const {
        const auto at = place(name);
        if (at == entries_.end() || !equalsNoCase(at->name, name)) return {};
        return std::size_t(at - entries_.begin());
    }
    const Entry* find(std::string_view name) const {
        const auto i = indexOf(name);
        return i ? &entries_[*i] : nullptr;
    }
    Entry* find(std::string_view name) { return const_cast<Entry*>(std::as_const(*this).find(name)); }
    bool hasChildren(std::size_t index) const { return hasChildren(entries_[index].name); }
    bool hasChildren(std::string_view name) const {
        const auto at = place(std::string(name) + ".");
        return at != entries_.end() && isBelowDir(at->name, name);
    }

    void add(Entry entry) {  // a name that is there keeps its entry
        const auto at = place(entry.name);
        if (at == entries_.end() || !equalsNoCase(at->name, entry.name)) entries_.insert(at, std::move(entry));
    }
    void clear() { entries_.clear(); }
    // This list with every parent that has no entry of its own; such a one has the folder number 0.
    FolderList expandParents() const {
        FolderList all = *this;
        for (const Entry& e : entries_)
            for (auto dot = e.name.find('.'); dot != std::string::npos; dot = e.name.find('.', dot + 1))
                all.add(Entry{e.name.substr(0, dot)});
        return all;
    }
    bool operator==(const FolderList&) const = default;

private:
    auto place(std::string_view name) const {
        return std::lower_bound(entries_.begin(), entries_.end(), name,
                                [](const Entry& e, std::string_view n) { return dirNameLess(e.name, n); });
    }
    std::vector<Entry> entries_;
};

struct DirListEntry {
    std::string name;
    std::uint32_t uid = 0;
    bool operator==(const DirListEntry&) const = default;
};
using DirList = FolderList<DirListEntry>;

// With what is in each folder.
struct DirListExEntry {
    std::string name;
    std::uint32_t uid = 0;
    std::size_t messageCount = 0, unseenCount = 0;
    std::uint64_t sizeBytes = 0;
    std::uint64_t getSizeKb() const { return (sizeBytes + 512) / 1024; }
    bool operator==(const DirListExEntry&) const = default;
};
using DirListEx = FolderList<DirListExEntry>;

}  // namespace ovx
