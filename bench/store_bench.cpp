// What a mailbox costs, each beside the plain work on the same disk in the same run.
#include <benchmark/benchmark.h>

#include <map>

#include "testing/message/test_emails.h"
#include "testing/store/test_account.h"
namespace ovx {
namespace {

// Times deliveries into a mailbox and looks into its folder, beside plain file operations on the
// same disk. The accounts come from accountWith, which keeps them for the whole run, so the
// benchmarks share them: what deliver adds to the account of 100,000 is still there when the
// folder is listed and opened later. Each figure for a folder is thus for slightly more messages
// than its name says.
const std::string text(10 * 1024, 'x');

// An account whose inbox holds `count` messages. Each size is made once.
TestAccount& accountWith(std::int64_t count) {
    // References to the entries of a std::map stay valid when others are added, so callers may
    // keep what they get.
    static std::map<std::int64_t, std::unique_ptr<TestAccount>> accounts;
    auto& account = accounts[count];
    if (account) return *account;
    account = std::make_unique<TestAccount>();
    MailServerSettings settings;
    settings.maxAccountSizeKB = UINT32_MAX - 1;  // it is counted, and never reached
    account->general.set(settings);
    (void)(*account)->viewDirectoryListing("BENCH");
    for (std::int64_t i = 1; i <= count; ++i) {
        const std::uint32_t uid = std::uint32_t(i);
        account->write("Inbox\\" + MessageFileName{uid, {}, MessageFileName::makeSuffix(uid)}.text(), "x");
    }
    // The messages were written past the account, straight into its folder. It is opened anew and
    // looked into once here, so that this first look is not charged to the benchmark that asks
    // first.
    account->open();
    (void)(*account)->viewDirectory("BENCH", "Inbox");
    return *account;
}

// --- One message more ---

void makeFlushAndRename(benchmark::State& state) {
    const TestFolder folder;
    int number = 0;
    for (auto _ : state) {
        // The number rises with every pass because createNew needs a name that does not exist yet.
        const std::string name = folder / std::to_string(++number);
        platform::File file(name, platform::File::Open::createNew);
        benchmark::DoNotOptimize(file.write(text) && file.flush() && platform::moveFile(name, name + ".txt"));
    }
}
BENCHMARK(makeFlushAndRename)->Name("plain file: make, flush, rename")->Unit(benchmark::kMicrosecond)->UseRealTime();

void deliver(benchmark::State& state) {
    const TestEmails emails;
    TestAccount& account = accountWith(state.range(0));
    const std::string line(70, 'x');
    for (auto _ : state) {
        // Building the mail is left out of the time; only deliverEmail counts. The loop appends
        // 143 lines of 72 bytes with their ends, 10,296 in all, close to the 10,240 of the plain
        // file.
        state.PauseTiming();
        const EmailPtr mail = createEmail(false, {});
        for (std::size_t size = 0; size < text.size(); size += line.size() + 2) (void)mail->appendLine(line);
        (void)mail->finishData();
        state.ResumeTiming();
        if (!account->deliverEmail("BENCH", *mail, {}, nullptr)) state.SkipWithError("not delivered");
    }
}
BENCHMARK(deliver)
    ->Name("deliver into a mailbox of")
    ->Arg(0)
    ->Arg(100000)
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

// --- Opening a folder ---

void listNames(benchmark::State& state) {
    const TestAccount& account = accountWith(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(platform::listNames(account.file("Inbox")));
}
BENCHMARK(listNames)->Name("plain names of a folder of")->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();

void listFolder(benchmark::State& state) {
    const TestAccount& account = accountWith(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(platform::listFolder(account.file("Inbox")));
}
BENCHMARK(listFolder)
    ->Name("plain names, sizes and times of a folder of")
    ->Arg(100000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void openFolder(benchmark::State& state) {
    TestAccount& account = accountWith(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        // Opening again makes every pass a first look. The next uid is asked for while the clock
        // stands, so that its cost stays out of the figure.
        account.open();
        (void)account->getNextMailUid();
        state.ResumeTiming();
        benchmark::DoNotOptimize(account->viewDirectory("BENCH", "Inbox"));
    }
}
BENCHMARK(openFolder)->Name("first look into a folder of")->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();

void openKnownFolder(benchmark::State& state) {
    TestAccount& account = accountWith(state.range(0));
    // The folder has been looked into before the first pass, by accountWith at the latest, so no
    // pass pays for a first look.
    for (auto _ : state) benchmark::DoNotOptimize(account->viewDirectory("BENCH", "Inbox"));
}
BENCHMARK(openKnownFolder)
    ->Name("next look into a folder of")
    ->Arg(100000)
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

}  // namespace
}  // namespace ovx

BENCHMARK_MAIN();
