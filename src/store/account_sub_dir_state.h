#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "store/mail_list.h"
namespace ovx {

// What a listing can be sorted by; the numbers stand in requests and settings.
enum class MailOrder { date = 1, uid, sender, recipient, subject, size };

// The listing of one folder as it was at one moment. It belongs to its caller, who may sort it; the messages in it are
// shared with the account and with everybody else who looks at the folder, so taking one is cheap at any size.
class AccountSubDirState {
public:
    AccountSubDirState() = default;
    AccountSubDirState(std::string name, std::uint32_t dirUid) : name_(std::move(name)), dirUid_(dirUid) {}

    const std::string& getName() const { return name_; }
    std::uint32_t getDirUid() const { return dirUid_; }  // another number means another folder, whatever its name
    const MailList& mails() const { return mails_; }     // in the order of their numbers, however this is sorted

    std::size_t getCount() const { return mails_.size(); }
    MailState getMail(std::size_t index) const { return mails_[order_.empty() ? index : order_[index]]; }
    std::optional<MailState> findByUid(std::uint32_t uid) const { return mails_.find(uid); }
    std::optional<std::size_t> indexOfUid(std::uint32_t uid) const;
    std::optional<std::size_t> firstUnseenIndex() const;
    std::size_t getUnseenCount() const { return mails_.totals().unseen; }
    std::size_t getRecentCount() const { return mails_.totals().recent; }
    std::size_t getCountWithoutDeleted() const { return getCount() - mails_.totals().deleted; }
    std::uint64_t getSizeWithoutDeleted() const;
    std::uint64_t getTotalSize() const { return mails_.totals().size + otherBytes_; }  // of every file, listed or not

    // A new listing is in ascending order of the messages' numbers. Sorting by a text reads every message.
    void sortBy(MailOrder order, bool reverse);
    bool isSortedBy(MailOrder order, bool reverse) const { return order == sortedBy_ && reverse == reversed_; }
    // Becomes a later listing of its folder, and stays sorted as it is: only new messages are placed.
    void follow(AccountSubDirState later);

    // These change this listing alone. `AccountControl::changeFlags` is for the messages on disk.
    void clearDeletedOnAll();
    void put(std::vector<MailState> mails);  // a message replaces the one with its number
    void remove(std::vector<std::uint32_t> uids);
    void addToSize(std::uint64_t bytes) { otherBytes_ += bytes; }  // of files that are no messages

private:
    // Calls `work` with what compares messages by their indexes in `mails_`. `keyAt` answers the date or size of one.
    template <class KeyAt, class Work>
    void withComparison(MailOrder order, KeyAt keyAt, Work&& work) const;
    void insertInOrder(std::vector<std::uint32_t> indexes);
    void forgetOrder();

    std::string name_;
    std::uint32_t dirUid_ = 0;
    std::uint64_t otherBytes_ = 0;
    MailList mails_;
    MailOrder sortedBy_ = MailOrder::uid;
    bool reversed_ = false;
    std::vector<std::uint32_t> order_;  // the indexes in `mails_` as sorted; empty for ascending numbers
};

}  // namespace ovx
