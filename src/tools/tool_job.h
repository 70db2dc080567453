#pragma once
#include <algorithm>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "core/result.h"
#include "platform/wake_up.h"
namespace ovx {

// What all tools have in common: one run at a time on the pool, which others watch and may stop. Hold a tool as
//
//     auto tool = makePoolJob<MailServerBackupTool>(system);
//
// Each of its start operations first stops the former run, waits for it and forgets what it found; it answers
// `notEnoughResources` when no thread can be had. One thread at a time starts a tool, any may ask it or stop it
// (`requestStop`, or `stop`, which waits). What a run found can be read until the next start.
class ToolJob : public SingleThreadByPool {
public:
    std::string getStatusText() const;

    bool isRunning() const { return !ended_.isSet(); }
    // Set while no run goes on: whatever the last one has to tell stands then.
    const platform::WakeUp& ended() const { return ended_; }
    // Set when the text, a counter or the rows change, and at the end. For one watcher, who clears it and then reads.
    platform::WakeUp& progressed() { return progressed_; }

protected:
    static constexpr std::string_view notYetInitialised = "Not yet initialised.", initialising = "Initialising...",
                                      completed = "Completed.";
    explicit ToolJob(ThreadPool& pool, std::string_view idleText = notYetInitialised);

    void endFormerRun();  // and forget it
    Status launch(std::function<void()> work);

    void setStatusText(std::string_view text);

    // For all that watchers read.
    template <class Change>
    void change(Change&& make) {
        {
            const std::scoped_lock hold(lock_);
            make();
        }
        progressed_.set();
    }
    template <class Value>
    Value read(const Value& value) const {
        const std::scoped_lock hold(lock_);
        return value;
    }
    mutable std::mutex lock_;

private:
    using SingleThreadByPool::start;
    virtual void forgetRun() {}  // the lock is held
    void run() final;

    const std::string_view idleText_;
    std::string statusText_;
    std::function<void()> work_;
    platform::WakeUp ended_, progressed_;
};

// A tool that reports in rows. During a run they are only appended.
template <class Line>
class ToolJobWithLines : public ToolJob {
public:
    std::size_t getLineCount() const {
        const std::scoped_lock hold(lock_);
        return lines_.size();
    }
    Line getLine(std::size_t index) const {  // an empty one beyond the last
        const std::scoped_lock hold(lock_);
        return index < lines_.size() ? lines_[index] : Line();
    }
    std::vector<Line> getLines(std::size_t from = 0) const {
        const std::scoped_lock hold(lock_);
        return {lines_.begin() + std::ptrdiff_t(std::min(from, lines_.size())), lines_.end()};
    }

protected:
    using ToolJob::ToolJob;
    void addLine(Line line) {
        change([&] { lines_.push_back(std::move(line)); });
    }
    void forgetRun() override { lines_.clear(); }

private:
    std::vector<Line> lines_;
};

// What went wrong, and with what: "All" for the run as a whole, a section, a file, a user.
struct ToolLogLine {
    std::string text;
    MessageId code = MessageId::anErrorOccurred;
    std::string cause = {};  // "permission denied"; often empty

    static ToolLogLine of(std::string text, const Status& failure) {
        return {std::move(text), failure.error(), failure.cause()};
    }
};

}  // namespace ovx
