#pragma once
#include <atomic>

#include "platform/mutex.h"
#include "retrieval/pop3_retr_triggers.h"
#include "retrieval/retrieval_queue.h"
namespace ovx {

// Collects mail from POP3 mailboxes elsewhere: those of whole domains at regular times, those of a user when he logs in
// or asks. Requests wait in a queue, and no remote account is in it or being fetched twice. Any thread may call it.
class POP3Retr : public WithSettings<Service, POP3RetrSettings>, public RetrievalTrigger {
public:
    POP3Retr(GenSystems& systems, MessageIntake& intake, SpamScoring& scoring, const SettingsOwner<SMTPSettings>& smtp);
    ~POP3Retr() override;

    Status init() override;       // the first poll comes one period later
    void requestStop() override;  // what waits stays, and starts after the next `init`
    void deinit() override;
    bool isInitialised() const override;

    bool hasTraffic() const override { return true; }
    Traffic getTraffic() const override { return queue_.getTraffic(); }
    bool hasQueue() const override { return true; }
    unsigned queuedCount() const override { return queue_.size(); }

    // None of them waits for the download.
    Status triggerAutomaticRetrievals();                              // all that are enabled
    Status triggerAutomaticRetrieval(const POP3RetrAuto& retrieval);  // enabled or not
    // Each mailbox counts against the daily limits. It fails when all of them were refused.
    Status triggerUserRetrievals(const IPAddress& client, const EmailAddress& account,
                                 const POP3RetrUser& retrievals) override;
    bool isRetrievalEnabled() const override { return isEnabled(); }
    Condition conditionOf(const EmailAddress& account, const POP3RetrConnection& mailbox) const override {
        if (!isEnabled()) return {.failure = "Fetching mail is switched off on this server."};
        return queue_.conditionOf(account, mailbox);
    }

protected:
    void settingsChanged() override { wake_.set(); }

private:
    class Poller;

    bool isAtWork() const { return isEnabled() && isInitialised(); }
    Status queueRequest(const IPAddress& client, const std::string& customer, RetrievalRequest request);

    void work(const platform::WakeUp& stop);
    void poll(const POP3RetrSettings& settings);
    void startDownloads();
    void endWork() NEEDS_LOCK(serviceLock_);
    void logOutcome(std::string_view action, std::string_view details, const Status& outcome) const;

    const RetrievalNeighbours neighbours_;
    platform::WakeUp wake_;  // the poller has something to look at
    std::atomic<bool> isPollWanted_{false};

    platform::Mutex serviceLock_;  // one start or stop at a time; taken first
    PoolJob<Poller> poller_ GUARDED_BY(serviceLock_);

    mutable platform::Mutex lock_;  // taken before the queue's
    bool isInitialised_ GUARDED_BY(lock_) = false;
    POP3RetrTriggers triggers_ GUARDED_BY(lock_);
    RetrievalQueue queue_;
};

}  // namespace ovx
