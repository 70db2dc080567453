#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "remoteadmin/jobs/jobs_api.h"
#include "tools/tool_job.h"

// How every job gets into its slot.
namespace ovx {

struct JobKind {
    JobSlot RASessionState::*slot;
    std::string_view name;       // the "kind" of its status
    std::string_view logAction;  // empty: its start is not logged
    std::string_view error;      // the key of a start that failed
    std::string_view firstAction = "Initialising...";
    bool keepsSession = false;
};

// What the log line of a start says beside the action.
struct StartDetails {
    StartDetails(std::string always = {}) : ofSuccess(always), ofFailure(std::move(always)) {}
    static StartDetails ofSuccessAlone(std::string text) {
        StartDetails details;
        details.ofSuccess = std::move(text);
        return details;
    }
    std::string ofSuccess, ofFailure;
};

// Ends the slot's job first, so that no two work at once; then `begin` starts the new one. When that fails the old
// one's results stay. Whatever can be refused beforehand is refused with `refuseJob`, which leaves the slot alone.
using BegunJob = Result<std::unique_ptr<StreamingJobRun>>;
BaseVM startJob(RAApi& api, const JobKind& kind, const StartDetails& details, const std::function<BegunJob()>& begin);
BaseVM refuseJob(const JobKind& kind);
BaseVM refuseJob(RAApi& api, const JobKind& kind, std::string_view details, const Status& failure);  // with a log line

// A job that is one of the server's tools. `fill` adds what that tool has to tell to a status that has its kind, its
// state and the tool's text.
template <class Tool>
class ToolRun : public StreamingJobRun {
public:
    using Fill = std::function<void(const Tool&, JobStatusRecord&)>;
    ToolRun(const JobKind& kind, PoolJob<Tool> tool, Fill fill)
        : kind_(kind), tool_(std::move(tool)), fill_(std::move(fill)) {}

    JobStatusRecord getStatus() const override {
        const bool running = tool_->isRunning();  // asked first: a status that is done lacks nothing
        JobStatusRecord status{std::string(kind_.name), tool_->getStatusText(), running, !running};
        fill_(*tool_, status);
        return status;
    }
    void requestStop() override { tool_->requestStop(); }
    const platform::WakeUp* ended() const override { return &tool_->ended(); }
    void stop(std::chrono::milliseconds limit) override { tool_->stop(limit); }
    bool keepsSession() const override { return kind_.keepsSession && tool_->isRunning(); }

private:
    const JobKind kind_;
    const PoolJob<Tool> tool_;
    const Fill fill_;
};

// `start` gets a new tool and answers a `Status`.
template <class Tool, class Start>
BaseVM startTool(RAApi& api, const JobKind& kind, const StartDetails& details, typename ToolRun<Tool>::Fill fill,
                 Start&& start) {
    return startJob(api, kind, details, [&]() -> BegunJob {
        auto tool = makePoolJob<Tool>(api.system());
        if (const Status started = start(*tool); !started) return started;
        return BegunJob(std::make_unique<ToolRun<Tool>>(kind, std::move(tool), std::move(fill)));
    });
}

// The rows of a tool that reports by codes of the catalogue.
void addFailureRows(const MailServer& server, const std::vector<ToolLogLine>& lines, JobStatusRecord& status);

}  // namespace ovx
