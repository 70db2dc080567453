#pragma once
#include <deque>
#include <functional>
#include <list>
#include <string>
#include <unordered_set>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "platform/mutex.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "retrieval/download/retrieval_request.h"
namespace ovx {
class POP3Download;

// The remote mailboxes that wait to be fetched, and the downloads of those that are being fetched. No remote account is
// in it twice. A user has a quarter of the connections at most. Any thread may call it.
class RetrievalQueue {
public:
    using Download = PoolJob<POP3Download>;

    unsigned size() const;  // waiting and running
    bool hasRoom(const POP3RetrSettings& settings) const { return size() < settings.maxQueueSize; }
    Status add(RetrievalRequest request, const POP3RetrSettings& settings);
    Service::Traffic getTraffic() const;  // of all downloads since it was made

    // Starts what waits, as far as the number of connections allows. Answers what got no thread, and drops it.
    std::vector<RetrievalRequest> startDownloads(const POP3RetrSettings& settings,
                                                 const std::function<Download(const RetrievalRequest&)>& make);
    void removeEnded();

    void pause();  // asks all downloads to end; what waits stays, and may start after `resume`
    void resume();
    void clear();  // pauses, waits for the downloads, and forgets what waits

private:
    bool mayStart(const EmailAddress& user, unsigned most) const NEEDS_LOCK(lock_);
    void settle(const Download& download) NEEDS_LOCK(lock_);  // it is over, and its account may come again

    mutable platform::Mutex lock_;  // never held while a job is waited for
    bool isPaused_ GUARDED_BY(lock_) = false;
    std::deque<RetrievalRequest> waiting_ GUARDED_BY(lock_);
    std::list<Download> running_ GUARDED_BY(lock_);
    std::unordered_set<std::string> pending_ GUARDED_BY(lock_);  // the remote accounts of both
    std::uint64_t bytesIn_ GUARDED_BY(lock_) = 0;                // of downloads that are over
    std::uint64_t bytesOut_ GUARDED_BY(lock_) = 0;
};

}  // namespace ovx
