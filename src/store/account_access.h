#pragma once
// The inside of an open account, for the files that carry out its operations.
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

#include "core/logs/logging.h"
#include "platform/mutex.h"
#include "store/account_control.h"
#include "store/mailbox/mailbox.h"
#include "store/mailbox/parked_records.h"
#include "store/mailbox/watchers.h"
namespace ovx {

struct AccountControl::State {
    explicit State(const MessageStore& texts) : logging(records.log(), texts) {}
    // Writes an operation's line and hands its result on.
    Status report(std::string_view client, std::string_view action, std::string_view details, Status status) const;

    ParkedRecords records;
    Watchers watchers;
    const Logging logging;
    // What the mailbox held when it was last counted; nothing was changed in it since. Read without a turn.
    std::atomic<std::int64_t> countedKb{notCounted};
    static constexpr std::int64_t notCounted = INT64_MAX / 2;  // so that more can be added
    // For messages on their way here, which may outlive the account.
    const std::shared_ptr<std::atomic<std::int64_t>> promisedKb = std::make_shared<std::atomic<std::int64_t>>(0);
    platform::Mutex turn;  // see `inTurn`

private:
    friend class Access;
    AccountLock lock_;                                     // guards the two below
    std::shared_ptr<const ParkedRecords::Records> inUse_;  // what the mailbox was set up for
    std::unique_ptr<Mailbox> mailbox_;
};

// One operation's turn at the account, and the only way to its mailbox: holds the account, and its folder's lock file
// too when it changes something, with the data as they are on disk. Log lines are written after it is gone.
class AccountControl::Access {
public:
    enum Purpose { reading, changing };
    // A disabled account's settings can still be seen and edited: `evenIfDisabled`.
    Access(AccountControl& account, Purpose purpose, bool evenIfDisabled = false)
        : Access(account, purpose, nullptr, evenIfDisabled) {}
    Access(AccountControl& account, Purpose purpose, Hurry* hurry, bool evenIfDisabled = false);
    Access(const Access&) = delete;
    Access& operator=(const Access&) = delete;
    ~Access() { release(); }

    explicit operator bool() const { return bool(status_); }
    const Status& status() const { return status_; }
    void release();                                // before the end
    static void forgetLargeFolders(State& state);  // unless somebody is at work there, who may be looking himself

    Mailbox* operator->() const { return state_.mailbox_.get(); }
    const ParkedRecords::Records& records() const { return *state_.inUse_; }
    // Room that was promised to mail on its way is taken.
    Status checkLimits(std::uint64_t newBytes) const;
    // The same for one new message. For it the oldest deleted ones go, when nothing else makes room: their owner has no
    // more use for them, and cannot even see them by POP3.
    Status makeRoomFor(std::uint64_t mailBytes, bool wasPromised = false);
    // The same for copies of messages that stay meanwhile: programs move mail by copying it first, and whoever tidies
    // up a full account must be able to, all at once. They are further names of the same files, so the whole account
    // may be there twice. The originals are not among those that go.
    Status makeRoomForCopies(std::uint64_t bytes, const MailFiles::Uids& originals);
    // Where the disk gives files no further names, copies take room as any mail does.
    Status checkCopies(const MailFiles::Walk& copies) const;
    // Whether the owner does not know yet that mail finds no room: he hears so once a day while that lasts.
    bool isNewsOfNoRoom() const;
    // Tells him in his inbox, beyond the limit too. Answers where, for whoever cannot save the account's data: nothing
    // when he knows, or it could not be written.
    std::optional<std::pair<MailFolder, std::uint32_t>> tellOfNoRoom(std::int64_t kb, const Email* refused);
    void noteTidying();  // what he deleted may have made so much room that the next mail without any is news
    std::int64_t getFreeKb(std::int64_t wanted) const;
    std::int64_t getRoomForMailKb(std::int64_t wanted) const;  // with what the deleted ones would make

private:
    Status begin(Purpose purpose, Hurry* hurry, bool evenIfDisabled);
    void takeOver(std::shared_ptr<const ParkedRecords::Records> latest);
    bool isAutoDeleteDue() const;
    void performAutoDelete();
    Result<std::size_t> removeOldDeleted(DateTime now);
    Result<MailFolder> findDeletedFolder() const;
    enum class IfTooFew { removeAll, removeNone };
    Status removeOldestDeleted(std::int64_t missingKb, IfTooFew ifTooFew, const MailFiles::Uids& spared = {});

    AccountControl& account_;
    State& state_;
    bool isEntered_ = false;
    Status status_;
};

struct AccountControl::Operation {
    std::string_view client, action;
    Access::Purpose purpose = Access::changing;
    bool evenIfDisabled = false;

    static const Status& statusIn(const Status& outcome) { return outcome; }
    static const Status& statusIn(const MailChange& outcome) { return outcome.status; }
    static const Status& statusIn(const DirChange& outcome) { return outcome.status; }
    template <class Value>
    static const Status& statusIn(const Result<Value>& outcome) {
        return outcome.status();
    }
};
// Carries out an operation and writes its line into the account's own log, once the account is free for others.
// `details` is a text that `work` may still change, or a function that makes one of the result. What cannot even begin
// leaves no line.
template <class Details, class Work>
auto AccountControl::perform(const Operation& operation, const Details& details, const Work& work) {
    using Outcome = std::invoke_result_t<const Work&, Access&>;
    Access account(*this, operation.purpose, operation.evenIfDisabled);
    if (!account) return Outcome{account.status()};
    Outcome outcome = work(account);
    account.release();
    const Status& status = Operation::statusIn(outcome);
    if constexpr (std::is_invocable_v<const Details&, const Outcome&>)
        (void)state_->report(operation.client, operation.action, details(outcome), status);
    else
        (void)state_->report(operation.client, operation.action, details, status);
    return outcome;
}

}  // namespace ovx
