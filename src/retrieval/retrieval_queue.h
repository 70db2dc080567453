#pragma once
#include <functional>
#include <list>
#include <string>
#include <unordered_set>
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
// of that: it would tell him that he has guessed its password. A user has a quarter of the connections at most, and the
// users of a domain three. When it is full, the domain with by far the most gives up what waits longest. Any thread may
// call it.
class RetrievalQueue {
public:
    using Download = PoolJob<POP3Download>;

    unsigned size() const;  // waiting and running
    Status add(RetrievalRequest request, const POP3RetrSettings& settings);
    void forgetOthers(const EmailAddress& user, const POP3RetrUser& list);  // that wait for him: he has changed them
    std::string takeNews();                                                 // for the log: who had to give way
    Service::Traffic getTraffic() const;                                    // of all downloads since it was made

    // Starts what waits, as far as the number of connections allows. Answers what got no thread, and drops it.
    std::vector<RetrievalRequest> startDownloads(const POP3RetrSettings& settings,
                                                 const std::function<Download(const RetrievalRequest&)>& make);
    void removeEnded();

    void pause();  // asks all downloads to end; what waits stays, and may start after `resume`
    void resume();
    void clear();  // pauses, waits for the downloads, and forgets what waits

private:
    struct Entry final : SharedPlaces::Guest {
        explicit Entry(RetrievalRequest wanted);
        SharedPlaces::Time idleSince() const override {
            return download ? SharedPlaces::cannotGo : SharedPlaces::atWork;  // whoever waits has his turn coming
        }
        void giveWay() override { hasLeft = true; }

        const RetrievalRequest request;
        Download download;  // null while it waits
        bool hasLeft = false;
    };
    using Entries = std::list<Entry>;

    bool mayStart(const RetrievalRequest& request, unsigned most) const NEEDS_LOCK(lock_);
    unsigned countRunning() const NEEDS_LOCK(lock_);
    void settle(const Download& download) NEEDS_LOCK(lock_);  // it is over
    Entries::iterator remove(Entries::iterator entry) NEEDS_LOCK(lock_);

    mutable platform::Mutex lock_;  // never held while a job is waited for
    bool isPaused_ GUARDED_BY(lock_) = false;
    Entries entries_ GUARDED_BY(lock_);  // in their order
    SharedPlaces places_ GUARDED_BY(lock_);
    std::unordered_set<std::string> accounts_ GUARDED_BY(lock_);  // the remote ones, by who has them
    std::string news_ GUARDED_BY(lock_);
    std::uint64_t bytesIn_ GUARDED_BY(lock_) = 0;  // of downloads that are over
    std::uint64_t bytesOut_ GUARDED_BY(lock_) = 0;
};

}  // namespace ovx
