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

    // Many at once cost about as much as one. A message replaces the one with its number.
    void put(MailState mail);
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

}  // namespace ovx
