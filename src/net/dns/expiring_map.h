#pragma once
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
    void store(const Key& key, Value value, std::chrono::milliseconds life, std::size_t bytes) {
        Entry& entry = entries_[key];
        bytes_ += bytes - entry.bytes;
        entry = {std::move(value), platform::steadyNow() + life, bytes};
    }
    void dropExpired() {
        std::erase_if(entries_, [this, now = platform::steadyNow()](const auto& e) {
            if (e.second.expiry <= now) bytes_ -= e.second.bytes;
            return e.second.expiry <= now;
        });
    }
    void clear() { *this = {}; }
    std::size_t size() const { return entries_.size(); }
    std::size_t bytes() const { return bytes_; }  // as they were told

private:
    struct Entry {
        Value value;
        std::chrono::milliseconds expiry{};
        std::size_t bytes = 0;
    };
    std::unordered_map<Key, Entry, Hash, Equal> entries_;
    std::size_t bytes_ = 0;
};

}  // namespace ovx
