#include "remoteadmin/jobs/job_start.h"
#include "server/mail_server.h"
namespace ovx {
namespace {
using LearnAction = BayesLearnSource::Action;

constexpr std::string_view actionFailed = "errorBayesActionFailed";

// The SMTP service does the work; the status is that of whatever its filter does just now.
class BayesActionRun : public StreamingJobRun {
public:
    BayesActionRun(const MailServer& server, SMTP& smtp, std::string_view kind, SMTP::BayesRequest request,
                   std::shared_ptr<const BayesFailures> failures)
        : server_(server), smtp_(smtp), kind_(kind), request_(request), failures_(std::move(failures)) {}

    JobStatusRecord getStatus() const override {
        const bool running = smtp_.isBayesianBusy();
        JobStatusRecord status{kind_, smtp_.bayesStatusText(), running, !running};
        if (!status.action.empty()) status.lines = {status.action};
        std::vector<ToolLogLine> lines;
        for (const auto& [details, failure] : failures_->get()) lines.push_back(ToolLogLine::of(details, failure));
        addFailureRows(server_, lines, status);
        return status;
    }
    void requestStop() override { smtp_.cancelBayesAction(request_); }

private:
    const MailServer& server_;
    SMTP& smtp_;
    const std::string kind_;
    const SMTP::BayesRequest request_;
    const std::shared_ptr<const BayesFailures> failures_;
};

BaseVM startLearning(RAApi& api, std::string_view name, std::string_view logAction, const BayesLearnSource& source) {
    const JobKind kind{&RASessionState::toolsSlot, name, logAction, actionFailed};
    SMTP& smtp = api.server().services().smtp;
    if (const Status free = smtp.canQueueBayesAction(); !free) return refuseJob(api, kind, {}, free);
    return startJob(api, kind, {}, [&]() -> BegunJob {
        const auto failures = std::make_shared<BayesFailures>();
        const auto request = smtp.queueBayesAction(source, failures);
        if (!request) return request.status();
        return BegunJob(std::make_unique<BayesActionRun>(api.server(), smtp, name, *request, failures));
    });
}

BayesLearnSource postedSource(const POSTReader& form, LearnAction action) {
    BayesLearnSource source{action};
    if (form.getField("source") == "directory") {
        source.fileFolder = form.getField("dir");
        source.extensions.addFromText(form.getField("exts"), ';', true);
    } else {
        source.user = form.getField("user");
        source.domain = form.getField("domain");
        source.folder = form.getField("folder");
    }
    return source;
}

BaseVM queueWithoutJob(RAApi& api, std::string_view logAction, LearnAction action) {
    const Status queued = api.server().services().smtp.queueBayesAction({action}).status();
    api.logOutcome(logAction, {}, queued);
    return queued ? makeResponseWith(JobStatusRecord().toJson()) : makeErrorResponse(actionFailed);
}

}  // namespace

BaseVM getBayesStatus(RAApi& api) { return makeResponseOf("status", api.server().services().smtp.bayesStatusText()); }

BaseVM postBayesReset(RAApi& api) { return queueWithoutJob(api, "Reset Bayesian Database", LearnAction::reset); }
BaseVM postBayesRemove(RAApi& api) {
    return queueWithoutJob(api, "Remove Expired Bayesian Tokens", LearnAction::removeExpiredTokens);
}

BaseVM postBayesAutoLearn(RAApi& api) {
    return startLearning(api, "bayes-autolearn", "Bayesian Auto-Learn", {LearnAction::learnFromUsers});
}
BaseVM postBayesAddSpam(RAApi& api) {
    return startLearning(api, "bayes-addspam", "Bayesian Add SPAM", postedSource(api.form(), LearnAction::learnSpam));
}
BaseVM postBayesAddNonSpam(RAApi& api) {
    return startLearning(api, "bayes-addnonspam", "Bayesian Add Non-SPAM",
                         postedSource(api.form(), LearnAction::learnNonSpam));
}

}  // namespace ovx
