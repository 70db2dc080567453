#include "retrieval/pop3_retr.h"

#include <algorithm>

#include "core/text/strings.h"
#include "platform/clock.h"
#include "records/retrieval/pop3_retr_user.h"
#include "retrieval/download/pop3_download.h"
namespace ovx {
namespace {
constexpr std::chrono::milliseconds stopLimit = std::chrono::hours(1);
constexpr std::string_view manualTrigger = "Automatic Retrieval - Manual Trigger";

// The same for two records that are the same remote account.
std::string accountKey(const POP3RetrConnection& mailbox) {
    return toLowerCase(mailbox.host.str() + "\n" + mailbox.user.str()) + "\n" + mailbox.password.str();
}
}  // namespace

class POP3Retr::Poller : public SingleThreadByPool {
public:
    Poller(ThreadPool& pool, POP3Retr& service) : SingleThreadByPool(pool), service_(service) {}

private:
    void run() override { service_.work(stopSignal()); }
    POP3Retr& service_;
};

POP3Retr::POP3Retr(GenSystems& systems, MessageIntake& intake, SpamScoring& scoring,
                   const SettingsOwner<SMTPSettings>& smtp)
    : WithSettings(
          {"pop3retr", retrievalSource, MessageId::pop3RetrSettingsNotLoaded, MessageId::pop3RetrSettingsNotSaved},
          systems),
      neighbours_{intake, scoring, smtp} {}
POP3Retr::~POP3Retr() { deinit(); }

// --- The service

Status POP3Retr::init() {
    const std::scoped_lock service(serviceLock_);
    if (!isEnabled()) {
        endWork();
        return {};
    }
    if (!poller_ || !poller_->isRunning()) {
        poller_ = makePoolJob<Poller>(systems().pool, *this);
        if (!poller_->start()) return MessageId::notEnoughResources;
    }
    const Lock hold(lock_);
    isInitialised_ = true;
    isPaused_ = false;
    wake_.set();
    return {};
}

void POP3Retr::requestStop() {
    const Lock hold(lock_);
    isPaused_ = true;
    for (Download& download : running_) download.job->requestCancel();
}

void POP3Retr::deinit() {
    const std::scoped_lock service(serviceLock_);
    endWork();
}

void POP3Retr::endWork() {
    {
        const Lock hold(lock_);
        isInitialised_ = false;
    }
    requestStop();
    if (poller_) poller_->stop(stopLimit);
    poller_ = {};
    removeDownloads(true);
    const Lock hold(lock_);
    queue_.clear();
    pending_.clear();
    isPollWanted_ = false;
}

bool POP3Retr::isInitialised() const {
    const Lock hold(lock_);
    return isInitialised_;
}

Service::Traffic POP3Retr::getTraffic() const {
    const Lock hold(lock_);
    std::uint64_t in = bytesIn_, out = bytesOut_;
    for (const Download& download : running_) {
        in += download.job->getBytesReceived();
        out += download.job->getBytesSent();
    }
    return {(in + 512) / 1024, (out + 512) / 1024, unsigned(running_.size())};
}

unsigned POP3Retr::queuedCount() const {
    const Lock hold(lock_);
    return unsigned(pending_.size());
}

// --- Requests come in

Status POP3Retr::triggerAutomaticRetrievals() {
    if (!isAtWork()) return MessageId::pop3RetrDisabled;
    log().logResult(manualTrigger, "All", true);
    isPollWanted_ = true;
    wake_.set();
    return {};
}

Status POP3Retr::triggerAutomaticRetrieval(const POP3RetrAuto& retrieval) {
    if (!isAtWork()) return MessageId::pop3RetrDisabled;
    const RetrievalRequest request(retrieval);
    Lock hold(lock_);
    const Status queued = enqueue(request, *settings().get());
    hold.unlock();
    logOutcome(manualTrigger, request.describe(), queued);
    wake_.set();
    return queued;
}

Status POP3Retr::triggerUserRetrievals(const IPAddress& client, const EmailAddress& account,
                                       const POP3RetrUser& retrievals) {
    if (!isEnabled()) return MessageId::pop3RetrDisabled;
    Status last;
    bool isAnyQueued = false;
    for (const POP3RetrConnection& mailbox : retrievals.connections()) {
        last = queueRequest(client, RetrievalRequest(mailbox, account));
        if (last) isAnyQueued = true;
    }
    return isAnyQueued ? Status() : last;
}

Status POP3Retr::queueRequest(const IPAddress& client, RetrievalRequest request) {
    const std::string details = "By IP=" + client.toString() + ", " + request.describe();
    const auto now = settings().get();
    Lock hold(lock_);
    if (!isInitialised_) return MessageId::pop3RetrDisabled;
    Status queued = triggers_.canTrigger(client, *now);
    if (queued && hasRoom(*now)) {
        triggers_.recordTrigger(client);  // whatever follows
        if (!request.connection.enabled) return {};
    }
    if (queued) queued = enqueue(std::move(request), *now);
    hold.unlock();
    logOutcome("Add Request To Queue", details, queued);
    wake_.set();
    return queued;
}

Status POP3Retr::enqueue(RetrievalRequest request, const POP3RetrSettings& settings) {
    if (!hasRoom(settings)) return MessageId::pop3RetrQueueFull;
    if (!pending_.insert(accountKey(request.connection)).second) return MessageId::pop3RetrBeingProcessed;
    queue_.push_back(std::move(request));
    return {};
}

void POP3Retr::logOutcome(std::string_view action, std::string_view details, const Status& outcome) const {
    if (outcome)
        log().logResult(action, details, true);
    else
        log().logError(action, details, outcome);
}

// --- The poller

void POP3Retr::work(const platform::WakeUp& stop) {
    auto lastPoll = platform::steadyNow();
    while (!stop.isSet()) {
        wake_.clear();
        const auto now = settings().get();
        const std::chrono::milliseconds period = std::chrono::minutes(std::max(now->pollFrequencyMins, 1u));
        removeDownloads(false);
        if (isPollWanted_.exchange(false) || platform::steadyNow() - lastPoll >= period) {
            lastPoll = platform::steadyNow();
            if (now->enabled) poll(*now);
        }
        startDownloads(*now);
        const auto left = lastPoll + period - platform::steadyNow();
        (void)platform::waitForAny({&stop, &wake_}, std::max(left, left.zero()));
    }
}

void POP3Retr::poll(const POP3RetrSettings& settings) {
    constexpr std::string_view action = "Auto-Poll Add Request To Queue";
    unsigned withoutRoom = 0;
    for (const POP3RetrAuto& retrieval : settings.retrievals) {
        if (!retrieval.connection.enabled) continue;
        const RetrievalRequest request(retrieval);
        Lock hold(lock_);
        const Status queued = enqueue(request, settings);
        hold.unlock();
        if (!queued && queued.error() == MessageId::pop3RetrQueueFull)
            ++withoutRoom;
        else
            logOutcome(action, request.describe(), queued);
    }
    if (withoutRoom > 0)
        log().logResult(action, "Unable to add " + uintToString(withoutRoom) + " requests due to queue being full.",
                        false);
}

void POP3Retr::startDownloads(const POP3RetrSettings& settings) {
    constexpr std::string_view action = "Start Download";
    for (;;) {
        Lock hold(lock_);
        if (isPaused_ || queue_.empty() || running_.size() >= std::max(settings.maxConnections, 1u)) return;
        const std::string details = queue_.front().describe();
        hold.unlock();
        log().logResult(action, details, true);  // before the download's own lines
        hold.lock();
        if (isPaused_) return;
        const Status started = start(std::move(queue_.front()));
        queue_.pop_front();
        hold.unlock();
        if (!started) log().logError(action, details, started);
    }
}

Status POP3Retr::start(RetrievalRequest request) {
    Download& download = running_.emplace_back();
    const auto ended = [this, &download] {
        download.hasEnded = true;
        wake_.set();
    };
    download.job = makePoolJob<POP3Download>(POP3Download::Order{.request = std::move(request),
                                                                 .systems = systems(),
                                                                 .neighbours = neighbours_,
                                                                 .settings = settings().get(),
                                                                 .log = log(),
                                                                 .stateRoot = baseFolder() + "pop3retr\\",
                                                                 .ended = ended});
    if (download.job->start()) return {};
    ended();
    return MessageId::notEnoughResources;
}

// Only one thread at a time changes the list, so it may walk it without the lock.
void POP3Retr::removeDownloads(bool all) {
    for (auto download = running_.begin(); download != running_.end();) {
        if (!all && !download->hasEnded) {
            ++download;
            continue;
        }
        download->job->stop(stopLimit);
        std::list<Download> over;  // goes after the lock
        const Lock hold(lock_);
        bytesIn_ += download->job->getBytesReceived();
        bytesOut_ += download->job->getBytesSent();
        pending_.erase(accountKey(download->job->mailbox()));
        over.splice(over.end(), running_, download++);
    }
}

}  // namespace ovx
