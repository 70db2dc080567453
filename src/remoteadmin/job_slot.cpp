#include "remoteadmin/job_slot.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "http/http_api.h"
namespace ovx {
namespace {

JsonValue failureToJson(const JobFailureRow& row) {
    JsonValue out = JsonValue::Object{{"system", row.system}, {"message", row.message}, {"solution", row.solution}};
    if (row.removable) out["removable"] = true;
    return out;
}
JsonValue summaryToJson(const JobSummaryRow& row) {
    return JsonValue::Object{{"subset", row.subset}, {"sizeKB", row.sizeKB}, {"files", row.files}};
}

bool isStillWorking(const std::unique_ptr<StreamingJobRun>& job) { return job->ended() && !job->ended()->isSet(); }

}  // namespace

JsonValue JobStatusRecord::Progress::toJson() const {
    return JsonValue::Object{{"total", total},
                             {"processed", convertedOk + convertedFail},
                             {"convertedOk", convertedOk},
                             {"convertedFail", convertedFail}};
}

JsonValue JobStatusRecord::toJson() const {
    JsonValue out = JsonValue::Object{{"running", running}, {"done", done}};
    if (!kind.empty()) out["kind"] = kind;
    if (!action.empty()) out["action"] = action;
    if (!lines.empty()) out["lines"] = jsonList(lines);
    if (!failures.empty()) out["failures"] = jsonListOf(failures, failureToJson);
    if (!summary.empty()) out["summary"] = jsonListOf(summary, summaryToJson);
    if (progress) out["progress"] = progress->toJson();
    if (scannedDirs) out["scannedDirs"] = *scannedDirs;
    return out;
}

void EndingJobs::take(std::unique_ptr<StreamingJobRun> job) {
    job->requestStop();
    if (!isStillWorking(job)) return;
    std::scoped_lock hold(lock_);
    jobs_.push_back(std::move(job));
}

void EndingJobs::dropEnded() {
    std::scoped_lock hold(lock_);
    std::erase_if(jobs_, std::not_fn(isStillWorking));
}

void EndingJobs::stopAll(std::chrono::milliseconds limit) {
    using Clock = std::chrono::steady_clock;
    std::unique_lock hold(lock_);
    const auto jobs = std::exchange(jobs_, {});
    hold.unlock();
    const auto end = Clock::now() + limit;
    for (const auto& job : jobs)
        job->stop(std::chrono::ceil<std::chrono::milliseconds>(std::max(end - Clock::now(), Clock::duration())));
}

bool JobSlot::stopJob(const platform::WakeUp& giveUp) {
    if (!job_) return true;
    job_->requestStop();
    if (isStillWorking(job_)) platform::waitForAny({job_->ended(), &giveUp}, std::chrono::hours(1));
    return !isStillWorking(job_);
}

void JobSlot::replaceJob(std::unique_ptr<StreamingJobRun> job) {
    if (auto old = std::exchange(job_, std::move(job))) ending_.take(std::move(old));
}

}  // namespace ovx
