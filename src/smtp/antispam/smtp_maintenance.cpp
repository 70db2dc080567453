#include "smtp/antispam/smtp_maintenance.h"

#include <algorithm>

#include "smtp/antispam/bayes_learning.h"
namespace ovx {

SMTPMaintenance::SMTPMaintenance(GenSystems& systems, const SettingsStoreIni<SMTPSettings>& settings,
                                 AntiSpamStores& stores, Logging log)
    : SingleThreadByPool(systems.pool), systems_(systems), settings_(settings), stores_(stores), log_(std::move(log)) {}

bool SMTPMaintenance::ensureRunning() {
    if (shouldStop()) stop(std::chrono::minutes(1));
    if (isRunning()) return true;
    nextSave_.set();
    nextExpiry_.set();
    schedule_ = LearningSchedule(DateTime::now());
    accept(true);
    if (start()) return true;
    accept(false);
    return false;
}

void SMTPMaintenance::accept(bool requests) {
    std::scoped_lock hold(lock_);
    accepting_ = requests;
    if (!requests) request_.reset();
}

void SMTPMaintenance::run() {
    while (!shouldStop()) {
        work_.clear();
        const auto settings = settings_.get();
        if (const auto source = beginRequest()) {
            perform(*source, *settings);
            end();
        } else if (!beginDueWork()) {
            platform::waitForAny({&stopSignal(), &work_});
        } else {
            const bool isComplete = stores_.load(*settings);
            const bool worked = doWhatIsDue(*settings);
            end();
            auto next = std::min({nextSave_.remaining(), nextExpiry_.remaining(), schedule_.timeLeft(DateTime::now())});
            if (!isComplete) next = std::min<std::chrono::milliseconds>(next, unreadablePeriod);
            if (!worked) platform::waitForAny({&stopSignal(), &work_}, next);
        }
    }
    accept(false);
}

// --- What is asked for

Status SMTPMaintenance::takesRequest(BayesLearnSource::Action action) const {
    if (suspended_) return MessageId::bayesianBusy;
    const bool canDo = stores_.bayes.isLoaded() || action == BayesLearnSource::Action::reset;
    if (!accepting_ || !settings_.get()->spam.useBayes || !canDo) return MessageId::bayesianNotActive;
    return request_ ? Status(MessageId::bayesianBusy) : Status();
}

Status SMTPMaintenance::canQueue() const {
    std::scoped_lock hold(lock_);
    return takesRequest(BayesLearnSource::Action::learnFromUsers);
}

Result<std::uint32_t> SMTPMaintenance::queue(const BayesLearnSource& source, std::shared_ptr<BayesFailures> failures) {
    std::scoped_lock hold(lock_);
    if (const Status taken = takesRequest(source.action); !taken) return taken;
    if (++lastNumber_ == 0) ++lastNumber_;
    request_ = Request{lastNumber_, source, std::move(failures)};
    work_.set();
    return lastNumber_;
}

void SMTPMaintenance::cancel(std::uint32_t number) {
    std::scoped_lock hold(lock_);
    if (request_ && request_->number == number) request_->cancelled = true;
}

std::optional<BayesLearnSource> SMTPMaintenance::beginRequest() {
    std::scoped_lock hold(lock_);
    if (!request_) return {};
    if (suspended_ || request_->cancelled) {
        request_.reset();
        return {};
    }
    working_ = request_->begun = true;
    return request_->source;
}

void SMTPMaintenance::perform(const BayesLearnSource& source, const SMTPSettings& settings) {
    using Action = BayesLearnSource::Action;
    switch (source.action) {
        case Action::save: return saveBayes(Origin::manual);
        case Action::reset: return learning(settings).reset();
        case Action::removeExpiredTokens: return expireBayes(Origin::manual);
        case Action::learnSpam: return learning(settings).learnManually(true, source);
        case Action::learnNonSpam: return learning(settings).learnManually(false, source);
        case Action::learnFromUsers: return learning(settings).learnFromUsers();
    }
}

BayesLearning SMTPMaintenance::learning(const SMTPSettings& settings) {
    return BayesLearning(*systems_.accounts, stores_, settings.spam, findJunkFolder_(), log_,
                         {[this] { return isCancelled(); }, [this](std::string a) { showAction(std::move(a)); },
                          [this](const std::string& details, const Status& status) { tellFailure(details, status); }});
}

// --- What is due

// False when nothing was.
bool SMTPMaintenance::doWhatIsDue(const SMTPSettings& settings) {
    const AntiSpamStores::Use use(settings);
    const DateTime now = DateTime::now();
    schedule_.follow(settings.spam, now);
    if (schedule_.isDue(now)) {
        if (use.bayes && stores_.bayes.isLoaded()) learning(settings).learnFromUsers();
        schedule_.setDone(DateTime::now());
        nextSave_.set();
    } else if (nextSave_.isExpired()) {
        nextSave_.set();
        if (use.bayes) saveBayes(Origin::automatic);
        if (use.greyList) stores_.saveGreyList(Origin::automatic);
        if (use.spamTrap) stores_.saveSpamTrap(Origin::automatic, settings);
    } else if (nextExpiry_.isExpired()) {
        nextExpiry_.set();
        if (use.bayes) expireBayes(Origin::automatic);
        if (use.greyList) stores_.expireGreyList(Origin::automatic);
    } else {
        return false;
    }
    return true;
}

void SMTPMaintenance::saveBayes(Origin origin) {
    showAction("Saving database...");
    stores_.saveBayes(origin);
}

void SMTPMaintenance::expireBayes(Origin origin) {
    showAction("Removing expired...");
    if (stores_.expireBayes(origin)) saveBayes(origin);
}

// --- What others may know

bool SMTPMaintenance::beginDueWork() {
    std::scoped_lock hold(lock_);
    working_ = !suspended_;
    return working_;
}

void SMTPMaintenance::end() {
    std::scoped_lock hold(lock_);
    if (request_ && request_->begun) request_.reset();
    working_ = false;
    action_.clear();
    ended_.notify_all();
}

bool SMTPMaintenance::isCancelled() const {
    std::scoped_lock hold(lock_);
    return shouldStop() || suspended_ || isRequestCancelled();
}

void SMTPMaintenance::showAction(std::string action) {
    std::scoped_lock hold(lock_);
    action_ = std::move(action);
}

void SMTPMaintenance::tellFailure(const std::string& details, const Status& status) {
    std::scoped_lock hold(lock_);
    if (request_ && request_->begun && request_->failures) request_->failures->add(details, status);
}

bool SMTPMaintenance::isBusy() const {
    std::scoped_lock hold(lock_);
    return request_ || !action_.empty();
}

std::string SMTPMaintenance::actionText() const {
    std::scoped_lock hold(lock_);
    return isRequestCancelled() ? "Cancelling current action..." : action_;
}

void SMTPMaintenance::suspend() {
    std::unique_lock hold(lock_);
    suspended_ = true;
    work_.set();
    while (working_) ended_.wait(hold);
}

void SMTPMaintenance::resume() {
    std::scoped_lock hold(lock_);
    suspended_ = false;
    work_.set();
}

}  // namespace ovx
