#include "platform/named_lock.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/wake_up.h"
namespace ovx::platform {
namespace {
using std::chrono::milliseconds;

struct NamedLockTest : testing::Test {
    std::string name = "test-" + std::to_string(::getpid());
    ~NamedLockTest() override {
        for (const char* folder : {"/run", "/run/lock", "/tmp"})
            (void)::unlink((std::string(folder) + "/ovx-" + name + ".lock").c_str());
    }
};

struct Holder {  // another process that holds the lock until it is killed
    int pid;
    explicit Holder(const std::string& name) {
        int ready[2];
        (void)!::pipe(ready);
        pid = ::fork();
        if (pid == 0) {
            NamedLock lock(name);
            const char answer = lock.acquire(milliseconds(0)) ? 'y' : 'n';
            (void)!::write(ready[1], &answer, 1);
            for (;;) ::pause();
        }
        char answer = 0;
        EXPECT_EQ(::read(ready[0], &answer, 1), 1);
        EXPECT_EQ(answer, 'y');
        ::close(ready[0]);
        ::close(ready[1]);
    }
    void die() {
        ::kill(pid, SIGKILL);
        ::waitpid(pid, nullptr, 0);
    }
};

TEST_F(NamedLockTest, IsFreeAgainWhenItsHolderReleasesItOrDies) {
    NamedLock mine(name), other(name);
    EXPECT_FALSE(mine.isHeldBySomebody());
    ASSERT_TRUE(mine.acquire(milliseconds(0)));
    EXPECT_TRUE(other.isHeldBySomebody());
    EXPECT_FALSE(other.acquire(milliseconds(0)));
    mine.release();
    EXPECT_FALSE(other.isHeldBySomebody());

    Holder holder(name);
    EXPECT_TRUE(mine.isHeldBySomebody());
    EXPECT_FALSE(mine.acquire(milliseconds(5)));
    holder.die();
    EXPECT_TRUE(mine.acquire(milliseconds(0)));
}
TEST_F(NamedLockTest, AWaiterWakesWhenItIsFreeOrWhenItIsTold) {
    NamedLock mine(name);
    WakeUp stop;
    EXPECT_TRUE(mine.waitUntilFree(stop.descriptor()));
    Holder holder(name);
    stop.set();
    EXPECT_FALSE(mine.waitUntilFree(stop.descriptor()));
    stop.clear();
    std::thread killer([&] { holder.die(); });
    EXPECT_TRUE(mine.waitUntilFree(stop.descriptor()));
    killer.join();
    EXPECT_FALSE(mine.isHeldBySomebody());
}

}  // namespace
}  // namespace ovx::platform
