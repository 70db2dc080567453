#include "tools/tool_job.h"

#include <utility>
namespace ovx {

ToolJob::ToolJob(ThreadPool& pool, std::string_view idleText)
    : SingleThreadByPool(pool), idleText_(idleText), statusText_(idleText) {
    ended_.set();
}

std::string ToolJob::getStatusText() const { return read(statusText_); }
void ToolJob::setStatusText(std::string_view text) {
    change([&] { statusText_ = text; });
}

void ToolJob::endFormerRun() {
    stop(std::chrono::hours(1));
    change([&] {
        statusText_ = idleText_;
        forgetRun();
    });
}

Status ToolJob::launch(std::function<void()> work) {
    if (SingleThreadByPool::isRunning()) return MessageId::notEnoughResources;  // it was left behind
    work_ = std::move(work);
    ended_.clear();
    if (start()) return {};
    work_ = {};
    ended_.set();
    return MessageId::notEnoughResources;
}

void ToolJob::run() {
    struct End {  // also of a run that throws
        ToolJob& job;
        ~End() {
            job.ended_.set();
            job.progressed_.set();
        }
    } const end{*this};
    std::exchange(work_, {})();
}

}  // namespace ovx
