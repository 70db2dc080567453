#pragma once
#include <cstdint>
#include <vector>

#include "core/settings/settings_fields.h"
namespace ovx {

// Since when an account has given which message numbers, and so how long a message has been in its folder: its file
// only tells when it first arrived, which is long ago for mail that somebody brought along.
class Arrivals {
public:
    // Whoever looks for messages older than `days` notes the next number, several times a day, before it is given.
    void note(DateTime now, std::uint32_t nextUid, unsigned days);
    // A message from before the first note counts as having come then.
    bool isOlder(std::uint32_t uid, DateTime now, unsigned days) const;

    bool operator==(const Arrivals&) const = default;
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("marks", r.marks_);
    }

private:
    struct Mark {
        DateTime time;
        unsigned firstUid = 0;  // that was given after it
        bool operator==(const Mark&) const = default;

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("time", r.time);
            field("firstuid", r.firstUid);
        }
    };
    std::vector<Mark> marks_;  // in the order of the numbers
};

}  // namespace ovx
