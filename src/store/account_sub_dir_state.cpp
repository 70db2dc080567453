/*
 * Sorts the listing of a folder and keeps it sorted while the folder changes. The messages
 * themselves stay in ascending order of their numbers, and sorting only arranges a separate list
 * of indexes to them. A full sort and the placing of new messages get their comparison from the
 * same helper, and both must treat equal messages alike, or a followed listing would differ from a
 * newly sorted one. Changes that alter the number of messages throw the arrangement away, because
 * its indexes would no longer fit.
 */
#include "store/account_sub_dir_state.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "core/text/strings.h"
#include "message/mail_reader.h"
namespace ovx {
namespace {

// What messages are sorted by, read when it is first asked for. It goes when they are sorted: many sessions keep many
// listings of large folders.
class SortTexts {
public:
    // Keeps a reference to the list, which must not change while this object is in use.
    SortTexts(const MailList& mails, MailOrder order) : mails_(mails), order_(order), places_(mails.size()) {}

    // Both texts are read before either is viewed: reading appends to the common string, which may
    // move in memory and leave an earlier view dangling.
    bool comesBefore(std::uint32_t a, std::uint32_t b) {
        read(a);
        read(b);
        return lessNoCase(textAt(a), textAt(b));
    }

private:
    // Positions are kept as numbers rather than views, since the common string moves as it grows.
    struct Place {
        std::size_t end = 0;
        std::uint32_t size = 0;
        bool isRead = false;
    };
    void read(std::uint32_t index) {
        Place& place = places_[index];
        if (place.isRead) return;
        const MailState mail = mails_[index];
        std::string text;
        // When neither path can be read the text stays empty. The message then sorts first, and it
        // is marked as read all the same, so it is not tried again at each comparison.
        if (reader_.readFile(mail.getPath()) || reader_.readFile(mail.resolvePath()))
            text = order_ == MailOrder::subject  ? reader_.getDecodedSubject()
                   : order_ == MailOrder::sender ? nameOf(reader_.getFromAddress())
                                                 : nameOf(reader_.getFirstToAddress());
        all_ += text;
        // The end is taken after appending: with "ab" and then "cde", the second has end 5 and
        // size 3 and so starts at 2.
        place = {all_.size(), std::uint32_t(text.size()), true};
    }
    static std::string nameOf(const EmailAddress& address) {
        return address.getPersonalName().empty() ? address.getAddress() : address.getPersonalName();
    }
    std::string_view textAt(std::uint32_t index) const {
        const Place& place = places_[index];
        return std::string_view(all_).substr(place.end - place.size, place.size);
    }

    const MailList& mails_;
    const MailOrder order_;
    MailReader reader_{true};
    std::string all_;  // one behind the other
    std::vector<Place> places_;
};

// Anything but the date gives the size. For numbers and texts the result is not used, as
// withComparison asks for keys only with date and size.
std::int64_t keyOf(const MailNumbers& mail, MailOrder order) {
    return order == MailOrder::date ? mail.time : std::int64_t(mail.size);
}

}  // namespace

std::optional<std::size_t> AccountSubDirState::indexOfUid(std::uint32_t uid) const {
    const auto at = mails_.indexOf(uid);
    if (!at || order_.empty()) return at;
    // Turns an index in the list into a place on view by searching the arrangement. With messages
    // 2, 5 and 9 arranged as 0, 2, 1, number 5 has index 1 and stands at place 2.
    return std::size_t(std::find(order_.begin(), order_.end(), std::uint32_t(*at)) - order_.begin());
}
std::optional<std::size_t> AccountSubDirState::firstUnseenIndex() const {
    if (order_.empty()) return mails_.firstUnseen();
    const auto found = std::find_if(order_.begin(), order_.end(),
                                    [&](std::uint32_t i) { return !mails_[i].flags.has(MailFlags::seen); });
    if (found == order_.end()) return {};
    return std::size_t(found - order_.begin());
}
std::uint64_t AccountSubDirState::getSizeWithoutDeleted() const {
    const auto totals = mails_.totals();
    return totals.size - totals.deletedSize;
}

// The comparison is valid only during the call, because the texts behind it are gone afterwards.
// Its type differs from case to case, so work must accept any. For numbers the indexes themselves
// are compared, which is right because the list ascends by number.
template <class KeyAt, class Work>
void AccountSubDirState::withComparison(MailOrder order, KeyAt keyAt, Work&& work) const {
    using Index = std::uint32_t;
    switch (order) {
        case MailOrder::date:
        case MailOrder::size: return work([&](Index a, Index b) { return keyAt(a) < keyAt(b); });
        case MailOrder::uid: return work(std::less<Index>());
        case MailOrder::sender:
        case MailOrder::recipient:
        case MailOrder::subject: break;
    }
    SortTexts texts(mails_, order);
    work([&](Index a, Index b) { return texts.comesBefore(a, b); });
}

void AccountSubDirState::sortBy(MailOrder order, bool reverse) {
    if (isSortedBy(order, reverse)) return;
    if (order == MailOrder::uid && !reverse) {
        order_.clear();
    } else if (order == sortedBy_ && !order_.empty()) {
        // The same key in the other direction needs only a turn, so no message file is read again.
        std::reverse(order_.begin(), order_.end());
    } else {
        std::vector<std::int64_t> keys;
        keys.reserve(mails_.size());
        mails_.each([&](const MailState& mail) { keys.push_back(keyOf(mail, order)); });
        if (order_.empty()) {
            order_.resize(mails_.size());
            std::iota(order_.begin(), order_.end(), 0);
        }
        // Equal ones change places, so that sorting by one thing after another does too.
        std::reverse(order_.begin(), order_.end());
        // For two messages of equal date, indexes 0 and 1, the turn above gives 1, 0 and the
        // stable sort leaves it so; a reversed listing turns them back to 0, 1.
        withComparison(
            order, [&](std::uint32_t i) { return keys[i]; },
            [&](auto before) { std::stable_sort(order_.begin(), order_.end(), before); });
        if (reverse) std::reverse(order_.begin(), order_.end());
    }
    sortedBy_ = order;
    reversed_ = reverse;
}

void AccountSubDirState::follow(AccountSubDirState later) {
    constexpr std::uint32_t gone = UINT32_MAX;
    std::vector<std::uint32_t> left, come;  // indexes here, and there
    mails_.compare(later.mails_, [&](const MailState* before, const MailState* after) {
        // With suffix and time unchanged the message keeps its place. Otherwise the same number
        // counts as one message gone and another come, and it is placed anew.
        if (before && after && before->suffix == after->suffix && before->time == after->time) return;  // its flags
        if (before) left.push_back(std::uint32_t(*mails_.indexOf(before->uid)));
        if (after) come.push_back(std::uint32_t(*later.mails_.indexOf(after->uid)));
    });
    later.sortedBy_ = sortedBy_;
    later.reversed_ = reversed_;
    later.order_ = std::move(order_);
    // The size is that of the old list, so it has to be taken before the assignment below replaces
    // it.
    std::vector<std::uint32_t> places(left.empty() && come.empty() ? 0
                                                                   : mails_.size());  // the new index for each old one
    *this = std::move(later);
    if (left.empty() && come.empty()) return;

    // One pass works because both lists ascend. If 2, 5, 9 becomes 2, 7, 9, then left and come
    // both hold index 1: old index 0 stays 0, new index 1 is skipped over, old index 1 is gone and
    // old index 2 stays 2.
    auto leaves = left.begin(), comes = come.begin();
    for (std::uint32_t old = 0, next = 0; old < places.size(); ++old) {
        for (; comes != come.end() && *comes == next; ++comes) ++next;
        const bool isGone = leaves != left.end() && *leaves == old;
        leaves += isGone;
        places[old] = isGone ? gone : next++;
    }
    for (std::uint32_t& index : order_) index = places[index];
    std::erase(order_, gone);
    if (!isSortedBy(MailOrder::uid, false)) insertInOrder(std::move(come));
}

// Among equal ones they stand as `sortBy` would have put them.
void AccountSubDirState::insertInOrder(std::vector<std::uint32_t> indexes) {
    // Merging is done in ascending order; a reversed listing is turned for it and turned back at
    // the end.
    if (reversed_) std::reverse(order_.begin(), order_.end());
    std::vector<std::uint32_t> merged;
    merged.reserve(order_.size() + indexes.size());
    auto from = order_.begin();
    const auto merge = [&](auto before) {
        // Of equal newcomers the higher index comes first, and lower_bound puts them before equal
        // old ones. With equal dates, 1, 0 on view and 2, 3 new, the result is 3, 2, 1, 0.
        std::reverse(indexes.begin(), indexes.end());
        std::stable_sort(indexes.begin(), indexes.end(), before);
        for (const std::uint32_t index : indexes) {
            // The newcomers are sorted, so each search starts where the last one ended, and the
            // old ones in between are copied over as a run.
            const auto place = std::lower_bound(from, order_.end(), index, before);
            merged.insert(merged.end(), std::exchange(from, place), place);
            merged.push_back(index);
        }
    };
    // Keys are worked out only for the messages compared. With a text order this means reading the
    // new messages and those the searches meet, not the whole folder.
    withComparison(
        sortedBy_, [&](std::uint32_t i) { return keyOf(mails_[i], sortedBy_); }, merge);
    merged.insert(merged.end(), from, order_.end());
    if (reversed_) std::reverse(merged.begin(), merged.end());
    order_ = std::move(merged);
}

void AccountSubDirState::clearDeletedOnAll() {
    std::vector<MailState> changed;
    // Changes are collected first, so that the list is not altered while it is being walked. The
    // number of messages stays the same, and so the arrangement remains valid.
    mails_.each([&](const MailState& mail) {
        if (!mail.flags.has(MailFlags::deleted)) return;
        changed.push_back(mail);
        changed.back().flags.set(MailFlags::deleted, false);
    });
    if (!changed.empty()) mails_.put(std::move(changed));
}

// Another set of messages is in ascending order again.
void AccountSubDirState::put(std::vector<MailState> mails) {
    const std::size_t before = mails_.size();
    mails_.put(std::move(mails));
    // An unchanged count means that messages were only replaced, so the indexes still fit.
    if (mails_.size() != before) forgetOrder();
}
void AccountSubDirState::remove(std::vector<std::uint32_t> uids) {
    const std::size_t before = mails_.size();
    mails_.remove(std::move(uids));
    if (mails_.size() != before) forgetOrder();
}
// The three belong together: an empty arrangement means ascending numbers, and the other two have
// to say so.
void AccountSubDirState::forgetOrder() {
    order_.clear();
    sortedBy_ = MailOrder::uid;
    reversed_ = false;
}

}  // namespace ovx
