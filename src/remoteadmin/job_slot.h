#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/text/json.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {

struct JobFailureRow {
    std::string system, message, solution = {};
    bool removable = false;
};
struct JobSummaryRow {
    std::string subset;
    std::uint64_t sizeKB = 0, files = 0;
};

// How far a job has come and what it has found. That of an empty slot is neither running nor done.
struct JobStatusRecord {
    struct Progress {
        std::uint64_t total = 0, convertedOk = 0, convertedFail = 0;
        JsonValue toJson() const;
    };
    std::string kind = {}, action = {};
    bool running = false, done = false;
    std::vector<std::string> lines = {};
    std::vector<JobFailureRow> failures = {};
    std::vector<JobSummaryRow> summary = {};
    std::optional<Progress> progress = {};
    std::optional<std::uint64_t> scannedDirs = {};

    JsonValue toJson() const;  // what is empty is left out
};

// Something that an administrator has started and asks about from time to time.
class StreamingJobRun {
public:
    virtual ~StreamingJobRun() = default;

    virtual JobStatusRecord getStatus() const = 0;
    virtual void requestStop() = 0;
    // Set once its worker has ended; null when it has none of its own to wait for.
    virtual const platform::WakeUp* ended() const { return nullptr; }
    virtual void stop(std::chrono::milliseconds /*limit*/) {}  // waits; what does not answer is left behind
    // It runs, and would leave things half done if its session expired.
    virtual bool keepsSession() const { return false; }
};

// Jobs that nobody asks about any more, until they have ended: whoever ends a session need not wait for them. Any
// thread may call it.
class EndingJobs {
public:
    void take(std::unique_ptr<StreamingJobRun> job);  // asks it to stop
    void dropEnded();                                 // never waits
    void stopAll(std::chrono::milliseconds limit);    // for all of them together

private:
    platform::Mutex lock_;
    std::vector<std::unique_ptr<StreamingJobRun>> jobs_ GUARDED_BY(lock_);
};

// A session's current job, running or finished. The session's requests take turns, so it needs no lock.
class JobSlot {
public:
    explicit JobSlot(EndingJobs& ending) : ending_(ending) {}
    ~JobSlot() { replaceJob(nullptr); }

    JobStatusRecord getStatus() const { return job_ ? job_->getStatus() : JobStatusRecord(); }
    bool keepsSession() const { return job_ && job_->keepsSession(); }

    // Waits until the job has ended; its results stay. False when `giveUp` was set first, or after an hour.
    [[nodiscard]] bool stopJob(const platform::WakeUp& giveUp);
    void replaceJob(std::unique_ptr<StreamingJobRun> job);  // does not wait for the old one

private:
    EndingJobs& ending_;
    std::unique_ptr<StreamingJobRun> job_;
};

}  // namespace ovx
