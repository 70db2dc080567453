#include "store/mail_list.h"

#include <algorithm>
#include <iterator>
namespace ovx {
namespace {
constexpr std::size_t usualPart = 256;  // messages; a part is cut when it has twice as many
constexpr auto byUid = [](const MailState& a, const MailState& b) { return a.uid < b.uid; };
constexpr auto isBefore = [](const MailNumbers& mail, std::uint32_t uid) { return mail.uid < uid; };
}  // namespace

void MailList::Totals::add(const MailNumbers& mail) {
    unseen += !mail.flags.has(MailFlags::seen);
    recent += mail.flags.has(MailFlags::recent);
    size += mail.size;
    if (!mail.flags.has(MailFlags::deleted)) return;
    ++deleted;
    deletedSize += mail.size;
}
void MailList::Totals::add(const Totals& other) {
    unseen += other.unseen;
    recent += other.recent;
    deleted += other.deleted;
    size += other.size;
    deletedSize += other.deletedSize;
}

std::shared_ptr<const std::string> MailList::Part::findOddName(std::uint32_t uid) const {
    const auto at = std::ranges::lower_bound(oddNames, uid, {}, [](const auto& one) { return one.first; });
    return at != oddNames.end() && at->first == uid ? at->second : nullptr;
}

const MailList::Place& MailList::placeOf(std::size_t index) const {
    const auto after = std::upper_bound(parts_.begin(), parts_.end(), index,
                                        [](std::size_t i, const Place& place) { return i < place.first; });
    return *std::prev(after);
}
const MailNumbers& MailList::numbersAt(std::size_t index) const {
    const Place& place = placeOf(index);
    return place.part->mails[index - place.first];
}
MailState MailList::operator[](std::size_t index) const {
    const Place& place = placeOf(index);
    MailState mail;
    mail.folder = folder_;
    place.part->fill(mail, place.part->mails[index - place.first]);
    return mail;
}
std::size_t MailList::partOf(std::uint32_t uid) const {
    const auto at = std::partition_point(parts_.begin(), parts_.end(),
                                         [&](const Place& place) { return place.part->mails.back().uid < uid; });
    return std::size_t(at - parts_.begin());
}
std::size_t MailList::lowerBound(std::uint32_t uid) const {
    const std::size_t at = partOf(uid);
    if (at == parts_.size()) return size();
    const auto& mails = parts_[at].part->mails;
    return parts_[at].first + std::size_t(std::lower_bound(mails.begin(), mails.end(), uid, isBefore) - mails.begin());
}
std::optional<std::size_t> MailList::indexOf(std::uint32_t uid) const {
    const std::size_t at = lowerBound(uid);
    if (at == size() || uidAt(at) != uid) return {};
    return at;
}
std::optional<MailState> MailList::find(std::uint32_t uid) const {
    const auto at = indexOf(uid);
    if (!at) return {};
    return (*this)[*at];
}
std::optional<std::size_t> MailList::firstUnseen() const {
    for (const Place& place : parts_) {
        if (place.part->totals.unseen == 0) continue;
        const auto& mails = place.part->mails;
        const auto found = std::find_if(mails.begin(), mails.end(),
                                        [](const MailNumbers& mail) { return !mail.flags.has(MailFlags::seen); });
        return place.first + std::size_t(found - mails.begin());
    }
    return {};
}
MailList::Totals MailList::totals() const {
    Totals sum;
    for (const Place& place : parts_) sum.add(place.part->totals);
    return sum;
}

void MailList::put(std::vector<MailState> mails) {
    if (!mails.empty()) folder_ = mails.front().folder;
    std::stable_sort(mails.begin(), mails.end(), byUid);
    std::vector<Place> parts;
    auto next = mails.begin();
    for (std::size_t i = 0; i < parts_.size(); ++i) {
        // What is higher than all goes into the last part.
        const bool isLast = i + 1 == parts_.size();
        const auto end = isLast ? mails.end()
                                : std::upper_bound(next, mails.end(), parts_[i].part->mails.back().uid,
                                                   [](std::uint32_t uid, const MailState& m) { return uid < m.uid; });
        if (next == end) {
            parts.push_back(std::move(parts_[i]));
            continue;
        }
        std::vector<MailState> merged;
        merged.reserve(parts_[i].part->mails.size() + std::size_t(end - next));
        MailState old;
        for (const MailNumbers& numbers : parts_[i].part->mails) {
            while (next != end && next->uid < numbers.uid) merged.push_back(std::move(*next++));
            if (next != end && next->uid == numbers.uid) continue;
            parts_[i].part->fill(old, numbers);
            merged.push_back(old);
        }
        merged.insert(merged.end(), std::make_move_iterator(next), std::make_move_iterator(end));
        next = end;
        cut(std::move(merged), parts);
    }
    if (next != mails.end()) cut(std::move(mails), parts);  // the first ones
    parts_ = std::move(parts);
    renumber();
}
void MailList::remove(std::vector<std::uint32_t> uids) {
    std::sort(uids.begin(), uids.end());
    std::vector<Place> parts;
    for (Place& place : parts_) {
        const auto& mails = place.part->mails;
        const auto from = std::lower_bound(uids.begin(), uids.end(), mails.front().uid);
        if (from == uids.end() || *from > mails.back().uid) {
            parts.push_back(std::move(place));
            continue;
        }
        std::vector<MailState> kept;
        MailState mail;
        for (const MailNumbers& numbers : mails) {
            if (std::binary_search(uids.begin(), uids.end(), numbers.uid)) continue;
            place.part->fill(mail, numbers);
            kept.push_back(mail);
        }
        cut(std::move(kept), parts);
    }
    parts_ = std::move(parts);
    renumber();
}

// Several messages of one number can only come in together: the last one stays.
void MailList::cut(std::vector<MailState> mails, std::vector<Place>& out) {
    const auto last = std::unique(mails.rbegin(), mails.rend(),
                                  [](const MailState& a, const MailState& b) { return a.uid == b.uid; });
    mails.erase(mails.begin(), last.base());
    for (std::size_t from = 0; from < mails.size();) {
        const std::size_t left = mails.size() - from;
        const std::size_t count = left < 2 * usualPart ? left : usualPart;
        auto part = std::make_shared<Part>();
        const auto begin = mails.begin() + std::ptrdiff_t(from);
        part->mails.assign(begin, begin + std::ptrdiff_t(count));
        for (auto mail = begin; mail != begin + std::ptrdiff_t(count); ++mail) {
            part->totals.add(*mail);
            if (mail->oddName) part->oddNames.emplace_back(mail->uid, std::move(mail->oddName));
        }
        out.push_back({0, std::move(part)});
        from += count;
    }
}
void MailList::renumber() {
    std::size_t first = 0;
    for (Place& place : parts_) {
        place.first = first;
        first += place.part->mails.size();
    }
}

}  // namespace ovx
