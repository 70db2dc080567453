// Lines per second of a log, beside a loop that appends the same bytes to an open file.
#include <benchmark/benchmark.h>

#include <string>

#include "core/logs/log_file.h"
#include "seconds_for.h"
#include "testing/test_folder.h"
namespace {

void writeLines(benchmark::State& state) {
    const ovx::TestFolder folder;
    const std::string text = "127.0.0.1 -> Success: Action=[Login], Details=[User=[somebody@example.com]]";
    const std::string whole = "Fri, 05 Jan 2024 09:08:07 -> " + text + "\r\n";
    ovx::LogFile log;
    log.setBaseName(folder / "server_");
    log.setMaxSizeKB(1000);
    log.setCacheKB(std::uint32_t(state.range(0)));
    ovx::platform::File bare(folder / "bare.txt", ovx::platform::File::Open::append);
    double logged = 0, appended = 0;
    bool good = true;
    for (auto _ : state) {  // in turns, so that both see the same disk
        logged += secondsFor(1000, [&] { good = log.writeLine(text) && good; });
        appended += secondsFor(1000, [&] { good = bare.write(whole) && good; });
    }
    if (!good) state.SkipWithError("a line was not written");
    state.counters["lines_per_second"] = double(state.iterations()) * 1000 / logged;
    state.counters["speed_of_a_bare_append"] = appended / logged;
}
BENCHMARK(writeLines)->ArgName("cache_kb")->Arg(0)->Arg(25)->Unit(benchmark::kMillisecond);

}  // namespace
BENCHMARK_MAIN();
