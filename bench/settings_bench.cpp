// What the accounts of a large installation cost: reading and writing the file of 100,000 users, beside the same for
// 10,000. The work is linear: what the time for each user ("per_user") grows by is what the caches no longer hold.
#include <benchmark/benchmark.h>

#include "core/settings/settings_file.h"

namespace ovx {
namespace {

SettingsFileIni makeUsers(std::int64_t count) {
    SettingsFileIni file;
    for (std::int64_t i = 0; i < count; ++i) {
        const std::string name = "user" + std::to_string(i);
        SettingsFileIni* user = file.addSection(name);
        user->setValue("domain", "example.com");
        user->setBool("enabled", true);
        user->setValue("user", name);
        user->setValue("pass", "a password of theirs");
        user->setValue("ingroup", "<Default>");
        user->setValue("dir", "accounts\\example.com\\" + name + "\\");
    }
    return file;
}
void countUsers(benchmark::State& state) {
    state.counters["per_user"] = benchmark::Counter(
        double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void readUsers(benchmark::State& state) {
    const std::string text = makeUsers(state.range(0)).text();
    for (auto _ : state) {
        SettingsFileIni file;
        file.parse(text);
        benchmark::DoNotOptimize(file.getSection("user" + std::to_string(state.range(0) / 2)));
    }
    countUsers(state);
}
void writeUsers(benchmark::State& state) {
    const SettingsFileIni file = makeUsers(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(file.text());
    countUsers(state);
}
// Each name comes twice, as in a file put together from two.
void readRepeatedUsers(benchmark::State& state) {
    std::string text = makeUsers(state.range(0) / 2).text();
    text += text.substr(3);
    for (auto _ : state) {
        SettingsFileIni file;
        file.parse(text);
        benchmark::DoNotOptimize(file.getSectionCount());
    }
    countUsers(state);
}
void findUsers(benchmark::State& state) {
    const SettingsFileIni file = makeUsers(state.range(0));
    for (auto _ : state)
        for (std::int64_t i = 0; i < state.range(0); ++i)
            benchmark::DoNotOptimize(file.getSection("USER" + std::to_string(i)));
    countUsers(state);
}

BENCHMARK(readUsers)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(writeUsers)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(readRepeatedUsers)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(findUsers)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace ovx

BENCHMARK_MAIN();
