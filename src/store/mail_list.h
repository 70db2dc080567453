#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "store/mail_state.h"
namespace ovx {

// Messages in the order of their numbers, each number once. Copies share their parts, which never change: a snapshot of
// any size costs next to nothing, and so does a change of one message while others hold snapshots.
class MailList {
public:
    struct Totals {
        std::size_t unseen = 0, recent = 0, deleted = 0;
        std::uint64_t size = 0, deletedSize = 0;
        void add(const MailState& mail);
        void add(const Totals& other);
    };

    std::size_t size() const { return parts_.empty() ? 0 : parts_.back().first + parts_.back().part->mails.size(); }
    bool empty() const { return parts_.empty(); }
    // Another list has the same messages, which then cost no memory here. Only a hint where threads are at work.
    bool isShared() const { return !empty() && parts_.front().part.use_count() > 1; }
    const MailState& operator[](std::size_t index) const;
    std::size_t lowerBound(std::uint32_t uid) const;  // the index of the first message with this number or a higher one
    std::optional<std::size_t> indexOf(std::uint32_t uid) const;
    const MailState* find(std::uint32_t uid) const;  // valid until this list changes
    std::optional<std::size_t> firstUnseen() const;
    Totals totals() const;

    template <class Visit>
    void each(Visit&& visit) const {
        for (const auto& p : parts_)
            for (const MailState& mail : p.part->mails) visit(mail);
    }

    // What is different in a later list, in the order of the numbers: `visit` gets each message as it was and as it is
    // now, null where it is missing. Costs as much as changed, not as much as there is.
    template <class Visit>
    void compare(const MailList& later, Visit&& visit) const;

    // Many at once cost about as much as one. A message replaces the one with its number.
    void put(std::vector<MailState> mails);
    void remove(std::vector<std::uint32_t> uids);

private:
    struct Part {
        std::vector<MailState> mails;
        Totals totals;
    };
    struct Place {
        std::size_t first;  // the index of the part's first message
        std::shared_ptr<const Part> part;
    };
    std::size_t partOf(std::uint32_t uid) const;  // where this number is or would be
    static void cut(std::vector<MailState> mails, std::vector<Place>& out);
    void renumber();
    std::vector<Place> parts_;
};

template <class Visit>
void MailList::compare(const MailList& later, Visit&& visit) const {
    struct Cursor {
        const std::vector<Place>& parts;
        std::size_t part = 0, mail = 0;
        const MailState* get() const { return part < parts.size() ? &parts[part].part->mails[mail] : nullptr; }
        void next() {
            if (++mail == parts[part].part->mails.size()) skipPart();
        }
        void skipPart() {
            ++part;
            mail = 0;
        }
    };
    Cursor a{parts_}, b{later.parts_};
    while (a.get() || b.get()) {
        const MailState *before = a.get(), *after = b.get();
        if (before && after && a.mail == 0 && b.mail == 0 && parts_[a.part].part == later.parts_[b.part].part) {
            a.skipPart();
            b.skipPart();
            continue;
        }
        if (before && after && before->uid != after->uid) (before->uid < after->uid ? after : before) = nullptr;
        if (!before || !after || !(*before == *after)) visit(before, after);
        if (before) a.next();
        if (after) b.next();
    }
}

}  // namespace ovx
