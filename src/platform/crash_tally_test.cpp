#include "platform/crash_tally.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <thread>

#include "platform/files.h"
#include "testing/test_folder.h"
namespace ovx::platform {
namespace {

void touchWhatIsForbidden() {
    *static_cast<volatile char*>(::mmap(nullptr, 1, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)) = 1;
}
void sendFromOutside() {
    const pid_t victim = ::getpid();
    if (::fork() == 0) ::_exit(::kill(victim, SIGABRT));
    for (;;) ::pause();
}

TEST(CrashTally, CountsOnlyWhatItsOwnThreadDoes) {
    const TestFolder folder;
    const std::pair<std::function<void()>, std::string_view> cases[] = {
        {std::abort, "x4"},
        {touchWhatIsForbidden, "x4"},
        {[] { std::thread(std::abort).join(); }, "x3"},
        {sendFromOutside, "x3"},
    };
    for (const auto& [end, after] : cases) {
        ASSERT_TRUE(replaceFile(folder / "tally", "x3"));
        const pid_t child = ::fork();
        if (child == 0) {
            const rlimit noDump{};
            ::setrlimit(RLIMIT_CORE, &noDump);
            ::close(STDERR_FILENO);
            const CrashTally tally(folder / "tally", 1);
            end();
            ::_exit(0);
        }
        int status = 0;
        ASSERT_EQ(::waitpid(child, &status, 0), child);
        EXPECT_NE(status, 0);
        EXPECT_EQ(readFile(folder / "tally").value_or(""), after);
    }
}

}  // namespace
}  // namespace ovx::platform
