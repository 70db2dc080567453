#include "retrieval/pop3_retr.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "records/retrieval/pop3_retr_user.h"
#include "retrieval/download/pop3_download.h"
namespace ovx {
namespace {
constexpr std::chrono::milliseconds stopLimit = std::chrono::hours(1);
constexpr std::string_view manualTrigger = "Automatic Retrieval - Manual Trigger";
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
    queue_.resume();
    const std::scoped_lock hold(lock_);
    isInitialised_ = true;
    wake_.set();
    return {};
}

void POP3Retr::requestStop() { queue_.pause(); }

void POP3Retr::deinit() {
    const std::scoped_lock service(serviceLock_);
    endWork();
}

void POP3Retr::endWork() {
    {
        const std::scoped_lock hold(lock_);
        isInitialised_ = false;
    }
    if (poller_) poller_->stop(stopLimit);
    poller_ = {};
    queue_.clear();
    isPollWanted_ = false;
}

bool POP3Retr::isInitialised() const {
    const std::scoped_lock hold(lock_);
    return isInitialised_;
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
    const Status queued = queue_.add(request, {}, *settings().get());
    logOutcome(manualTrigger, request.describe(), queued);
    wake_.set();
    return queued;
}

Status POP3Retr::triggerUserRetrievals(const IPAddress& client, const EmailAddress& account,
                                       const POP3RetrUser& retrievals) {
    if (!isEnabled()) return MessageId::pop3RetrDisabled;
    queue_.forgetOthers(account, retrievals);
    const std::string customer = systems().accounts->customerOf(account.getAddress());
    Status last;
    bool isAnyQueued = false;
    for (const POP3RetrConnection& mailbox : retrievals.connections()) {
        last = queueRequest(client, customer, RetrievalRequest(mailbox, account));
        if (last) isAnyQueued = true;
    }
    return isAnyQueued ? Status() : last;
}

Status POP3Retr::queueRequest(const IPAddress& client, const std::string& customer, RetrievalRequest request) {
    const std::string details = "By IP=" + client.toString() + ", " + request.describe();
    const auto now = settings().get();
    Status queued;
    {
        const std::scoped_lock hold(lock_);
        if (!isInitialised_) return MessageId::pop3RetrDisabled;
        const bool isOff = !request.connection.enabled;
        queued = triggers_.canTrigger(client, customer, *now);
        if (queued && !isOff) queued = queue_.add(std::move(request), customer, *now);
        if (queued || queued.error() == MessageId::pop3RetrBeingProcessed) triggers_.recordTrigger(client, customer);
        if (queued && isOff) return {};
    }
    logOutcome("Add Request To Queue", details, queued);
    wake_.set();
    return queued;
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
        queue_.removeEnded();
        if (isPollWanted_.exchange(false) || platform::steadyNow() - lastPoll >= period) {
            lastPoll = platform::steadyNow();
            if (now->enabled) poll(*now);
        }
        startDownloads();
        if (const std::string news = queue_.takeNews(); !news.empty()) log().logResult("Queue", news, false);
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
        const Status queued = queue_.add(request, {}, settings);
        if (!queued && queued.error() == MessageId::pop3RetrQueueFull)
            ++withoutRoom;
        else
            logOutcome(action, request.describe(), queued);
    }
    if (withoutRoom > 0)
        log().logResult(action, "Unable to add " + uintToString(withoutRoom) + " requests due to queue being full.",
                        false);
}

void POP3Retr::startDownloads() {
    const auto now = settings().get();
    const auto make = [&](const RetrievalRequest& request) {
        return makePoolJob<POP3Download>(POP3Download::Order{.request = request,
                                                             .systems = systems(),
                                                             .neighbours = neighbours_,
                                                             .settings = now,
                                                             .log = log(),
                                                             .stateRoot = baseFolder() + "pop3retr\\",
                                                             .ended = [this] { wake_.set(); }});
    };
    for (const RetrievalRequest& dropped : queue_.startDownloads(*now, make))
        log().logError("Start Download", dropped.describe(), MessageId::notEnoughResources);
}

}  // namespace ovx
