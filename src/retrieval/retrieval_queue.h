#pragma once
#include <functional>
#include <list>
#include <map>
#include <string>
#include <vector>

#include "core/jobs/shared_places.h"
#include "core/jobs/thread_pool.h"
#include "platform/mutex.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "records/retrieval/pop3_retr_user.h"
#include "retrieval/download/retrieval_request.h"
namespace ovx {
class POP3Download;

// The remote mailboxes that wait to be fetched, and the downloads of those that are being fetched. Nobody has a remote
// account in it twice. Where several have the same one it is fetched for one after the other, and none of them learns
// of that: it would tell him that he has guessed its password. A user has a quarter of the connections at most, and a
// customer three. When it is full, whoever has by far the most gives up what came last. Any thread may call it.
class RetrievalQueue {
public:
    using Download = PoolJob<POP3Download>;

    unsigned size() const;  // waiting and running
    // `customer` is whose the user is; see `Registry::customerOf`.
    Status add(RetrievalRequest request, const std::string& customer, const POP3RetrSettings& settings);
    void forgetOthers(const EmailAddress& user, const POP3RetrUser& list);  // that wait for him: he has changed them
    RetrievalTrigger::Condition conditionOf(const EmailAddress& user, const POP3RetrConnection& mailbox) const;
    std::string takeNews();               // for the log: who had to give way
    Service::Traffic getTraffic() const;  // of all downloads since it was made

    // Starts what waits, as far as the number of connections allows. Answers what got no thread, and drops it.
    std::vector<RetrievalRequest> startDownloads(const POP3RetrSettings& settings,
                                                 const std::function<Download(const RetrievalRequest&)>& make);
    void removeEnded();

    void pause();  // asks all downloads to end; what waits stays, and may start after `resume`
    void resume();
    void clear();  // pauses, waits for the downloads, and forgets what waits

private:
    struct Entry final : SharedPlaces::Guest {
        Entry(RetrievalQueue& queue, RetrievalRequest wanted, SharedPlaces::Holder owner);
        SharedPlaces::Time idleSince() const override {
            return download ? SharedPlaces::cannotGo : SharedPlaces::atWork;  // whoever waits has his turn coming
        }
        void giveWay() override NEEDS_LOCK(all.lock_) { all.remove(*this); }

        RetrievalQueue& all;
        const RetrievalRequest request;
        const SharedPlaces::Holder holder;
        const std::string mailbox;  // the same for two that are the same remote account
        std::uint64_t number = 0;   // among those that wait
        Download download;          // null while it waits
    };

    struct Failure {
        std::string why;
        unsigned refusedLogins = 0;  // one after the other
        std::chrono::milliseconds at{};
    };

    bool mayStart(const Entry& entry, unsigned most) const NEEDS_LOCK(lock_);
    void noteOutcome(const Entry& entry) NEEDS_LOCK(lock_);
    Download end(Entry& entry) NEEDS_LOCK(lock_);  // removes it, and leaves its download to the caller
    void remove(Entry& entry) NEEDS_LOCK(lock_);

    mutable platform::Mutex lock_;  // never held while a job is waited for
    bool isPaused_ GUARDED_BY(lock_) = false;
    std::map<std::string, Entry> entries_ GUARDED_BY(lock_);     // by who has them, and the remote account
    std::map<std::string, Failure> failures_ GUARDED_BY(lock_);  // of the last day, where the last download has failed
    std::map<std::uint64_t, Entry*> waiting_ GUARDED_BY(lock_);
    std::uint64_t last_ GUARDED_BY(lock_) = 0;   // of their numbers
    std::uint64_t tried_ GUARDED_BY(lock_) = 0;  // up to this one they wait for a download to end
    std::list<Entry*> running_ GUARDED_BY(lock_);
    SharedPlaces places_ GUARDED_BY(lock_);
    std::string news_ GUARDED_BY(lock_);
    std::uint64_t bytesIn_ GUARDED_BY(lock_) = 0;  // of downloads that are over
    std::uint64_t bytesOut_ GUARDED_BY(lock_) = 0;
};

}  // namespace ovx
