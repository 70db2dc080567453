#include "platform/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/files.h"
namespace ovx::platform {
namespace {

// An ended program stays in the system's table until somebody asks for its result.
void reap(int pid) {
    while (::waitpid(pid, nullptr, 0) < 0 && errno == EINTR) continue;
}
void reapWhenItEnds(int pid) {
    try {
        std::thread(reap, pid).detach();
    } catch (const std::system_error&) {  // no thread to be had: the entry stays until this process ends
    }
}

struct Actions {
    posix_spawn_file_actions_t list;
    Actions(const ChildProcess::Start& what) {
        ::posix_spawn_file_actions_init(&list);
        ::posix_spawn_file_actions_addopen(&list, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
        if (!what.keepOutput)
            for (const int output : {STDOUT_FILENO, STDERR_FILENO})
                ::posix_spawn_file_actions_addopen(&list, output, "/dev/null", O_WRONLY, 0);
        if (!what.folder.empty()) ::posix_spawn_file_actions_addchdir_np(&list, nativePath(what.folder).c_str());
        ::posix_spawn_file_actions_addclosefrom_np(&list, STDERR_FILENO + 1);
    }
    ~Actions() { ::posix_spawn_file_actions_destroy(&list); }
};
struct Attributes {
    posix_spawnattr_t list;
    Attributes(bool detached) {
        sigset_t signals;
        ::posix_spawnattr_init(&list);
        ::sigemptyset(&signals);
        ::posix_spawnattr_setsigmask(&list, &signals);
        ::sigfillset(&signals);
        ::posix_spawnattr_setsigdefault(&list, &signals);
        ::posix_spawnattr_setpgroup(&list, 0);
        const int group = detached ? POSIX_SPAWN_SETSID : POSIX_SPAWN_SETPGROUP;  // a session is a group as well
        ::posix_spawnattr_setflags(&list, short(group | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF));
    }
    ~Attributes() { ::posix_spawnattr_destroy(&list); }
};
}  // namespace

ChildProcess::~ChildProcess() { letGo(); }
ChildProcess::ChildProcess(ChildProcess&& other) noexcept { *this = std::move(other); }
ChildProcess& ChildProcess::operator=(ChildProcess&& other) noexcept {
    if (this == &other) return *this;
    letGo();
    pid_ = std::exchange(other.pid_, -1);
    pidDescriptor_ = std::exchange(other.pidDescriptor_, -1);
    exitCode_ = std::exchange(other.exitCode_, {});
    endSignal_ = std::exchange(other.endSignal_, {});
    ended_ = std::exchange(other.ended_, false);
    return *this;
}
void ChildProcess::letGo() {
    if (pidDescriptor_ >= 0) ::close(pidDescriptor_);
    if (pid_ > 0 && ended_) reap(pid_);
    if (pid_ > 0 && !ended_) reapWhenItEnds(pid_);
    pid_ = pidDescriptor_ = -1;
    exitCode_.reset();
    endSignal_.reset();
    ended_ = false;
}

Done ChildProcess::start(const Start& what) {
    letGo();
    if (what.arguments.empty() || what.arguments.front().empty()) return Cause::absent();
    std::vector<std::string> arguments = what.arguments;
    // A path counts from here, not from the folder that the program will run in; a bare name is searched for.
    std::string& program = arguments.front();
    if (program.find_first_of("\\/") != program.npos) program = nativePath(absolutePath(findAnyCase(program)));
    std::vector<char*> list;
    for (std::string& argument : arguments) list.push_back(argument.data());
    list.push_back(nullptr);

    const Actions actions(what);
    const Attributes attributes(what.detached);
    int pid = -1;
    const Cause refusal(::posix_spawnp(&pid, program.c_str(), &actions.list, &attributes.list, list.data(), environ));
    if (refusal) return refusal;
    if (what.niceness != 0) (void)::setpriority(PRIO_PROCESS, id_t(pid), what.niceness);
    if (what.detached) {
        reapWhenItEnds(pid);
        return {};
    }
    pid_ = pid;
    pidDescriptor_ = int(::syscall(SYS_pidfd_open, pid, 0));
    if (pidDescriptor_ >= 0) return {};
    const Cause cause = Cause::last();
    kill();
    letGo();
    return cause;
}

bool ChildProcess::isRunning() { return pid_ > 0 && !wait(std::chrono::milliseconds(0)); }
bool ChildProcess::wait(std::chrono::milliseconds limit, const WakeUp* stop) {
    using Clock = std::chrono::steady_clock;
    if (pid_ <= 0 || ended_) return true;
    const auto end = Clock::now() + std::min<std::chrono::milliseconds>(limit, std::chrono::hours(24 * 365));
    pollfd either[2] = {{pidDescriptor_, POLLIN, 0}, {stop ? stop->descriptor() : -1, POLLIN, 0}};
    for (;;) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
        const int result = ::poll(either, 2, int(std::clamp<std::int64_t>(left, 0, INT_MAX)));
        if (result < 0 && errno != EINTR) return false;
        if (result > 0 && either[0].revents != 0) break;
        if (result > 0 || Clock::now() >= end) return false;
    }
    // The entry in the system's table stays, so that `kill` cannot meet a stranger who got the same id.
    siginfo_t info{};
    if (::waitid(P_PID, id_t(pid_), &info, WEXITED | WNOWAIT) == 0)
        (info.si_code == CLD_EXITED ? exitCode_ : endSignal_) = info.si_status;
    return ended_ = true;
}
std::optional<int> ChildProcess::exitCode() const { return exitCode_; }
std::optional<int> ChildProcess::endSignal() const { return endSignal_; }
void ChildProcess::kill() {
    if (pid_ > 0) (void)::kill(-pid_, SIGKILL);
}
void ChildProcess::askToReload() {
    if (pid_ > 0) (void)::kill(pid_, SIGHUP);
}

}  // namespace ovx::platform
