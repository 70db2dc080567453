#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/mutex.h"
namespace ovx {

// What the server must not do twice, or too often: a short text under each key, which is forgotten some time after it
// was written. Letter case makes no other key. Any thread may call it.
class TimedNotes {
public:
    explicit TimedNotes(std::chrono::seconds life = std::chrono::days(1)) : life_(life.count()) {}

    // Also over a restart, in this file, which tells nothing of the keys. Before anybody asks.
    void keepIn(std::string path);

    using Text = std::optional<std::string>;  // of one line; nothing when there is none
    Text find(std::string_view key) {
        return change(key, [](const Text& now) { return now; });
    }
    // Writes what `next` makes of the text that stands there, if it makes another. Answers the one before.
    Text change(std::string_view key, const std::function<Text(const Text& now)>& next);

private:
    struct Note {
        std::string who;    // a digest of the key
        std::int64_t time;  // in seconds, UTC
        std::string text;
        std::string asLine() const;
    };
    bool isOver(const Note& note, std::int64_t now) const;
    void forgetOld(std::int64_t now) NEEDS_LOCK(lock_);
    void add(Note note) NEEDS_LOCK(lock_);
    void store(const Note& note) NEEDS_LOCK(lock_);
    void writeAll() NEEDS_LOCK(lock_);

    const std::int64_t life_;                    // in seconds
    platform::Mutex lock_;                       // held also while the file is read or written
    std::deque<Note> notes_ GUARDED_BY(lock_);   // the oldest first, also those that a later one has replaced
    std::uint64_t first_ GUARDED_BY(lock_) = 0;  // the number of the oldest
    std::unordered_map<std::string, std::uint64_t> latest_ GUARDED_BY(lock_);  // that of the one that counts
    std::string path_ GUARDED_BY(lock_);
    std::size_t linesInFile_ GUARDED_BY(lock_) = 0;
};

}  // namespace ovx
