#pragma once
#include <sys/resource.h>

#include <csignal>
namespace ovx {

// For tests: while it lives no file of this process grows beyond `room` bytes, whatever writes it.
class FullDisk {
public:
    explicit FullDisk(rlim_t room = 0) {
        ::getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit little{room, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &little);
    }
    ~FullDisk() {
        ::setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit before_{};
    void (*handler_)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

}  // namespace ovx
