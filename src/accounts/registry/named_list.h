#pragma once
#include <algorithm>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/text/strings.h"
#include "platform/ascii.h"
namespace ovx {

// What a record is known by, letter case aside: its name, and for some the domain that the name belongs to.
struct RecordKey {
    std::string_view domain, name;
    RecordKey(std::string_view recordName) : name(recordName) {}
    RecordKey(const std::string& recordName) : name(recordName) {}
    RecordKey(const char* recordName) : name(recordName) {}
    RecordKey(std::string_view ofDomain, std::string_view recordName) : domain(ofDomain), name(recordName) {}

    bool operator==(const RecordKey& other) const {
        return equalsNoCase(name, other.name) && equalsNoCase(domain, other.domain);
    }
    bool operator<(const RecordKey& other) const {
        return equalsNoCase(domain, other.domain) ? lessNoCase(name, other.name) : lessNoCase(domain, other.domain);
    }
};
template <class Record>
RecordKey keyOf(const Record& record) {
    if constexpr (requires { record.key(); })
        return record.key();
    else
        return RecordKey(static_cast<const std::string&>(record.name));
}

// Records in the order of their keys, each key once. Records never change: a change puts another in their place. A copy
// shares all records and costs next to nothing, so one thread changes its copy while others read theirs.
template <class Record>
class NamedList {
    using Shared = std::shared_ptr<const Record>;
    using Part = std::vector<Shared>;  // never empty; sorted, as the parts are among each other
    static constexpr std::size_t most = 128;

public:
    std::size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }

    const Record* find(const RecordKey& key) const { return get(key).get(); }
    bool contains(const RecordKey& key) const { return find(key) != nullptr; }
    const Shared& get(const RecordKey& key) const {  // null when there is none
        static const Shared none;
        const auto part = findPart(key);
        if (part == parts_.end()) return none;
        const auto record = findIn(**part, key);
        return keyOf(**record) == key ? *record : none;
    }
    const Record& operator[](std::size_t index) const {
        auto part = parts_.begin();
        while (index >= (*part)->size()) index -= (*part++)->size();
        return *(**part)[index];
    }

    // Replaces the one of the same key.
    void put(Shared record) {
        const RecordKey key = keyOf(*record);
        auto part = findPart(key);
        if (part == parts_.end()) {
            if (parts_.empty() || parts_.back()->size() >= most) {
                parts_.push_back(std::make_shared<const Part>(Part{std::move(record)}));
                ++size_;
                return;
            }
            part = std::prev(parts_.end());
        }
        Part changed;
        changed.reserve((*part)->size() + 1);
        changed = **part;
        const auto place = findIn(changed, key);
        if (place != changed.end() && keyOf(**place) == key) {
            *place = std::move(record);
        } else {
            changed.insert(place, std::move(record));
            ++size_;
        }
        if (changed.size() > most) {
            const auto middle = changed.begin() + most / 2;
            part = parts_.insert(part, std::make_shared<const Part>(changed.begin(), middle)) + 1;
            changed.erase(changed.begin(), middle);
        }
        *part = std::make_shared<const Part>(std::move(changed));
    }
    void put(Record record) { put(std::make_shared<const Record>(std::move(record))); }
    // Answers what was removed; null when there was none.
    Shared remove(const RecordKey& key) {
        const auto part = findPart(key);
        if (part == parts_.end()) return {};
        const auto place = findIn(**part, key);
        if (!(keyOf(**place) == key)) return {};
        const Shared removed = *place;
        --size_;
        if ((*part)->size() == 1) {
            parts_.erase(part);
            return removed;
        }
        Part changed = **part;
        changed.erase(changed.begin() + (place - (*part)->begin()));
        *part = std::make_shared<const Part>(std::move(changed));
        return removed;
    }
    void clear() { *this = {}; }

    class Iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = Record;
        using difference_type = std::ptrdiff_t;
        using pointer = const Record*;
        using reference = const Record&;
        Iterator() = default;
        reference operator*() const { return *(**part_)[index_]; }
        pointer operator->() const { return &**this; }
        const Shared& shared() const { return (**part_)[index_]; }
        Iterator& operator++() {
            if (++index_ == (*part_)->size()) ++part_, index_ = 0;
            return *this;
        }
        Iterator operator++(int) {
            Iterator before = *this;
            ++*this;
            return before;
        }
        bool operator==(const Iterator&) const = default;

    private:
        friend class NamedList;
        using PartPlace = typename std::vector<std::shared_ptr<const Part>>::const_iterator;
        Iterator(PartPlace part, std::size_t index) : part_(part), index_(index) {}
        PartPlace part_{};
        std::size_t index_ = 0;
    };
    Iterator begin() const { return {parts_.begin(), 0}; }
    Iterator end() const { return {parts_.end(), 0}; }

    // Calls `take(before, after)` for each key whose record is another one; one of the two may be null. What the lists
    // share costs no look at it.
    template <class Take>
    static void eachDifference(const NamedList& before, const NamedList& after, Take&& take) {
        Iterator b = before.begin(), a = after.begin();
        const Iterator bEnd = before.end(), aEnd = after.end();
        while (b != bEnd || a != aEnd) {
            if (b == bEnd) {
                take(nullptr, (a++).operator->());
            } else if (a == aEnd) {
                take((b++).operator->(), nullptr);
            } else if (b.index_ == 0 && a.index_ == 0 && *b.part_ == *a.part_) {
                ++b.part_;
                ++a.part_;
            } else if (keyOf(*b) < keyOf(*a)) {
                take((b++).operator->(), nullptr);
            } else if (keyOf(*a) < keyOf(*b)) {
                take(nullptr, (a++).operator->());
            } else {
                if (b.shared() != a.shared()) take(b.operator->(), a.operator->());
                ++b;
                ++a;
            }
        }
    }

private:
    // The first part whose last record is not less than the key.
    static auto findPartOf(auto& parts, const RecordKey& key) {
        return std::partition_point(parts.begin(), parts.end(),
                                    [&](const auto& part) { return keyOf(*part->back()) < key; });
    }
    auto findPart(const RecordKey& key) { return findPartOf(parts_, key); }
    auto findPart(const RecordKey& key) const { return findPartOf(parts_, key); }
    static auto findIn(auto& part, const RecordKey& key) {
        return std::partition_point(part.begin(), part.end(),
                                    [&](const Shared& record) { return keyOf(*record) < key; });
    }

    std::vector<std::shared_ptr<const Part>> parts_;
    std::size_t size_ = 0;
};

}  // namespace ovx
