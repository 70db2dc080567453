#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "core/jobs/thread_pool.h"
#include "core/logs/logging.h"
#include "core/result.h"
#include "core/time/timed_event.h"
#include "platform/mutex.h"
#include "records/smtp/bayes_learn_source.h"
#include "service/gen_systems.h"
#include "smtp/antispam/anti_spam_stores.h"
#include "smtp/antispam/learning_schedule.h"
#include "smtp/bayes_failures.h"
namespace ovx {
class BayesLearning;

// The SMTP service's job in the background: does what administrators ask of the Bayesian filter, teaches it from the
// users' folders, and saves and tidies up the anti-spam databases. It sleeps until one of these is due. All that is
// public may be called from any thread.
class SMTPMaintenance : public SingleThreadByPool {
public:
    SMTPMaintenance(GenSystems& systems, const SettingsStoreIni<SMTPSettings>& settings, AntiSpamStores& stores,
                    Logging log);

    void setJunkFolder(std::function<std::string()> find) { findJunkFolder_ = std::move(find); }
    [[nodiscard]] bool ensureRunning();  // also when it was asked to stop
    void settingsChanged() { work_.set(); }

    Status canQueue() const;  // something to learn
    Result<std::uint32_t> queue(const BayesLearnSource& source,
                                std::shared_ptr<BayesFailures> failures);  // the request's number
    void cancel(std::uint32_t number);
    bool isBusy() const;
    std::string actionText() const;  // empty when it does nothing

    // Until `resume` nothing is done, asked for or not.
    void suspend();  // returns when what ran has ended
    void resume();

private:
    using Origin = AntiSpamStores::Origin;
    struct Request {
        std::uint32_t number;
        BayesLearnSource source;
        std::shared_ptr<BayesFailures> failures;  // may be null
        bool begun = false, cancelled = false;
    };
    void run() override;
    void accept(bool requests);
    Status takesRequest(BayesLearnSource::Action action) const NEEDS_LOCK(lock_);
    std::optional<BayesLearnSource> beginRequest();
    bool beginDueWork();  // false while it is suspended
    void end();
    bool isCancelled() const;
    bool isRequestCancelled() const NEEDS_LOCK(lock_) { return request_ && request_->begun && request_->cancelled; }
    void showAction(std::string action);
    void tellFailure(const std::string& details, const Status& status);

    void perform(const BayesLearnSource& source, const SMTPSettings& settings);
    BayesLearning learning(const SMTPSettings& settings);
    void saveBayes(Origin origin);
    void expireBayes(Origin origin);
    bool doWhatIsDue(const SMTPSettings& settings);

    GenSystems& systems_;
    const SettingsStoreIni<SMTPSettings>& settings_;
    AntiSpamStores& stores_;
    const Logging log_;
    std::function<std::string()> findJunkFolder_ = [] { return std::string(); };

    // Belong to the job while it runs.
    static constexpr std::chrono::hours savePeriod{2}, expiryPeriod{6};
    static constexpr std::chrono::seconds unreadablePeriod{30};  // to look at a database again
    TimedEvent nextSave_{savePeriod}, nextExpiry_{expiryPeriod};
    LearningSchedule schedule_{DateTime::now()};

    platform::WakeUp work_;  // there may be something to do
    mutable platform::Mutex lock_;
    std::condition_variable ended_;
    std::uint32_t lastNumber_ GUARDED_BY(lock_) = 0;
    std::optional<Request> request_ GUARDED_BY(lock_);  // stays until it is done
    bool accepting_ GUARDED_BY(lock_) = false;          // requests, since the job runs
    bool suspended_ GUARDED_BY(lock_) = false;
    bool working_ GUARDED_BY(lock_) = false;
    std::string action_ GUARDED_BY(lock_);
};

}  // namespace ovx
