#include "core/jobs/program_runner.h"

#include <gmock/gmock.h>

#include <thread>

#include "core/files/lock_file.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {
using End = ProgramRun::End;
using testing::ElementsAre;

TEST(ProgramRunner, TellsHowAProgramEnded) {
    const auto run = [](const char* script, int limit = 0, const platform::WakeUp* stop = nullptr) {
        return runProgram({{"\\bin\\sh", "-c", script}, {}, 0, std::chrono::milliseconds(limit), stop});
    };
    const ProgramRun finished = run("exit 3");
    EXPECT_EQ(finished.end, End::finished);
    EXPECT_EQ(finished.exitCode, 3);
    EXPECT_EQ(run("kill -9 $$").end, End::killed);
    EXPECT_EQ(run("sleep 600", 20).end, End::timeout);
    platform::WakeUp stop;
    stop.set();
    EXPECT_EQ(run("sleep 600", 0, &stop).end, End::stopped);
    EXPECT_EQ(runProgram({{"\\no\\such\\program"}, {}, 0, {}, nullptr}).end, End::notStarted);
    EXPECT_EQ(runProgram({}).end, End::notStarted);
}
TEST(ProgramRunner, StartsAProgramThatNobodyWaitsFor) {
    TestFolder folder;
    ASSERT_TRUE(startDetached({{"/bin/sh", "-c", "mkdir done"}, folder.path(), 0, {}, nullptr}));
    while (!platform::folderExists(folder / "done")) std::this_thread::yield();
    EXPECT_FALSE(startDetached({{"/no/such/program"}, {}, 0, {}, nullptr}));
}
TEST(ProgramRunner, SplitsACommandLine) {
    EXPECT_THAT(splitCommandLine(R"(  "C:\Program Files\scan.exe" /file  "a b"c "" \"x)"),
                ElementsAre(R"(C:\Program Files\scan.exe)", "/file", "a bc", "", "\\x"));
    EXPECT_TRUE(splitCommandLine(" \t ").empty());
}

TEST(LockFileGateway, ExcludesEveryOtherHolder) {
    TestFolder folder;
    LockFileGateway first(folder / "sync"), second(folder / "sync"), nowhere, impossible(folder / "missing\\sync");
    EXPECT_TRUE(first.acquire(std::chrono::milliseconds(0)));
    EXPECT_TRUE(first.acquire(std::chrono::milliseconds(0)));
    EXPECT_FALSE(second.acquire(std::chrono::milliseconds(20)));
    std::thread holder([&] { first.release(); });
    EXPECT_TRUE(second.acquire(std::chrono::minutes(1)));
    holder.join();
    second.release();
    EXPECT_FALSE(second.isHeld());
    EXPECT_EQ(platform::getFileSize(folder / "sync").value_or(0), 0u);
    EXPECT_TRUE(platform::fileExists(folder / "sync"));
    EXPECT_FALSE(nowhere.acquire(std::chrono::hours(1)));
    EXPECT_FALSE(impossible.acquire(std::chrono::hours(1)));
}

}  // namespace
}  // namespace ovx
