#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "core/files/timed_notes.h"
#include "core/jobs/named_turns.h"
#include "core/text/json.h"
namespace ovx {

// What has become of the mails that people wrote. Each has a number from its beginning, under which it is sent once. A
// browser whose connection breaks before the answer posts the form again by itself, and so may its owner, even after
// another login or a restart: he gets the first one's answer. Any thread may call.
class FinishedMails {
public:
    FinishedMails();
    void keepIn(std::string path) { finished_.keepIn(std::move(path)); }
    std::uint64_t newNumber() { return ++last_; }

    // A stored draft may be open in several windows, and for several people who share a mailbox: all of them write the
    // same mail, and this is its number. After it was sent, whoever opens what is left of it writes another one.
    std::string numberOfDraft(std::string_view user, std::uint32_t uid);
    void noteDraft(std::string_view user, std::uint32_t uid, std::string_view number);  // which was stored as that

    // The names under which it is noted what has become of a mail. It is sent once, under its first number; whenever
    // its draft is saved it gets another one, and can be saved again.
    static std::string sendingOf(std::string_view user, std::string_view first);
    static std::string savingOf(std::string_view user, std::string_view number);

    // What was posted last under such a name.
    struct Finished {
        std::uint32_t form = 0;  // tells it from another
        JsonValue answer = {};
    };
    // Whoever finishes a mail holds its turn while he looks, sends and notes it: others who have it open wait, and then
    // find what has become of it. Without a number it is the turn of all that the user sends.
    NamedTurns::Hold turnAt(std::string_view user, std::string_view number);
    std::optional<Finished> find(std::string_view name);
    void keep(std::string_view name, const Finished& finished);

private:
    NamedTurns turns_;
    std::atomic<std::uint64_t> last_;  // never again after a restart either: it begins with the time
    // A computer that was put to sleep with the form open wakes after a holiday.
    TimedNotes finished_{std::chrono::days(21)};
};

}  // namespace ovx
