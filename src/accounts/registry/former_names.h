#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/name_changes.h"
#include "core/settings/settings_fields.h"
#include "platform/clock.h"
namespace ovx {

// Names that users, mailing lists and domains had within the last year, also of such as were deleted. Mail that waited
// when they changed still bears them: it follows whom it is for, and nobody else gets it who has the name by now.
class FormerNames {
public:
    void note(const std::vector<NameChange>& changes);
    // Whom an address means that somebody wrote down at that time (UTC). Empty when he was deleted since.
    std::string follow(std::string address, platform::FileTime writtenAt) const;
    // Somebody new has the address. Whoever had it last has another by now, or none when he was deleted.
    void noteNew(const std::string& address);
    std::string addressNowOf(const std::string& address) const;
    // Whoever was deleted between these two states is there again.
    void takeBackDeletions(const FormerNames& before, const FormerNames& after);
    bool operator==(const FormerNames&) const = default;  // one is a copy of the other

    bool empty() const { return entries_->empty(); }
    // In a file of its own, which misses nothing but convenience: whoever cannot read it goes by today's names.
    void load(const std::string& folder);
    platform::Done save(const std::string& folder) const;

private:
    struct Entry {
        std::int64_t time = 0;
        bool isDomain = false;
        std::string oldName, newName;  // of an account the whole addresses; no new one when it was deleted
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
        std::vector<Entry> entries;  // the oldest first
        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("names", r.entries);
        }
    };
    using Entries = std::vector<std::shared_ptr<const Entry>>;  // so that a change copies no names
    std::shared_ptr<const Entries> entries_ = std::make_shared<const Entries>();
};

}  // namespace ovx
