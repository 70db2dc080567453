#include "platform/child_process.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include "testing/test_folder.h"
namespace ovx::platform {
namespace {
using std::chrono::seconds;

ChildProcess::Start shell(std::string script) { return {{"\\bin\\sh", "-c", std::move(script)}, {}, 0, false, false}; }

TEST(ChildProcess, RunsInItsFolderAndAnswersItsCode) {
    TestFolder folder;
    auto what = shell("cat; echo \"$(pwd) $(nice)\" > out; kill -PIPE $$; exit 0");
    what.folder = folder.path();
    what.niceness = 19;          // the tests may run with less priority, too
    ::signal(SIGPIPE, SIG_IGN);  // which a program must not inherit
    ChildProcess child;
    ASSERT_TRUE(child.start(what));
    EXPECT_TRUE(child.wait(seconds(60)));
    EXPECT_FALSE(child.isRunning());
    EXPECT_FALSE(child.exitCode());  // a signal ended it
    const std::string where = nativePath(realPath(folder.path()));
    EXPECT_EQ(readFile(folder / "out"), where + " 19\n");
    ASSERT_TRUE(child.start(shell("exit 7")));
    EXPECT_TRUE(child.wait(seconds(60)));
    EXPECT_EQ(child.exitCode(), 7);
    EXPECT_FALSE(child.start({{"\\no\\such\\program"}, {}, 0, false, false}));
    EXPECT_FALSE(child.start({{"/bin/sh; exit 0"}, {}, 0, false, false}));
}
TEST(ChildProcess, EndsWithItsWholeGroup) {
    TestFolder folder;
    auto what = shell("sleep 600 & echo $! > pid.new; mv pid.new pid; wait");
    what.folder = folder.path();
    ChildProcess child;
    ASSERT_TRUE(child.start(what));
    while (!fileExists(folder / "pid") && child.isRunning()) ::usleep(1000);
    WakeUp stop;
    stop.set();
    EXPECT_FALSE(child.wait(seconds(600), &stop));
    const int grandchild = std::stoi(readFile(folder / "pid").value());
    EXPECT_EQ(::getpgid(grandchild), child.id());
    child.kill();
    EXPECT_TRUE(child.wait(seconds(60)));
    const auto isGone = [&] {  // or waits for its new parent to ask for its result
        const auto state = readFile("/proc/" + std::to_string(grandchild) + "/stat");
        return !state || state->find(") Z") != state->npos;
    };
    for (int i = 0; i < 60'000 && !isGone(); ++i) ::usleep(1000);
    EXPECT_TRUE(isGone());
}

}  // namespace
}  // namespace ovx::platform
