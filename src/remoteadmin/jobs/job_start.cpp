#include "remoteadmin/jobs/job_start.h"

#include "server/mail_server.h"
namespace ovx {
namespace {

BaseVM stopAndRemove(RAApi& api, JobSlot& slot) {
    (void)slot.stopJob(api.stopSignal());  // one that takes too long ends elsewhere
    slot.replaceJob(nullptr);
    return makeResponseWith(slot.getStatus().toJson());
}

}  // namespace

BaseVM getTestStatus(RAApi& api) { return makeResponseWith(api.session().testsSlot.getStatus().toJson()); }
BaseVM getToolStatus(RAApi& api) { return makeResponseWith(api.session().toolsSlot.getStatus().toJson()); }
BaseVM postTestStop(RAApi& api) { return stopAndRemove(api, api.session().testsSlot); }
BaseVM postToolStop(RAApi& api) { return stopAndRemove(api, api.session().toolsSlot); }

BaseVM startJob(RAApi& api, const JobKind& kind, const StartDetails& details, const std::function<BegunJob()>& begin) {
    JobSlot& slot = api.session().*kind.slot;
    BegunJob job = slot.stopJob(api.stopSignal()) ? begin() : MessageId::tooBusy;
    if (!job) return refuseJob(api, kind, details.ofFailure, job.status());

    slot.replaceJob(std::move(*job));
    if (!kind.logAction.empty()) api.log().logResult("Start " + std::string(kind.logAction), details.ofSuccess, true);
    return makeResponseWith(JobStatusRecord{std::string(kind.name), std::string(kind.firstAction), true}.toJson());
}

BaseVM refuseJob(const JobKind& kind) { return makeErrorResponse(kind.error, JobStatusRecord().toJson()); }
BaseVM refuseJob(RAApi& api, const JobKind& kind, std::string_view details, const Status& failure) {
    if (!kind.logAction.empty()) api.log().logError(kind.logAction, details, failure);
    return refuseJob(kind);
}

void addFailureRows(const MailServer& server, const std::vector<ToolLogLine>& lines, JobStatusRecord& status) {
    for (const ToolLogLine& line : lines)
        status.failures.push_back({line.text, withCause(server.getMessage(line.code), line.cause)});
}

}  // namespace ovx
