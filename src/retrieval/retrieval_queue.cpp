#include "retrieval/retrieval_queue.h"

#include <algorithm>
#include <utility>

#include "core/text/strings.h"
#include "platform/clock.h"
#include "retrieval/download/pop3_download.h"
namespace ovx {
namespace {
std::string mailboxKey(const POP3RetrConnection& mailbox) {
    return toLowerCase(mailbox.host.str() + "\n" + mailbox.user.str()) + "\n" + mailbox.password.str();
}
// What is fetched for a user begins with it; for whole domains it is the server itself.
std::string userKey(const EmailAddress& user) { return toLowerCase(user.getAddress()) + "\n"; }
// Another port or other TLS may be the cure, so nothing is known of that.
std::string failureKey(const EmailAddress& user, const POP3RetrConnection& mailbox) {
    return userKey(user) + mailboxKey(mailbox) + "\n" + uintToString(unsigned(mailbox.port)) +
           (mailbox.useSSL ? "s" : "") + (mailbox.requireSSL ? "r" : "");
}
// Each retrieval for a whole domain counts for itself: the administrator knows how many he has.
std::string holderOf(const RetrievalRequest& request) {
    return request.automatic ? request.connection.user.str() + " at " + request.connection.host.str()
                             : toLowerCase(request.user.getAddress());
}
}  // namespace

RetrievalQueue::Entry::Entry(RetrievalQueue& queue, RetrievalRequest wanted, SharedPlaces::Holder owner)
    : all(queue), request(std::move(wanted)), holder(std::move(owner)), mailbox(mailboxKey(request.connection)) {}

unsigned RetrievalQueue::size() const {
    const std::scoped_lock hold(lock_);
    return unsigned(entries_.size());
}

Status RetrievalQueue::add(RetrievalRequest request, const std::string& customer, const POP3RetrSettings& settings) {
    const std::scoped_lock hold(lock_);
    const SharedPlaces::Holder holder{holderOf(request), customer};
    places_.setSize(settings.maxQueueSize);
    const std::string key = userKey(request.user) + mailboxKey(request.connection);
    const auto [known, isNew] = entries_.try_emplace(key, *this, std::move(request), holder);
    if (!isNew) return places_.isFull() ? MessageId::pop3RetrQueueFull : MessageId::pop3RetrBeingProcessed;
    const SharedPlaces::Answer answer = places_.enter(known->second, holder);
    if (!answer.news.empty()) news_ = answer.news;
    if (answer)
        waiting_[known->second.number = ++last_] = &known->second;
    else
        entries_.erase(known);
    return answer ? Status() : MessageId::pop3RetrQueueFull;
}

void RetrievalQueue::forgetOthers(const EmailAddress& user, const POP3RetrUser& list) {
    std::vector<std::string> his;
    for (const POP3RetrConnection& mailbox : list.connections())
        if (mailbox.enabled) his.push_back(mailboxKey(mailbox));
    const std::string own = userKey(user);
    const std::scoped_lock hold(lock_);
    for (auto next = entries_.lower_bound(own); next != entries_.end() && next->first.starts_with(own);) {
        Entry& entry = next++->second;
        if (!entry.download && std::ranges::find(his, entry.mailbox) == his.end()) remove(entry);
    }
}

RetrievalTrigger::Condition RetrievalQueue::conditionOf(const EmailAddress& user,
                                                        const POP3RetrConnection& mailbox) const {
    const std::scoped_lock hold(lock_);
    if (entries_.contains(userKey(user) + mailboxKey(mailbox))) return {true, false, ""};
    const auto known = failures_.find(failureKey(user, mailbox));
    if (known == failures_.end()) return {};
    const Failure& failure = known->second;
    const bool isToRest = failure.refusedLogins > 1 && platform::steadyNow() - failure.at < std::chrono::minutes(15);
    return {false, isToRest, failure.why};
}

std::string RetrievalQueue::takeNews() {
    const std::scoped_lock hold(lock_);
    return std::exchange(news_, {});
}

Service::Traffic RetrievalQueue::getTraffic() const {
    const std::scoped_lock hold(lock_);
    std::uint64_t in = bytesIn_, out = bytesOut_;
    for (const Entry* entry : running_) {
        in += entry->download->getBytesReceived();
        out += entry->download->getBytesSent();
    }
    return {(in + 512) / 1024, (out + 512) / 1024, unsigned(running_.size())};
}

std::vector<RetrievalRequest> RetrievalQueue::startDownloads(
    const POP3RetrSettings& settings, const std::function<Download(const RetrievalRequest&)>& make) {
    std::vector<RetrievalRequest> dropped;
    const unsigned most = std::max(settings.maxConnections, 1u);
    const std::scoped_lock hold(lock_);
    while (!isPaused_ && running_.size() < most) {
        const auto next = waiting_.upper_bound(tried_);
        if (next == waiting_.end()) break;
        Entry& entry = *next->second;
        tried_ = next->first;
        if (!mayStart(entry, most)) continue;
        entry.download = make(entry.request);
        running_.push_back(&entry);
        waiting_.erase(next);
        if (entry.download->start()) continue;
        dropped.push_back(entry.request);
        (void)end(entry);
    }
    return dropped;
}

bool RetrievalQueue::mayStart(const Entry& entry, unsigned most) const {
    const auto count = [&](auto&& isOne) NEEDS_LOCK(lock_) { return std::ranges::count_if(running_, isOne); };
    const std::string& customer = entry.holder.customer;
    return count([&](const Entry* one) { return one->mailbox == entry.mailbox; }) == 0 &&
           count([&](const Entry* one) { return one->holder.who == entry.holder.who; }) < std::max(most / 4, 1u) &&
           (customer.empty() ||
            count([&](const Entry* one) { return one->holder.customer == customer; }) < most - most / 4);
}

void RetrievalQueue::removeEnded() {
    std::list<Download> ended;  // goes after the lock
    const std::scoped_lock hold(lock_);
    for (auto next = running_.begin(); next != running_.end();) {
        Entry& entry = **next++;
        if (!entry.download->hasEnded()) continue;
        if (!isPaused_) noteOutcome(entry);  // else it was told to end
        ended.push_back(end(entry));
    }
    if (!ended.empty()) tried_ = 0;
}

void RetrievalQueue::noteOutcome(const Entry& entry) {
    const auto now = platform::steadyNow();
    std::erase_if(failures_, [&](const auto& one) { return now - one.second.at > std::chrono::days(1); });
    const std::string key = failureKey(entry.request.user, entry.request.connection);
    const std::string why(truncateString(entry.download->whyFailed(), 300));
    if (why.empty()) return void(failures_.erase(key));
    Failure& failure = failures_[key];
    failure = {why, entry.download->wasLoginRefused() ? failure.refusedLogins + 1 : 0, now};
}

RetrievalQueue::Download RetrievalQueue::end(Entry& entry) {
    bytesIn_ += entry.download->getBytesReceived();
    bytesOut_ += entry.download->getBytesSent();
    running_.remove(&entry);
    Download over = std::move(entry.download);
    remove(entry);
    return over;
}

// Who had it may ask for that remote account again.
void RetrievalQueue::remove(Entry& entry) {
    places_.leave(entry);
    waiting_.erase(entry.number);
    entries_.erase(userKey(entry.request.user) + entry.mailbox);
}

void RetrievalQueue::pause() {
    const std::scoped_lock hold(lock_);
    isPaused_ = true;
    for (const Entry* entry : running_) entry->download->requestCancel();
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
        while (!running_.empty()) stopped.push_back(end(*running_.front()));
    }
    for (const Download& download : stopped) download->stop(std::chrono::hours(1));
    const std::scoped_lock hold(lock_);
    while (!entries_.empty()) remove(entries_.begin()->second);
}

}  // namespace ovx
