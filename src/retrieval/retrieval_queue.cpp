#include "retrieval/retrieval_queue.h"

#include <algorithm>

#include "core/text/strings.h"
#include "retrieval/download/pop3_download.h"
namespace ovx {
namespace {
// The same for two records that are the same remote account.
std::string accountKey(const POP3RetrConnection& mailbox) {
    return toLowerCase(mailbox.host.str() + "\n" + mailbox.user.str()) + "\n" + mailbox.password.str();
}
}  // namespace

unsigned RetrievalQueue::size() const {
    const std::scoped_lock hold(lock_);
    return unsigned(pending_.size());
}

Status RetrievalQueue::add(RetrievalRequest request, const POP3RetrSettings& settings) {
    const std::scoped_lock hold(lock_);
    if (pending_.size() >= settings.maxQueueSize) return MessageId::pop3RetrQueueFull;
    if (!pending_.insert(accountKey(request.connection)).second) return MessageId::pop3RetrBeingProcessed;
    waiting_.push_back(std::move(request));
    return {};
}

Service::Traffic RetrievalQueue::getTraffic() const {
    const std::scoped_lock hold(lock_);
    std::uint64_t in = bytesIn_, out = bytesOut_;
    for (const Download& download : running_) {
        in += download->getBytesReceived();
        out += download->getBytesSent();
    }
    return {(in + 512) / 1024, (out + 512) / 1024, unsigned(running_.size())};
}

std::vector<RetrievalRequest> RetrievalQueue::startDownloads(
    const POP3RetrSettings& settings, const std::function<Download(const RetrievalRequest&)>& make) {
    std::vector<RetrievalRequest> dropped;
    const unsigned most = std::max(settings.maxConnections, 1u);
    const std::scoped_lock hold(lock_);
    for (auto next = waiting_.begin(); !isPaused_ && next != waiting_.end() && running_.size() < most;) {
        if (!mayStart(next->user, most)) {
            ++next;
            continue;
        }
        Download download = make(*next);
        if (download->start()) {
            running_.push_back(std::move(download));
        } else {
            settle(download);
            dropped.push_back(std::move(*next));
        }
        next = waiting_.erase(next);
    }
    return dropped;
}

// Retrievals for a whole domain are the administrator's, who knows how many he has.
bool RetrievalQueue::mayStart(const EmailAddress& user, unsigned most) const {
    const auto own = std::ranges::count_if(running_, [&](const auto& one) { return one->user().isSameAddress(user); });
    return user.getAddress().empty() || own < std::max(most / 4, 1u);
}

void RetrievalQueue::removeEnded() {
    std::list<Download> ended;  // goes after the lock
    const std::scoped_lock hold(lock_);
    for (auto next = running_.begin(); next != running_.end();) {
        const auto download = next++;
        if (!(*download)->hasEnded()) continue;
        settle(*download);
        ended.splice(ended.end(), running_, download);
    }
}

void RetrievalQueue::settle(const Download& download) {
    bytesIn_ += download->getBytesReceived();
    bytesOut_ += download->getBytesSent();
    pending_.erase(accountKey(download->mailbox()));
}

void RetrievalQueue::pause() {
    const std::scoped_lock hold(lock_);
    isPaused_ = true;
    for (const Download& download : running_) download->requestCancel();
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
        stopped.swap(running_);
    }
    for (const Download& download : stopped) download->stop(std::chrono::hours(1));
    const std::scoped_lock hold(lock_);
    for (const Download& download : stopped) settle(download);
    waiting_.clear();
    pending_.clear();
}

}  // namespace ovx
