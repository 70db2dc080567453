#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/child_process.h"
namespace ovx {

// Runs the programs that an administrator names: scanners, filter applications, notifications. Never through a shell.
struct ProgramRun {
    enum class End { finished, notStarted, timeout, killed, stopped };
    End end = End::notStarted;
    int exitCode = 0;  // when it finished
    int signal = 0;    // that killed it
    platform::Cause whyNotStarted = {};

    std::string describeEnd() const;  // for a log line: "ended with code 2"
};
struct ProgramStart {
    std::vector<std::string> arguments;  // the program first
    std::string folder = {};
    int niceness = 0;
    std::chrono::milliseconds limit{0};      // 0: none
    const platform::WakeUp* stop = nullptr;  // ends it at once
};
ProgramRun runProgram(const ProgramStart& start);
platform::Done startDetached(const ProgramStart& start);  // nothing waits for it

// An administrator's command line as arguments: blanks separate, double quotes group, a backslash is an ordinary
// character. Split first, then fill in what comes from outside.
std::vector<std::string> splitCommandLine(std::string_view line);

}  // namespace ovx
