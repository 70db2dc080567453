#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "store/mail_state.h"
namespace ovx {

// Messages of one folder in the order of their numbers, each number once. It holds about 50 bytes for each. Copies
// share their parts, which never change: a snapshot of any size costs next to nothing, and so does a change of one
// message while others hold snapshots.
class MailList {
public:
    struct Totals {
        std::size_t unseen = 0, recent = 0, deleted = 0;
        std::uint64_t size = 0, deletedSize = 0;
        void add(const MailNumbers& mail);
        void add(const Totals& other);
    };

    std::size_t size() const { return parts_.empty() ? 0 : parts_.back().first + parts_.back().part->mails.size(); }
    bool empty() const { return parts_.empty(); }
    // Another list has the same messages, which then cost no memory here. Only a hint where threads are at work.
    bool isShared() const { return !empty() && parts_.front().part.use_count() > 1; }
    MailState operator[](std::size_t index) const;
    std::uint32_t uidAt(std::size_t index) const { return numbersAt(index).uid; }
    std::size_t lowerBound(std::uint32_t uid) const;  // the index of the first message with this number or a higher one
    std::optional<std::size_t> indexOf(std::uint32_t uid) const;
    std::optional<MailState> find(std::uint32_t uid) const;
    std::optional<std::size_t> firstUnseen() const;
    Totals totals() const;

    template <class Visit>
    void each(Visit&& visit) const {
        MailState mail;
        mail.folder = folder_;
        for (const Place& place : parts_)
            for (const MailNumbers& numbers : place.part->mails) {
                place.part->fill(mail, numbers);
                visit(std::as_const(mail));
            }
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
        std::vector<MailNumbers> mails;
        std::vector<std::pair<std::uint32_t, std::shared_ptr<const std::string>>> oddNames;  // by the messages' numbers
        Totals totals;

        void fill(MailState& mail, const MailNumbers& numbers) const {
            static_cast<MailNumbers&>(mail) = numbers;
            if (mail.oddName || !oddNames.empty()) mail.oddName = findOddName(numbers.uid);
        }
        std::shared_ptr<const std::string> findOddName(std::uint32_t uid) const;
    };
    struct Place {
        std::size_t first;  // the index of the part's first message
        std::shared_ptr<const Part> part;
    };
    const Place& placeOf(std::size_t index) const;
    const MailNumbers& numbersAt(std::size_t index) const;
    std::size_t partOf(std::uint32_t uid) const;  // where this number is or would be
    static void cut(std::vector<MailState> mails, std::vector<Place>& out);
    void renumber();
    std::vector<Place> parts_;
    std::shared_ptr<const std::string> folder_;
};

template <class Visit>
void MailList::compare(const MailList& later, Visit&& visit) const {
    struct Cursor {
        const std::vector<Place>& parts;
        MailState mail;  // the one that was filled last
        std::size_t part = 0, index = 0;
        const MailNumbers* get() const { return part < parts.size() ? &parts[part].part->mails[index] : nullptr; }
        const MailState* fill() {
            parts[part].part->fill(mail, *get());
            return &mail;
        }
        void next() {
            if (++index == parts[part].part->mails.size()) skipPart();
        }
        void skipPart() {
            ++part;
            index = 0;
        }
    };
    Cursor a{parts_, {}}, b{later.parts_, {}};
    a.mail.folder = folder_;
    b.mail.folder = later.folder_;
    while (a.get() || b.get()) {
        const MailNumbers *before = a.get(), *after = b.get();
        if (before && after && a.index == 0 && b.index == 0 && parts_[a.part].part == later.parts_[b.part].part) {
            a.skipPart();
            b.skipPart();
            continue;
        }
        if (before && after && before->uid != after->uid) (before->uid < after->uid ? after : before) = nullptr;
        if (!before || !after || !(*before == *after)) visit(before ? a.fill() : nullptr, after ? b.fill() : nullptr);
        if (before) a.next();
        if (after) b.next();
    }
}

}  // namespace ovx
