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
    void store(const Key& key, Value value, std::chrono::milliseconds life) {
        entries_.insert_or_assign(key, Entry{std::move(value), platform::steadyNow() + life});
    }
    void dropExpired() {
        std::erase_if(entries_, [now = platform::steadyNow()](const auto& e) { return e.second.expiry <= now; });
    }
    void clear() { entries_.clear(); }
    std::size_t size() const { return entries_.size(); }

private:
    struct Entry {
        Value value;
        std::chrono::milliseconds expiry;
    };
    std::unordered_map<Key, Entry, Hash, Equal> entries_;
};

}  // namespace ovx
