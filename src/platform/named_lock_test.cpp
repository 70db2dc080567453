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
    ~NamedLockTest() override { NamedLock(name).removeName(); }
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
TEST_F(NamedLockTest, TellsWhenItsHolderIsGone) {
    NamedLock before(name), mine(name);
    EXPECT_TRUE(before.whenFree().isSet());
    Holder holder(name);
    EXPECT_FALSE(mine.whenFree().wait(milliseconds(20)));
    holder.die();
    EXPECT_TRUE(mine.whenFree().wait(std::chrono::seconds(30)));
    EXPECT_FALSE(mine.isHeldBySomebody());
}

}  // namespace
}  // namespace ovx::platform
