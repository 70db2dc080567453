#include "store/account_sub_dir_state.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "core/text/strings.h"
#include "message/mail_reader.h"
namespace ovx {
namespace {
bool isByText(MailOrder order) {
    return order == MailOrder::sender || order == MailOrder::recipient || order == MailOrder::subject;
}
}  // namespace

std::optional<std::size_t> AccountSubDirState::indexOfUid(std::uint32_t uid) const {
    const auto at = mails_.indexOf(uid);
    if (!at || order_.empty()) return at;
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

template <class MailAt>
auto AccountSubDirState::comparison(MailOrder order, MailAt mailAt) const {
    return [this, order, mailAt](std::uint32_t a, std::uint32_t b) {
        switch (order) {
            case MailOrder::date: return mailAt(a).time < mailAt(b).time;
            case MailOrder::uid: return a < b;
            case MailOrder::size: return mailAt(a).size < mailAt(b).size;
            case MailOrder::sender: return lessNoCase(texts_[a]->sender, texts_[b]->sender);
            case MailOrder::recipient: return lessNoCase(texts_[a]->recipient, texts_[b]->recipient);
            case MailOrder::subject: return lessNoCase(texts_[a]->subject, texts_[b]->subject);
        }
        return false;
    };
}

void AccountSubDirState::sortBy(MailOrder order, bool reverse) {
    if (isSortedBy(order, reverse)) return;
    if (order == MailOrder::uid && !reverse) {
        order_.clear();
    } else if (order == sortedBy_ && !order_.empty()) {
        std::reverse(order_.begin(), order_.end());
    } else {
        if (isByText(order)) loadHeaderTexts();
        std::vector<const MailState*> mails;
        mails.reserve(mails_.size());
        mails_.each([&](const MailState& mail) { mails.push_back(&mail); });
        if (order_.empty()) {
            order_.resize(mails_.size());
            std::iota(order_.begin(), order_.end(), 0);
        }
        // Equal ones change places, so that sorting by one thing after another does too.
        std::reverse(order_.begin(), order_.end());
        std::stable_sort(order_.begin(), order_.end(),
                         comparison(order, [&](std::uint32_t i) -> const MailState& { return *mails[i]; }));
        if (reverse) std::reverse(order_.begin(), order_.end());
    }
    sortedBy_ = order;
    reversed_ = reverse;
}

void AccountSubDirState::follow(AccountSubDirState later) {
    constexpr std::uint32_t gone = UINT32_MAX;
    std::vector<std::uint32_t> left, come;  // indexes here, and there
    mails_.compare(later.mails_, [&](const MailState* before, const MailState* after) {
        if (before && after && before->suffix == after->suffix && before->time == after->time) return;  // its flags
        if (before) left.push_back(std::uint32_t(*mails_.indexOf(before->uid)));
        if (after) come.push_back(std::uint32_t(*later.mails_.indexOf(after->uid)));
    });
    later.sortedBy_ = sortedBy_;
    later.reversed_ = reversed_;
    later.order_ = std::move(order_);
    later.texts_ = std::move(texts_);
    std::vector<std::uint32_t> places(left.empty() && come.empty() ? 0
                                                                   : mails_.size());  // the new index for each old one
    *this = std::move(later);
    if (left.empty() && come.empty()) return;

    auto leaves = left.begin(), comes = come.begin();
    for (std::uint32_t old = 0, next = 0; old < places.size(); ++old) {
        for (; comes != come.end() && *comes == next; ++comes) ++next;
        const bool isGone = leaves != left.end() && *leaves == old;
        leaves += isGone;
        places[old] = isGone ? gone : next++;
    }
    if (!texts_.empty()) {
        auto known = std::exchange(texts_, decltype(texts_)(mails_.size()));
        for (std::size_t old = 0; old < places.size(); ++old)
            if (places[old] != gone) texts_[places[old]] = std::move(known[old]);
    }
    for (std::uint32_t& index : order_) index = places[index];
    std::erase(order_, gone);
    if (!isSortedBy(MailOrder::uid, false)) insertInOrder(std::move(come));
}

// Among equal ones they stand as `sortBy` would have put them.
void AccountSubDirState::insertInOrder(std::vector<std::uint32_t> indexes) {
    if (isByText(sortedBy_)) loadHeaderTexts();
    const auto before = comparison(sortedBy_, [&](std::uint32_t i) -> const MailState& { return mails_[i]; });
    std::reverse(indexes.begin(), indexes.end());
    std::stable_sort(indexes.begin(), indexes.end(), before);

    if (reversed_) std::reverse(order_.begin(), order_.end());
    std::vector<std::uint32_t> merged;
    merged.reserve(order_.size() + indexes.size());
    auto from = order_.begin();
    for (const std::uint32_t index : indexes) {
        const auto place = std::lower_bound(from, order_.end(), index, before);
        merged.insert(merged.end(), std::exchange(from, place), place);
        merged.push_back(index);
    }
    merged.insert(merged.end(), from, order_.end());
    if (reversed_) std::reverse(merged.begin(), merged.end());
    order_ = std::move(merged);
}

// Of those that were not read yet.
void AccountSubDirState::loadHeaderTexts() {
    const auto nameOf = [](const EmailAddress& address) {
        return address.getPersonalName().empty() ? address.getAddress() : address.getPersonalName();
    };
    texts_.resize(mails_.size());
    for (std::size_t i = 0; i < texts_.size(); ++i) {
        if (texts_[i]) continue;
        HeaderTexts texts;
        MailReader reader(true);
        if (reader.readFile(mails_[i].getPath()) || reader.readFile(mails_[i].resolvePath()))
            texts = {nameOf(reader.getFromAddress()), nameOf(reader.getFirstToAddress()), reader.getDecodedSubject()};
        texts_[i] = std::make_shared<const HeaderTexts>(std::move(texts));
    }
}

void AccountSubDirState::clearDeletedOnAll() {
    std::vector<MailState> changed;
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
    if (mails_.size() != before) forgetOrder();
}
void AccountSubDirState::remove(std::vector<std::uint32_t> uids) {
    const std::size_t before = mails_.size();
    mails_.remove(std::move(uids));
    if (mails_.size() != before) forgetOrder();
}
void AccountSubDirState::forgetOrder() {
    order_.clear();
    texts_.clear();
    sortedBy_ = MailOrder::uid;
    reversed_ = false;
}

}  // namespace ovx
