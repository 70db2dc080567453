#include "retrieval/retrieval_queue.h"

#include <algorithm>
#include <utility>

#include "core/text/strings.h"
#include "retrieval/download/pop3_download.h"
namespace ovx {
namespace {
// The same for two records that are the same remote account.
std::string accountKey(const POP3RetrConnection& mailbox) {
    return toLowerCase(mailbox.host.str() + "\n" + mailbox.user.str()) + "\n" + mailbox.password.str();
}
// The same for two requests of one user for the same remote account, and for two of the server itself.
std::string requestKey(const RetrievalRequest& request) {
    return toLowerCase(request.user.getAddress()) + "\n" + accountKey(request.connection);
}
// The users of a domain hold their places together, since its administrator can make any number of them. Each retrieval
// for a whole domain is the server's own.
std::string holderOf(const RetrievalRequest& request) {
    return request.automatic ? request.connection.user.str() + " at " + request.connection.host.str()
                             : toLowerCase(joinAddress({}, request.user.getDomain()));
}
}  // namespace

RetrievalQueue::Entry::Entry(RetrievalRequest wanted) : request(std::move(wanted)) {}

unsigned RetrievalQueue::size() const {
    const std::scoped_lock hold(lock_);
    return unsigned(entries_.size());
}

Status RetrievalQueue::add(RetrievalRequest request, const POP3RetrSettings& settings) {
    const std::scoped_lock hold(lock_);
    const std::string account = requestKey(request), holder = holderOf(request);
    places_.setLimits({.all = settings.maxQueueSize});
    if (accounts_.contains(account))
        return places_.isFull() ? MessageId::pop3RetrQueueFull : MessageId::pop3RetrBeingProcessed;
    const SharedPlaces::Answer answer = places_.enter(entries_.emplace_back(std::move(request)), holder);
    if (!answer.news.empty()) news_ = answer.news;
    if (!answer) {
        entries_.pop_back();
        return MessageId::pop3RetrQueueFull;
    }
    accounts_.insert(account);
    for (auto entry = entries_.begin(); entry != entries_.end();)
        entry = entry->hasLeft ? remove(entry) : std::next(entry);
    return {};
}

void RetrievalQueue::forgetOthers(const EmailAddress& user, const POP3RetrUser& list) {
    std::unordered_set<std::string> his;
    for (const POP3RetrConnection& mailbox : list.connections())
        if (mailbox.enabled) his.insert(accountKey(mailbox));
    const std::scoped_lock hold(lock_);
    for (auto entry = entries_.begin(); entry != entries_.end();) {
        const auto& [connection, automatic, owner] = entry->request;
        const bool isOld = !entry->download && !automatic && owner.isSameAddress(user);
        entry = isOld && !his.contains(accountKey(connection)) ? remove(entry) : std::next(entry);
    }
}

std::string RetrievalQueue::takeNews() {
    const std::scoped_lock hold(lock_);
    return std::exchange(news_, {});
}

Service::Traffic RetrievalQueue::getTraffic() const {
    const std::scoped_lock hold(lock_);
    std::uint64_t in = bytesIn_, out = bytesOut_;
    for (const Entry& entry : entries_) {
        if (!entry.download) continue;
        in += entry.download->getBytesReceived();
        out += entry.download->getBytesSent();
    }
    return {(in + 512) / 1024, (out + 512) / 1024, countRunning()};
}

std::vector<RetrievalRequest> RetrievalQueue::startDownloads(
    const POP3RetrSettings& settings, const std::function<Download(const RetrievalRequest&)>& make) {
    std::vector<RetrievalRequest> dropped;
    const unsigned most = std::max(settings.maxConnections, 1u);
    const std::scoped_lock hold(lock_);
    for (auto next = entries_.begin(); !isPaused_ && next != entries_.end() && countRunning() < most;) {
        const auto entry = next++;
        if (entry->download || !mayStart(entry->request, most)) continue;
        Download download = make(entry->request);
        if (download->start()) {
            entry->download = std::move(download);
        } else {
            settle(download);
            dropped.push_back(entry->request);
            remove(entry);
        }
    }
    return dropped;
}

// Retrievals for a whole domain are the administrator's, who knows how many he has.
bool RetrievalQueue::mayStart(const RetrievalRequest& request, unsigned most) const {
    const EmailAddress& user = request.user;
    const auto count = [&](auto&& isOne) NEEDS_LOCK(lock_) {
        return std::ranges::count_if(entries_,
                                     [&](const Entry& one) { return one.download && isOne(one.request.user); });
    };
    const auto isHis = [&](const EmailAddress& one) { return one.isSameAddress(user); };
    const auto isOfDomain = [&](const EmailAddress& one) { return one.hasDomain(user.getDomain()); };
    const auto isSameMailbox = [key = accountKey(request.connection)](const Entry& one) {
        return one.download && accountKey(one.request.connection) == key;
    };
    if (std::ranges::any_of(entries_, isSameMailbox)) return false;
    return user.empty() || (count(isHis) < std::max(most / 4, 1u) && count(isOfDomain) < most - most / 4);
}
unsigned RetrievalQueue::countRunning() const {
    return unsigned(std::ranges::count_if(entries_, [](const Entry& entry) { return bool(entry.download); }));
}

void RetrievalQueue::removeEnded() {
    std::list<Download> ended;  // goes after the lock
    const std::scoped_lock hold(lock_);
    for (auto next = entries_.begin(); next != entries_.end();) {
        const auto entry = next++;
        if (!entry->download || !entry->download->hasEnded()) continue;
        settle(entry->download);
        ended.push_back(std::move(entry->download));
        remove(entry);
    }
}

void RetrievalQueue::settle(const Download& download) {
    bytesIn_ += download->getBytesReceived();
    bytesOut_ += download->getBytesSent();
}

// Who had it may ask for that remote account again.
RetrievalQueue::Entries::iterator RetrievalQueue::remove(Entries::iterator entry) {
    places_.leave(*entry);
    accounts_.erase(requestKey(entry->request));
    return entries_.erase(entry);
}

void RetrievalQueue::pause() {
    const std::scoped_lock hold(lock_);
    isPaused_ = true;
    for (const Entry& entry : entries_)
        if (entry.download) entry.download->requestCancel();
}

void RetrievalQueue::resume() {
    const std::scoped_lock hold(lock_);
    isPaused_ = false;
}

void RetrievalQueue::clear() {
    pause();
    std::list<Download> stopped;
    {
        const std::scoped_lock hold(lock_);
        for (Entry& entry : entries_)
            if (entry.download) stopped.push_back(std::move(entry.download));
    }
    for (const Download& download : stopped) download->stop(std::chrono::hours(1));
    const std::scoped_lock hold(lock_);
    for (const Download& download : stopped) settle(download);
    while (!entries_.empty()) remove(entries_.begin());
}

}  // namespace ovx
