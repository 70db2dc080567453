#include "platform/system.h"

#include <fcntl.h>
#include <malloc.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/files.h"
#include "platform/large_list.h"
namespace ovx::platform {

std::string programFolder() {
    std::error_code failed;
    std::string folder = std::filesystem::read_symlink("/proc/self/exe", failed).parent_path().string();
    std::replace(folder.begin(), folder.end(), '/', '\\');
    if (!folder.ends_with('\\')) folder += '\\';
    return folder;
}
std::vector<std::string> nameServers() {
    constexpr std::string_view keyword = "nameserver", blanks = " \t\r";
    std::vector<std::string> found;
    const std::string text = readFile("/etc/resolv.conf").value_or("");
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = std::min(text.find('\n', at), text.size());
        std::string_view line(text.data() + at, end - at);
        at = end + 1;
        if (!line.starts_with(keyword)) continue;
        line.remove_prefix(keyword.size());
        const std::size_t begin = line.find_first_not_of(blanks);
        if (begin == 0 || begin == line.npos) continue;
        line.remove_prefix(begin);
        found.emplace_back(line.substr(0, line.find_first_of(blanks)));
    }
    return found;
}
int processId() { return ::getpid(); }
bool isTerminal() { return ::isatty(STDIN_FILENO) == 1; }
bool isAdministrator() { return ::geteuid() == 0; }
void raiseDescriptorLimit() {
    rlimit limit{};
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    limit.rlim_cur = limit.rlim_max;
    (void)::setrlimit(RLIMIT_NOFILE, &limit);
}
void keepLittleFreeMemory() {
    (void)::mallopt(M_TRIM_THRESHOLD, int(returnedPiece));
    (void)::mallopt(M_MMAP_THRESHOLD, int(returnedPiece));
}
void giveBackFreeMemory() {
    giveBackFreeMemoryOfThread();
    (void)::malloc_trim(0);
}
void giveBackFreeMemoryIfMuch() {
    struct Memory {
        std::int64_t inUse, rest;  // the latter is free, or something that no call gives back
    };
    const auto measure = [] {
        const struct mallinfo2 heap = ::mallinfo2();
        const std::int64_t inUse = std::int64_t(heap.uordblks + heap.hblkhd);
        std::int64_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages >> pages;
        return Memory{inUse, pages * ::sysconf(_SC_PAGESIZE) - inUse};
    };
    static std::atomic<std::int64_t> usualRest{0};
    Memory now = measure();
    if (now.rest > usualRest + (2 << 20) + now.inUse / 16) {
        giveBackFreeMemory();
        now = measure();
        usualRest = now.rest;
    }
    if (now.rest < usualRest) usualRest = now.rest;
}
// The free end of a thread's memory is only looked at when a large piece is freed, and goes when it is larger than one
// that is returned. This piece is never written to, so it costs no memory.
void giveBackFreeMemoryOfThread() {
    void* volatile piece = std::malloc(returnedPiece - returnedPiece / 16);
    std::free(piece);
}
void ignoreBrokenPipes() { (void)::signal(SIGPIPE, SIG_IGN); }

void keepNewFilesPrivate() { (void)::umask(077); }

bool enterProgramFolder() { return ::chdir(nativePath(programFolder()).c_str()) == 0; }

namespace {
WakeUp& stopRequested() {
    static WakeUp requested;
    return requested;
}
void handle(int signal, void (*handler)(int)) {
    struct sigaction action {};
    action.sa_handler = handler;
    action.sa_flags = SA_RESTART;
    (void)::sigaction(signal, &action, nullptr);
}

bool hasTerminal() {
    const int before = errno, terminal = ::open("/dev/tty", O_RDONLY | O_NOCTTY | O_CLOEXEC);
    if (terminal >= 0) (void)::close(terminal);
    errno = before;
    return terminal >= 0;
}
// Whoever started it with "nohup" wants it to outlive the terminal.
bool isBoundToTerminal() {
    static const bool isBound = [] {
        struct sigaction former {};
        return ::sigaction(SIGHUP, nullptr, &former) == 0 && former.sa_handler == SIG_DFL && hasTerminal();
    }();
    return isBound;
}
volatile std::sig_atomic_t endsWithTerminal = false;
void listenToHangUps(bool isEnd) {
    endsWithTerminal = isBoundToTerminal() && isEnd;
    (void)stopRequested(), (void)reloadRequests();  // the handler must not make them
    handle(SIGHUP, [](int) { (endsWithTerminal && !hasTerminal() ? stopRequested() : reloadRequests()).set(); });
}
}  // namespace
const WakeUp& stopRequests() {
    listenToHangUps(true);
    for (const int signal : {SIGTERM, SIGINT, SIGURG}) handle(signal, [](int) { stopRequested().set(); });
    return stopRequested();
}
void ignoreStopRequests() {
    for (const int signal : {SIGTERM, SIGINT, SIGURG}) handle(signal, SIG_IGN);
    listenToHangUps(false);
}
WakeUp& reloadRequests() {
    static WakeUp requested;
    return requested;
}
void endAtTheLatestIn(std::chrono::seconds limit) { (void)::alarm(unsigned(limit.count())); }

}  // namespace ovx::platform
