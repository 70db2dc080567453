#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <vector>

#include "core/files/shared_flush.h"
#include "core/jobs/thread_pool.h"
#include "delivery/outgoing/out_mail_notices.h"
#include "delivery/outgoing/out_mail_queue.h"
#include "delivery/outgoing/out_mail_transfer.h"
#include "delivery/outgoing/recipient_inquiries.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
#include "records/delivery/out_mail_settings.h"
#include "service/service.h"
namespace ovx {
// A message about which somebody decides, alone, until it is back in the queue or gone.
struct ClaimedOutMail {
    OutMailQueue::Number number;
    QueuedMailPtr mail;
    OutMailQueue::Limits limits;
};

// What others hear or get back of a queued message, which stays in the queue until these mails are safe.
struct OutMailReturn {
    OutMailNotice kind;
    ClaimedOutMail about;
    std::vector<QueuedMail::Waiting> givenUp = {};
    std::vector<EmailPtr> mails = {};
    unsigned run = 0;  // of the queue that made it
};

// Holds every message for other servers until each recipient has it or its sender knows better. The files in "outmail\"
// are the queue: what is there survives whatever becomes of this object.
class OutMail : public WithSettings<Service, OutMailSettings> {
public:
    OutMail(GenSystems& systems, MakeOutMailTransfer makeTransfer);
    ~OutMail() override;

    enum class Queued {
        yes,        // both files are safe, or the message has no recipient
        disabled,   // the service is off
        noRoomYet,  // for some recipients, who are still on its envelope: keep it until there is
        notNow,     // the files cannot be made: keep it and come again
    };
    // Takes those off the envelope for whom it is queued now.
    [[nodiscard]] Queued addToQueue(Email& mail);
    // Whether the message would be queued for him. The fewer places are left, the fewer somebody may have, so that
    // whoever has none finds one:
    //
    //  - An account may have half as many messages there as there are places left: of an empty queue a third.
    //  - A customer, with all accounts of his domains, may have four times as many as are left: four fifths.
    //
    // A client that brings its own mail without a login may speak for many people, and counts as a customer. So do all
    // strangers together. What they have an account or a list send on counts for it and for its customer, but apart
    // from what these write themselves: a mailbox elsewhere that takes nothing holds up that, and nobody else's mail.
    // The answers that they cause count apart again, each for the domain to which it goes. However many customers they
    // write to, they have no more than four fifths of all places, answers have two, and the last fiftieth is for what
    // people write.
    bool hasRoomFor(const Email& mail, Recipient recipient) const;
    // Called when a place comes free, and after each message that leaves room for another. Set it before anything runs.
    void setRoomBell(std::function<void()> bell) { roomBell_ = std::move(bell); }

    // The notices for the sorter, a signal that there are some, and what came of each.
    const platform::WakeUp& returnsSignal() const { return returnsSignal_; }
    std::vector<OutMailReturn> takeReturns();
    void finishReturn(OutMailReturn done, bool isSafe);

    RecipientInquiry& inquiry() { return inquiries_; }

    // Empties the folder, also of what waits for a person.
    struct Emptied {
        unsigned messages = 0;  // that are gone, also after a failure
        Status status;
    };
    [[nodiscard]] Emptied deleteQueueContents();

    void applyFailureLogSettings(unsigned cacheKB, unsigned maxSizeKB, LogFile::Level level,
                                 std::uint32_t savedFileNumber);
    std::uint32_t getFailureLogFileNumber() const { return failureLog_.getFileNumber(); }

    Status init() override;
    void requestStop() override;
    void deinit() override;
    bool isInitialised() const override;
    bool hasTraffic() const override { return true; }
    Traffic getTraffic() const override;
    bool hasQueue() const override { return true; }
    unsigned queuedCount() const override;

private:
    class Thread;
    using Lock = std::unique_lock<platform::Mutex>;
    static constexpr platform::FileTime second = 1'000'000'000, retryDelay = 60 * second;
    enum class Stage {
        hasPlace,     // one of as many as the settings allow
        isAside,      // it had to wait for its host, and others use its place
        isLeaving,    // it was interrupted
        hasEnded,     // by itself
        wasCutShort,  // it has left: the attempt does not count, and it comes again
    };
    struct Transfer {
        PoolJob<OutMailTransfer> job;
        QueuedMailPtr mail;
        OutMailStarts::Number start = {};
        std::string party = {};  // whose turn it is
        QueuedMail::Attempt attempt = {};
        Stage stage = Stage::hasPlace;
        std::optional<IPAddress> host = {};  // to which it has a connection, or makes one
    };

    void settingsChanged() override;
    std::string queueFolder() const { return baseFolder() + "outmail\\"; }
    unsigned countQueued() const NEEDS_LOCK(lock_) { return unsigned(comingIn_.size() + queue_.size()); }
    using Places = std::list<std::set<OutMailHolder>>;
    bool store(const Email& mail, const OutMailHolder& sender, Places::iterator places);
    std::string customerOf(const std::string& account) const;
    OutMailHolder senderOf(const Email& mail) const;
    // A message takes one place, however many share it: so each of its holders is asked as if he were alone.
    bool hasRoom(const OutMailHolder& holder) const NEEDS_LOCK(lock_);
    std::string sign(const Email& mail, const OutMailSettings& settings) const;
    void logStep(const QueuedMail& mail, std::string_view step) const;

    void logTrouble(std::string_view action, std::string_view file, platform::Cause cause) const;

    Status startWork() NEEDS_LOCK(serviceLock_);
    void endWork() NEEDS_LOCK(serviceLock_);
    bool isLeftBehind(const std::string& name) const;
    void loadQueue();  // while nothing is being sent
    // Sets aside what is damaged.
    QueuedMail::Loaded load(QueuedMail& mail, const std::string& fileName, bool isKnown) const;
    void interrupt(Transfer& transfer) NEEDS_LOCK(lock_);
    QueuedMail::Left endTransfer(Transfer& transfer);

    // What the queue's thread does, one due message after another, without the lock.
    void work();
    std::list<Transfer> takeEnded() NEEDS_LOCK(lock_);  // one or none
    unsigned placesTaken() const NEEDS_LOCK(lock_);
    unsigned mostConnected() const;  // with those aside
    std::chrono::milliseconds makeRoom() NEEDS_LOCK(lock_);
    std::chrono::milliseconds endSlowestLookUp() NEEDS_LOCK(lock_);
    bool mayConnect(Transfer& transfer, const IPAddress& host);
    void holdUp(Transfer& transfer) NEEDS_LOCK(lock_);
    void takeBack(Transfer& ended);
    void carryOut(const OutMailQueue::Choice& choice);
    QueuedMailPtr open(const OutMailQueue::Choice& choice);
    void startTransfer(const OutMailQueue::Choice& choice, const QueuedMailPtr& mail);
    // Once nobody is at work at it any more: else whoever ends as the last one does it.
    void settleIfQuiet(OutMailQueue::Number number, const QueuedMailPtr& mail);
    void settle(ClaimedOutMail claimed);  // confirms it, or gives up who was refused, or puts it back

    EmailPtr compose(OutMailNotice kind, const ClaimedOutMail& about,
                     const std::vector<QueuedMail::Waiting>& failed) const;
    void tellSender(OutMailNotice kind, ClaimedOutMail about);
    void giveUp(QueuedMail::GivenUp who, ClaimedOutMail about);
    void handOver(OutMailReturn mails);
    void othersKnow(OutMailReturn done);  // they have these mails
    void keepForLater(const OutMailReturn& undone);
    void finish(const ClaimedOutMail& done);  // nobody waits
    void remove(const ClaimedOutMail& done);
    void putBack(const ClaimedOutMail& waiting, platform::FileTime notBefore = 0);
    void putBackForLater(const ClaimedOutMail& waiting, OutMailQueue::Action undone);

    const MakeOutMailTransfer makeTransfer_;
    RecipientInquiries inquiries_{systems(), settings()};
    LogFile failureLog_;
    std::function<void()> roomBell_ = [] {};
    std::atomic<bool> lacksAdministrator_{false};  // somebody's mail is for him, and the log says so
    SharedFlush folderFlush_;
    // Taken in this order. Those who add a message share the folder; it is one's own while it is read or emptied, and
    // the gate keeps the others from coming in between.
    platform::Mutex serviceLock_, folderGate_;
    std::shared_mutex folderLock_;

    mutable platform::Mutex lock_;  // the last of all
    std::condition_variable wake_;
    PoolJob<Thread> thread_ GUARDED_BY(lock_);
    bool isStopping_ GUARDED_BY(lock_) = false;
    bool isPaused_ GUARDED_BY(lock_) = false;
    // While the folder could not be read; nothing is sent until then.
    std::optional<platform::FileTime> loadIsDue_ GUARDED_BY(lock_);
    OutMailQueue queue_ GUARDED_BY(lock_);
    std::list<Transfer> transfers_ GUARDED_BY(lock_);
    std::vector<OutMailReturn> returns_ GUARDED_BY(lock_);
    platform::WakeUp returnsSignal_;
    Places comingIn_ GUARDED_BY(lock_);  // of the next messages
    std::atomic<unsigned> sequence_{0};
    unsigned run_ GUARDED_BY(lock_) = 0;
    std::uint64_t bytesIn_ GUARDED_BY(lock_) = 0;  // of the transfers that have ended
    std::uint64_t bytesOut_ GUARDED_BY(lock_) = 0;
};

}  // namespace ovx
