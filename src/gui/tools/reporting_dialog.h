#pragma once
#include "gui/dialogs.h"
#include "tools/tool_job.h"
namespace ovx {

// The window of a tool that tells its progress in a line and its failures in rows.
class ReportingDialog : public JobDialog {
protected:
    using Tool = ToolJobWithLines<ToolLogLine>;
    ReportingDialog(QWidget* owner, MailSystem& system, const QString& title, std::string helpTopic, Closing closing)
        : JobDialog(owner, title, std::move(helpTopic), closing), system_(system) {}

    form::Row progressRow() {
        return form::shown("Progress", [this] { return progress_; });
    }
    form::Row failuresRow(const QString& subject) {
        return form::list("Failures", {{{subject, 33}, {"Failure reason", 67}}}, failures_);
    }

    // Watches the run that has begun, or tells why it has not.
    void follow(Tool& tool, const Status& started, std::string_view failureCaption) {
        if (!started) return warn(this, failureCaption, messageText(system_, started));
        tool_ = &tool;
        failures_->setItems({});
        watch(tool);
    }
    void showProgress() override {
        progress_ = tool_->getStatusText();
        ListItems rows;
        for (const ToolLogLine& line : tool_->getLines(failureCount()))
            rows.push_back({{line.text, messageText(system_, Status(line.code, line.cause))}});
        failures_->addItems(rows);
    }
    // Of the run that has ended; the line of progress says so too unless it was clean.
    std::string outcome(std::string_view clean, bool wasStopped) {
        progress_ = outcomeText(progress_, wasStopped, failureCount());
        showState();
        return outcomeText(clean, wasStopped, failureCount());
    }

    MailSystem& system_;

private:
    std::size_t failureCount() const { return failures_->items().size(); }

    Tool* tool_ = nullptr;
    std::string progress_;
    ListCtrlEx* failures_ = nullptr;
};

}  // namespace ovx
