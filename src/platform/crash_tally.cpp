#include "platform/crash_tally.h"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <array>
#include <memory>
#include <mutex>

#include "platform/descriptor.h"
#include "platform/native_paths.h"
namespace ovx::platform {
namespace {

thread_local const CrashTally* volatile innermost = nullptr;
std::array<struct sigaction, NSIG> formerActions;

void onCrash(int signal, siginfo_t* info, void*) {
    const bool isSent = info->si_code <= 0;
    if (innermost && (!isSent || info->si_pid == ::getpid())) innermost->count();
    ::sigaction(signal, &formerActions[std::size_t(signal)], nullptr);
    if (isSent) ::raise(signal);  // a faulty instruction comes again by itself
}
void watchForCrashes() {
    struct sigaction action {};
    action.sa_sigaction = onCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT})
        ::sigaction(signal, &action, &formerActions[std::size_t(signal)]);
}

// Where the handler runs when a thread has used up its own stack.
class SpareStack {
public:
    SpareStack() {
        constexpr std::size_t size = 65536;
        stack_t stack{};
        if (::sigaltstack(nullptr, &stack) != 0 || !(stack.ss_flags & SS_DISABLE)) return;
        memory_ = std::make_unique_for_overwrite<char[]>(size);
        stack = {.ss_sp = memory_.get(), .ss_flags = 0, .ss_size = size};
        ::sigaltstack(&stack, nullptr);
    }
    ~SpareStack() {
        const stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
        if (memory_) ::sigaltstack(&none, nullptr);
    }

private:
    std::unique_ptr<char[]> memory_;
};

}  // namespace

CrashTally::CrashTally(std::string_view file, std::uint64_t position)
    : path_(nativePath(file)), position_(position), outer_(innermost) {
    static std::once_flag once;
    std::call_once(once, watchForCrashes);
    thread_local const SpareStack spare;
    innermost = this;
}
CrashTally::~CrashTally() { innermost = outer_; }

// Calls only what a signal handler may.
void CrashTally::count() const {
    const Descriptor file(::open(path_.c_str(), O_RDWR | O_CLOEXEC));
    char digit = 0;
    if (::pread(file.get(), &digit, 1, off_t(position_)) != 1 || digit == '9') return;
    digit = digit >= '0' && digit < '9' ? char(digit + 1) : '1';
    (void)!::pwrite(file.get(), &digit, 1, off_t(position_));
}

}  // namespace ovx::platform
