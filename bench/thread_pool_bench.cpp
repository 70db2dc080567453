// How long it takes until a job has run on a worker, however many workers idle, beside one thread that is woken and
// answers.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "core/jobs/thread_pool.h"
#include "seconds_for.h"
namespace {

class Echo {  // the least that two threads need to hand something over and back
public:
    Echo() : thread_([this] { answer(); }) {}
    ~Echo() {
        {
            std::scoped_lock hold(lock_);
            quit_ = true;
        }
        change_.notify_all();
        thread_.join();
    }
    void roundTrip() {
        std::unique_lock hold(lock_);
        asked_ = true;
        change_.notify_all();
        change_.wait(hold, [&] { return !asked_; });
    }

private:
    void answer() {
        std::unique_lock hold(lock_);
        for (;;) {
            change_.wait(hold, [&] { return asked_ || quit_; });
            if (quit_) return;
            asked_ = false;
            change_.notify_all();
        }
    }
    std::mutex lock_;
    std::condition_variable change_;
    bool asked_ = false, quit_ = false;
    std::thread thread_;
};

struct Nothing : ovx::SingleThreadByPool {
    using SingleThreadByPool::SingleThreadByPool;
    void run() override {}
};

void handOver(benchmark::State& state) {
    ovx::ThreadPool pool;
    if (!pool.preGrow(unsigned(state.range(0)))) return state.SkipWithError("no threads");
    auto job = ovx::makePoolJob<Nothing>(pool);
    Echo echo;
    double pooled = 0, bare = 0;
    for (auto _ : state) {  // in turns, so that both see the same machine
        pooled += secondsFor(100, [&] {
            (void)job->start();
            (void)job->stop(std::chrono::minutes(1));
        });
        bare += secondsFor(100, [&] { echo.roundTrip(); });
    }
    state.counters["us_per_job"] = pooled / double(state.iterations()) / 100 * 1e6;
    state.counters["times_a_bare_wake_up"] = pooled / bare;
}
BENCHMARK(handOver)->ArgName("idle_workers")->Arg(1)->Arg(50)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
BENCHMARK_MAIN();
