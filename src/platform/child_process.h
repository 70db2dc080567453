#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/outcome.h"
#include "platform/wake_up.h"
namespace ovx::platform {

// A program that this process started, with a process group of its own. Nothing goes through a shell.
class ChildProcess {
public:
    struct Start {
        std::vector<std::string> arguments;  // the program first, its path with "\" or "/"
        std::string folder = {};             // where it runs; empty: here
        int niceness = 0;                    // a refused raise does not fail the start
        bool keepOutput = false;             // otherwise standard output and error lead nowhere
        bool detached = false;               // outlives this process and is never waited for
    };
    ChildProcess() = default;
    ~ChildProcess();  // does not end the program
    ChildProcess(ChildProcess&&) noexcept;
    ChildProcess& operator=(ChildProcess&&) noexcept;

    Done start(const Start& what);
    bool isRunning();
    // True when it has ended; returns early, false, when `stop` is set.
    bool wait(std::chrono::milliseconds limit, const WakeUp* stop = nullptr);
    std::optional<int> exitCode() const;   // nothing while it runs and when a signal ended it
    std::optional<int> endSignal() const;  // the other way round
    void kill();                           // with its whole group
    void askToReload();                    // SIGHUP
    int id() const { return pid_; }
    int descriptor() const { return pidDescriptor_; }  // readable once it has ended

private:
    void letGo();
    int pid_ = -1, pidDescriptor_ = -1;
    std::optional<int> exitCode_, endSignal_;
    bool ended_ = false;
};

}  // namespace ovx::platform
