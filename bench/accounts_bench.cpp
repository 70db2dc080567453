// What a registry of 100,000 users costs: to say whether an address is local and to check a login, idle and while the
// registry is being loaded, beside a look-up in a plain hash map; and to load it, beside reading its file alone; and a
// new user among them, beside one among few.
#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>
#include <unordered_set>

#include "accounts/edit_session.h"
#include "accounts/user_edit.h"
#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

// The two factors give 100 × 1,000 = 100,000 users; the address pattern below takes its remainders
// by these same numbers, so each address names an existing user.
constexpr int domains = 100, usersPerDomain = 1000;

// The constructor writes the domains and users, loads them once and prepares the questions, so
// that none of this falls into a benchmark that calls large() before its loop.
struct Large : TestAccounts {
    Large() {
        for (int d = 0; d < domains; ++d) {
            const std::string name = "domain" + std::to_string(d) + ".com";
            domain(name);
            for (int u = 0; u < usersPerDomain; ++u) user("user" + std::to_string(u), name);
        }
        load();
        for (int i = 0; i < 1024; ++i)
            addresses.push_back("User" + std::to_string(i * 37 % usersPerDomain) + "@domain" +
                                std::to_string(i * 7 % domains) + ".com");
    }
    // Makes the next load read everything.
    void touch() {
        // The bytes stay the same, so the registry loaded next holds the same users and the
        // questions keep their answers.
        const std::string path = file("domains.ini");
        (void)platform::replaceFile(path, *platform::readFile(path));
    }
    std::vector<std::string> addresses;
};
// Built at the first call and then shared by all benchmarks here; the language makes that first
// call safe even when the thread of Loading and the benchmark arrive together.
Large& large() {
    static Large registry;
    return registry;
}
// Loads the registry again and again while it lives.
class Loading {
public:
    // A load that has begun is finished before join() returns, so no load reaches into the next
    // benchmark.
    ~Loading() {
        stop_ = true;
        thread_.join();
    }

private:
    // Has to stand before thread_: members are initialised in this order, and the thread reads the
    // flag as soon as it starts.
    std::atomic<bool> stop_ = false;
    std::thread thread_{[this] {
        std::vector<MessageId> errors;
        while (!stop_) {
            large().touch();
            large().accounts.load(errors);
        }
    }};
};

// Walks through the addresses in a circle, one question for each pass; DoNotOptimize keeps the
// compiler from dropping an answer that nobody uses.
void ask(benchmark::State& state, auto&& question) {
    const auto& addresses = large().addresses;
    std::size_t next = 0;
    for (auto _ : state) benchmark::DoNotOptimize(question(addresses[next++ % addresses.size()]));
}

void findInPlainMap(benchmark::State& state) {
    std::unordered_set<std::string, HashNoCase, EqualNoCase> all;
    for (int d = 0; d < domains; ++d)
        for (int u = 0; u < usersPerDomain; ++u)
            all.insert("user" + std::to_string(u) + "@domain" + std::to_string(d) + ".com");
    ask(state, [&](const std::string& address) { return all.contains(address); });
}
bool isLocal(const std::string& address) { return large().accounts.isLocalAddress(EmailAddress(address)); }
bool mayLogIn(const std::string& address) {
    return large().accounts.checkSmtpAuth(address, "secret", true).operator bool();
}
void resolveAddress(benchmark::State& state) { ask(state, isLocal); }
void resolveAddressWhileLoading(benchmark::State& state) {
    // Lives until ask() has returned, so loads run beside the whole timed loop.
    const Loading loading;
    ask(state, isLocal);
}
void checkLogin(benchmark::State& state) { ask(state, mayLogIn); }
void checkLoginWhileLoading(benchmark::State& state) {
    const Loading loading;
    ask(state, mayLogIn);
}

void readUsersFile(benchmark::State& state) {
    for (auto _ : state) {
        SettingsFileIni file;
        benchmark::DoNotOptimize(file.load(large().file("users.ini")));
    }
}
void loadRegistry(benchmark::State& state) {
    for (auto _ : state) {
        // Belongs in the loop, as each load needs a changed file; the time thus includes rewriting
        // domains.ini.
        large().touch();
        std::vector<MessageId> errors;
        benchmark::DoNotOptimize(large().accounts.load(errors));
    }
}

// One edit session stays open for all the passes, so opening it is not timed.
void addUsers(benchmark::State& state, TestAccounts& to) {
    std::vector<MessageId> errors;
    const EditHandle session = to.accounts.beginEdit(true, errors);
    (void)initNewUser(to.accounts, "first", "domain0.com");  // the folders are indexed once
    int number = 0;
    for (auto _ : state) {
        // The growing number gives each pass a name of its own: new1, new2 and so on.
        UserEdit edit = initNewUser(to.accounts, "new" + std::to_string(++number), "domain0.com");
        edit.user.password = "secret";
        if (!session->addUser(edit)) state.SkipWithError("not added");
    }
}
void addUserAmongFew(benchmark::State& state) {
    // Starts with the domain alone, under the same name as one in the large registry, so that
    // addUsers() can treat both alike.
    TestAccounts few;
    few.domain("domain0.com");
    few.load();
    addUsers(state, few);
}
void addUserAmongAll(benchmark::State& state) { addUsers(state, large()); }

BENCHMARK(findInPlainMap);
BENCHMARK(resolveAddress);
BENCHMARK(resolveAddressWhileLoading);
BENCHMARK(checkLogin);
BENCHMARK(checkLoginWhileLoading);
BENCHMARK(readUsersFile)->Unit(benchmark::kMillisecond);
BENCHMARK(loadRegistry)->Unit(benchmark::kMillisecond);
// Each pass adds a user, so a fixed count lets both registries grow by the same 200. Real time is
// taken because waiting for the disk costs no processor time.
BENCHMARK(addUserAmongFew)->Iterations(200)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(addUserAmongAll)->Iterations(200)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace ovx

BENCHMARK_MAIN();
