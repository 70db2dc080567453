#pragma once
#include <atomic>
#include <deque>
#include <list>
#include <mutex>
#include <string>
#include <unordered_set>

#include "core/jobs/thread_pool.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "retrieval/download/retrieval_request.h"
#include "retrieval/pop3_retr_triggers.h"
namespace ovx {
class POP3Download;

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
    Traffic getTraffic() const override;
    bool hasQueue() const override { return true; }
    unsigned queuedCount() const override;  // waiting and running

    // None of them waits for the download.
    Status triggerAutomaticRetrievals();                              // all that are enabled
    Status triggerAutomaticRetrieval(const POP3RetrAuto& retrieval);  // enabled or not
    // Each mailbox counts against the daily limits. It fails when all of them were refused.
    Status triggerUserRetrievals(const IPAddress& client, const EmailAddress& account,
                                 const POP3RetrUser& retrievals) override;
    bool isRetrievalEnabled() const override { return isEnabled(); }

protected:
    void settingsChanged() override { wake_.set(); }

private:
    class Poller;
    struct Download {
        PoolJob<POP3Download> job;
        std::atomic<bool> hasEnded{false};
    };
    using Lock = std::unique_lock<std::mutex>;

    bool isAtWork() const { return isEnabled() && isInitialised(); }
    Status queueRequest(const IPAddress& client, RetrievalRequest request);
    // These three need the lock.
    bool hasRoom(const POP3RetrSettings& settings) const { return pending_.size() < settings.maxQueueSize; }
    Status enqueue(RetrievalRequest request, const POP3RetrSettings& settings);
    Status start(RetrievalRequest request);

    void work(const platform::WakeUp& stop);
    void poll(const POP3RetrSettings& settings);
    void startDownloads(const POP3RetrSettings& settings);
    void removeDownloads(bool all);  // else those that have ended
    void endWork();
    void logOutcome(std::string_view action, std::string_view details, const Status& outcome) const;

    const RetrievalNeighbours neighbours_;
    platform::WakeUp wake_;  // the poller has something to look at
    std::atomic<bool> isPollWanted_{false};

    std::mutex serviceLock_;  // one start or stop at a time; taken first
    PoolJob<Poller> poller_;

    mutable std::mutex lock_;  // guards what follows; never held while a job is waited for
    bool isInitialised_ = false, isPaused_ = false;
    std::deque<RetrievalRequest> queue_;
    std::list<Download> running_;
    std::unordered_set<std::string> pending_;  // the remote accounts of both
    POP3RetrTriggers triggers_;
    std::uint64_t bytesIn_ = 0, bytesOut_ = 0;  // of downloads that are over
};

}  // namespace ovx
