#include "core/jobs/program_runner.h"

#include <utility>
namespace ovx {
namespace {

platform::ChildProcess::Start prepare(const ProgramStart& start, bool detached) {
    return {start.arguments, start.folder, start.niceness, false, detached};
}
}  // namespace

ProgramRun runProgram(const ProgramStart& start) {
    using End = ProgramRun::End;
    constexpr auto forEver = std::chrono::hours(24 * 365);
    platform::ChildProcess program;
    if (const auto started = program.start(prepare(start, false)); !started) return {.whyNotStarted = started.cause()};
    if (program.wait(start.limit.count() > 0 ? start.limit : forEver, start.stop)) {
        if (const auto code = program.exitCode()) return {End::finished, *code};
        return {.end = End::killed, .signal = program.endSignal().value_or(0)};
    }
    const bool stopped = start.stop && start.stop->wait(std::chrono::milliseconds(0));
    program.kill();
    (void)program.wait(std::chrono::seconds(5));  // so that the files it had open are free again
    return {.end = stopped ? End::stopped : End::timeout};
}
std::string ProgramRun::describeEnd() const {
    switch (end) {
        case End::finished: return "ended with code " + std::to_string(exitCode);
        case End::notStarted: return whyNotStarted.text();
        case End::timeout: return "took too long";
        case End::killed: return "was ended by signal " + std::to_string(signal);
        case End::stopped: break;
    }
    return "was stopped";
}
platform::Done startDetached(const ProgramStart& start) {
    platform::ChildProcess program;
    return program.start(prepare(start, true));
}

std::vector<std::string> splitCommandLine(std::string_view line) {
    std::vector<std::string> arguments;
    std::string argument;
    bool inQuotes = false, begun = false;
    const auto end = [&] {
        if (begun) arguments.push_back(std::exchange(argument, {}));
        begun = false;
    };
    for (const char c : line) {
        if (c == '"') {
            inQuotes = !inQuotes;
            begun = true;  // two quotes alone are an empty argument
        } else if (!inQuotes && (c == ' ' || c == '\t')) {
            end();
        } else {
            argument += c;
            begun = true;
        }
    }
    end();
    return arguments;
}

}  // namespace ovx
