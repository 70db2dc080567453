#include "platform/system.h"

#include <malloc.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>

#include "platform/files.h"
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
    constexpr int oneMB = 1 << 20;
    (void)::mallopt(M_TRIM_THRESHOLD, oneMB);
    (void)::mallopt(M_MMAP_THRESHOLD, oneMB);
}
void giveBackFreeMemory() { (void)::malloc_trim(0); }
void giveBackFreeMemoryIfMuch() {
    constexpr std::size_t much = 32 << 20;
    static std::atomic<std::size_t> givenBack{0};  // it still counts as free
    const std::size_t free = ::mallinfo2().fordblks;
    const bool isMuch = free > givenBack + much;
    if (isMuch) giveBackFreeMemory();
    if (isMuch || free < givenBack) givenBack = free;
}
void ignoreBrokenPipes() { (void)::signal(SIGPIPE, SIG_IGN); }

void keepNewFilesPrivate() { (void)::umask(077); }

bool enterProgramFolder() { return ::chdir(nativePath(programFolder()).c_str()) == 0; }

namespace {
void onStopRequests(void (*handler)(int)) {
    struct sigaction action {};
    action.sa_handler = handler;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGTERM, SIGINT, SIGHUP, SIGURG}) {
        struct sigaction former {};
        (void)::sigaction(signal, &action, &former);
        // Whoever started it with "nohup" wants it to outlive the terminal.
        if (signal == SIGHUP && former.sa_handler == SIG_IGN) (void)::sigaction(signal, &former, nullptr);
    }
}
WakeUp& stopRequested() {
    static WakeUp requested;
    return requested;
}
}  // namespace
const WakeUp& stopRequests() {
    const WakeUp& requested = stopRequested();
    onStopRequests([](int) { stopRequested().set(); });
    return requested;
}
void ignoreStopRequests() { onStopRequests(SIG_IGN); }
void endAtTheLatestIn(std::chrono::seconds limit) { (void)::alarm(unsigned(limit.count())); }

}  // namespace ovx::platform
