#include "core/jobs/thread_pool.h"
#include "testing/test_waiting.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>
namespace ovx {
namespace {
using std::chrono::milliseconds;
using std::chrono::minutes;

struct Counting : SingleThreadByPool {
    std::atomic<int>& runs;
    Counting(ThreadPool& pool, std::atomic<int>& runs) : SingleThreadByPool(pool), runs(runs) {}
    void run() override { ++runs; }
};
struct Waiting : SingleThreadByPool {  // a well-behaved job: it sleeps until it is told to stop
    using SingleThreadByPool::SingleThreadByPool;
    void run() override { (void)stopSignal().wait(minutes(10)); }
};
struct Deaf : SingleThreadByPool {
    using SingleThreadByPool::SingleThreadByPool;
    platform::WakeUp release;
    void run() override { (void)release.wait(minutes(10)); }
};

TEST(ThreadPool, GrowsWhenEverybodyIsBusyAndNeverShrinks) {
    ThreadPool pool;
    ASSERT_TRUE(pool.preGrow(2));
    std::vector<PoolJob<Waiting>> jobs;
    for (int i = 0; i < 5; ++i) {
        jobs.push_back(makePoolJob<Waiting>(pool));
        ASSERT_TRUE(jobs.back()->start());
        EXPECT_FALSE(jobs.back()->start());
    }
    EXPECT_EQ(pool.workerCount(), 5u);
    for (auto& job : jobs) EXPECT_TRUE(job->stop(minutes(1)));
    EXPECT_FALSE(jobs[0]->isRunning());
    ASSERT_TRUE(jobs[0]->start());  // a stopped job can run again
    EXPECT_TRUE(jobs[0]->isRunning());
    jobs.clear();
    EXPECT_EQ(pool.workerCount(), 5u);
    EXPECT_EQ(pool.leftBehindCount(), 0u);
}

TEST(ThreadPool, AJobThatDoesNotAnswerIsLeftBehind) {
    ThreadPool pool;
    const auto deaf = std::make_shared<Deaf>(pool);
    ASSERT_TRUE(deaf->start());
    EXPECT_FALSE(deaf->stop(milliseconds(5)));
    EXPECT_EQ(pool.workerCount(), 1u);
    EXPECT_EQ(pool.leftBehindCount(), 1u);
    EXPECT_FALSE(deaf->start()) << "two threads would run in one object";
    std::atomic<int> runs = 0;
    auto other = makePoolJob<Counting>(pool, runs);
    ASSERT_TRUE(other->start());
    waitUntil([&] { return runs == 1; });
    EXPECT_EQ(pool.workerCount(), 1u);
    deaf->release.set();
    waitUntil([&] { return pool.leftBehindCount() == 0; });
    deaf->release.clear();
    EXPECT_TRUE(deaf->start());
    deaf->release.set();
    EXPECT_TRUE(deaf->stop(minutes(1)));
}

TEST(ThreadPool, AJobThatThrowsEndsAlone) {
    struct Throwing : SingleThreadByPool {
        using SingleThreadByPool::SingleThreadByPool;
        void run() override { throw std::runtime_error("no such thing"); }
    };
    std::string reason;
    std::atomic<int> runs = 0;
    {
        ThreadPool pool([&](std::string_view text) { reason = text; });
        auto job = makePoolJob<Throwing>(pool);
        ASSERT_TRUE(job->start());
        EXPECT_TRUE(job->stop(minutes(1)));
        auto next = makePoolJob<Counting>(pool, runs);
        ASSERT_TRUE(next->start());
        EXPECT_TRUE(next->stop(minutes(1)));
    }
    EXPECT_EQ(reason, "no such thing");
    EXPECT_EQ(runs, 1);
}

TEST(ThreadPool, AJobCanAskItselfToStop) {
    struct Own : SingleThreadByPool {
        using SingleThreadByPool::SingleThreadByPool;
        void run() override { EXPECT_FALSE(stop(minutes(10))); }
    };
    ThreadPool pool;
    auto job = makePoolJob<Own>(pool);
    ASSERT_TRUE(job->start());
    EXPECT_TRUE(job->stop(minutes(1)));
}

// What a job borrowed may go as soon as its owner has dropped it.
TEST(ThreadPool, AJobIsGoneWhenItsOwnerHasDroppedIt) {
    struct Borrowing : Counting {
        using Counting::Counting;
        ~Borrowing() override { ++runs; }
    };
    ThreadPool pool;
    std::vector<std::thread> owners;
    for (int t = 0; t < 4; ++t)
        owners.emplace_back([&] {
            for (int i = 0; i < 500; ++i) {
                std::atomic<int> runs = 0;
                {
                    auto job = makePoolJob<Borrowing>(pool, runs);
                    ASSERT_TRUE(job->start());
                    if (i % 2) job->requestStop();
                }
                ASSERT_EQ(runs, 2);
            }
        });
    for (auto& owner : owners) owner.join();
    EXPECT_LE(pool.workerCount(), 8u);
}

}  // namespace
}  // namespace ovx
