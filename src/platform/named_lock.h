#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "platform/wake_up.h"
namespace ovx::platform {

// A lock that processes share by its name. It is free again when its holder releases it or dies.
class NamedLock {
public:
    explicit NamedLock(std::string_view name);
    ~NamedLock();
    NamedLock(const NamedLock&) = delete;
    NamedLock& operator=(const NamedLock&) = delete;

    [[nodiscard]] bool acquire(std::chrono::milliseconds limit);
    void release();
    bool isHeldBySomebody() const;  // never keeps it
    // Becomes set, without polling, once nobody holds the lock, and stays so. For a lock that others hold.
    const WakeUp& whenFree();
    // For a name that is never used again.
    void removeName() const;

private:
    struct Watch;
    int fd_ = -1;
    bool held_ = false;
    std::string path_;
    std::shared_ptr<Watch> watch_;
};

}  // namespace ovx::platform
