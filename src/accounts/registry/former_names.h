#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "accounts/name_changes.h"
#include "core/settings/settings_fields.h"
#include "platform/clock.h"
namespace ovx {

// Names that users, mailing lists and domains had within the last year. Mail that waited when they changed still bears
// them; new mail gets nobody by such a name.
class FormerNames {
public:
    void note(const NameChange& change);
    // Whom an address means that somebody wrote down at that time (UTC).
    std::string follow(std::string address, platform::FileTime writtenAt) const;
    platform::FileTime latestChange() const { return file_.entries.empty() ? 0 : file_.entries.back().time; }

    // In a file of its own, which misses nothing but convenience: whoever cannot read it goes by today's names.
    void load(const std::string& folder);
    platform::Done save(const std::string& folder) const;

private:
    struct Entry {
        std::int64_t time = 0;
        bool isDomain = false;
        std::string oldName, newName;  // of an account the whole addresses
        bool operator==(const Entry&) const = default;

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("time", r.time);
            field("isdomain", r.isDomain);
            field("oldname", r.oldName);
            field("newname", r.newName);
        }
    };
    struct File {
        std::vector<Entry> entries;
        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("names", r.entries);
        }
    };
    File file_;  // the oldest first
};

}  // namespace ovx
