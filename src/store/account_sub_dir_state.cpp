#include "store/account_sub_dir_state.h"

#include <algorithm>
#include <numeric>

#include "core/text/strings.h"
#include "message/mail_reader.h"
namespace ovx {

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

void AccountSubDirState::sortBy(MailOrder order, bool reverse) {
    if (order == sortedBy_ && reverse == reversed_) return;
    if (order == MailOrder::uid && !reverse) {
        order_.clear();
    } else if (order == sortedBy_ && !order_.empty()) {
        std::reverse(order_.begin(), order_.end());
    } else {
        if (order == MailOrder::sender || order == MailOrder::recipient || order == MailOrder::subject)
            loadHeaderTexts();
        std::vector<const MailState*> mails;
        mails.reserve(mails_.size());
        mails_.each([&](const MailState& mail) { mails.push_back(&mail); });
        const auto before = [&](std::uint32_t a, std::uint32_t b) {
            switch (order) {
                case MailOrder::date: return mails[a]->time < mails[b]->time;
                case MailOrder::uid: return a < b;
                case MailOrder::size: return mails[a]->size < mails[b]->size;
                case MailOrder::sender: return lessNoCase((*texts_)[a].sender, (*texts_)[b].sender);
                case MailOrder::recipient: return lessNoCase((*texts_)[a].recipient, (*texts_)[b].recipient);
                case MailOrder::subject: return lessNoCase((*texts_)[a].subject, (*texts_)[b].subject);
            }
            return false;
        };
        if (order_.empty()) {
            order_.resize(mails_.size());
            std::iota(order_.begin(), order_.end(), 0);
        }
        // Equal ones change places, so that sorting by one thing after another does too.
        std::reverse(order_.begin(), order_.end());
        std::stable_sort(order_.begin(), order_.end(), before);
        if (reverse) std::reverse(order_.begin(), order_.end());
    }
    sortedBy_ = order;
    reversed_ = reverse;
}

void AccountSubDirState::loadHeaderTexts() {
    if (texts_) return;
    const auto nameOf = [](const EmailAddress& address) {
        return address.getPersonalName().empty() ? address.getAddress() : address.getPersonalName();
    };
    auto texts = std::make_shared<std::vector<HeaderTexts>>();
    texts->reserve(mails_.size());
    mails_.each([&](const MailState& mail) {
        HeaderTexts& of = texts->emplace_back();
        MailReader reader(true);
        if (!reader.readFile(mail.resolvePath())) return;
        of.sender = nameOf(reader.getFromAddress());
        of.recipient = nameOf(reader.getFirstToAddress());
        of.subject = reader.getDecodedSubject();
    });
    texts_ = std::move(texts);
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
    texts_.reset();
    sortedBy_ = MailOrder::uid;
    reversed_ = false;
}

}  // namespace ovx
