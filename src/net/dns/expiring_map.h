#pragma once
#include <algorithm>
#include <chrono>
#include <functional>
#include <unordered_map>
#include <utility>

#include "platform/clock.h"
namespace ovx {

// What was looked up, each for its own time. Its owner guards it.
template <class Key, class Value, class Hash, class Equal = std::equal_to<Key>>
class ExpiringMap {
public:
    const Value* find(const Key& key) const {
        const auto found = entries_.find(key);
        return found != entries_.end() && platform::steadyNow() < found->second.expiry ? &found->second.value : nullptr;
    }
    // Behind its life comes a reserve, in which only `holdOn` finds it.
    void store(const Key& key, Value value, std::chrono::milliseconds life, std::size_t bytes,
               std::chrono::milliseconds reserve = {}) {
        Entry& entry = entries_[key];
        bytes_ += bytes - entry.bytes;
        const std::chrono::milliseconds expiry = platform::steadyNow() + life;
        entry = {std::move(value), expiry, expiry + reserve, bytes};
    }
    // For whoever could not look it up anew: it lives on for that time, but not past its reserve.
    const Value* holdOn(const Key& key, std::chrono::milliseconds life) {
        const auto found = entries_.find(key);
        const std::chrono::milliseconds now = platform::steadyNow();
        if (found == entries_.end() || found->second.end <= now) return nullptr;
        found->second.expiry = std::min(now + life, found->second.end);
        return &found->second.value;
    }
    void dropExpired(bool keepsReserves = true) {
        std::erase_if(entries_, [=, this, now = platform::steadyNow()](const auto& e) {
            const bool isOver = (keepsReserves ? e.second.end : e.second.expiry) <= now;
            if (isOver) bytes_ -= e.second.bytes;
            return isOver;
        });
    }
    void clear() { *this = {}; }
    std::size_t size() const { return entries_.size(); }
    std::size_t bytes() const { return bytes_; }  // as they were told

private:
    struct Entry {
        Value value;
        std::chrono::milliseconds expiry{}, end{};
        std::size_t bytes = 0;
    };
    std::unordered_map<Key, Entry, Hash, Equal> entries_;
    std::size_t bytes_ = 0;
};

}  // namespace ovx
