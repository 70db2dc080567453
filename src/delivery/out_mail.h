#pragma once
#include <condition_variable>
#include <list>
#include <mutex>
#include <string>
#include <vector>

#include "core/thread_pool.h"
#include "delivery/out_mail_queue.h"
#include "delivery/out_mail_transfer.h"
#include "delivery/records/out_mail_settings.h"
#include "delivery/shared_flush.h"
#include "net/service/service.h"
#include "platform/wake_up.h"
namespace ovx {

// Mails to the sender of a queued message, and what becomes of the message once they are safe.
struct OutMailReturn {
    enum class Then { removeMessage, rememberWarning };
    std::vector<EmailPtr> notices;
    OutMailStatus status;
    Then then = Then::removeMessage;
};

// Holds every message for other servers until each recipient has it or its sender knows better. The files in "outmail\"
// are the queue: what is there survives whatever becomes of this object.
class OutMail : public WithSettings<Service, OutMailSettings> {
public:
    OutMail(GenSystems& systems, MakeOutMailTransfer makeTransfer);
    ~OutMail() override;

    enum class Queued {
        yes,       // both files are safe, or the message has no recipient
        disabled,  // the service is off
        full,      // the sender must hear of it
        notNow,    // the files cannot be made: keep the message and come again
    };
    // For the recipients that the message has now. It stays the caller's, perhaps signed.
    [[nodiscard]] Queued addToQueue(EmailPtr& mail);

    // The notices for the sorter. Whoever takes them gives each back with `finishReturn` and those notices left in it
    // that nobody took; the message stays in the queue until none is left.
    const platform::WakeUp& returnsSignal() const { return returnsSignal_; }
    std::vector<OutMailReturn> takeReturns();
    void finishReturn(OutMailReturn done);

    // Empties the folder, also of what waits for a person. Answers how many messages that were.
    [[nodiscard]] Result<unsigned> deleteQueueContents();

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
    unsigned queuedCount() const override;  // with those under way

private:
    class Thread;
    struct Transfer {
        PoolJob<OutMailTransfer> job;
        bool hasEnded = false;
    };
    void settingsChanged() override;
    std::string queueFolder() const { return baseFolder() + "outmail\\"; }

    const MakeOutMailTransfer makeTransfer_;
    LogFile failureLog_;
    SharedFlush folderFlush_;
    std::mutex serviceLock_;  // held while the service starts or ends; taken before lock_

    mutable std::mutex lock_;  // guards what follows
    std::condition_variable wake_;
    PoolJob<Thread> thread_;
    bool isStopping_ = false, isPaused_ = false;
    OutMailQueue queue_;
    std::list<Transfer> transfers_;
    std::vector<OutMailReturn> returns_;
    platform::WakeUp returnsSignal_;
    unsigned inProcess_ = 0, sequence_ = 0;
    std::uint64_t bytesIn_ = 0, bytesOut_ = 0;  // of the transfers that have ended
};

}  // namespace ovx
