#pragma once
#include <mutex>

// A std::mutex, taken by `std::scoped_lock` or `std::unique_lock` as ever, and words that say what it is for:
//
//     void start() NEEDS_LOCK(lock_);  // whoever calls it holds the lock
//
//     mutable platform::Mutex lock_;
//     unsigned running_ GUARDED_BY(lock_) = 0;  // whoever uses it does
//
// A lambda is a function of its own: `[&]() NEEDS_LOCK(lock_) { return running_ == 0; }`.
//
// `.ci/run` and the preset "fuzz" build with clang, which refuses code that breaks them; others see nothing of them.
#ifndef __clang__
#define GUARDED_BY(lock)
#define NEEDS_LOCK(lock)
namespace ovx::platform {
using Mutex = std::mutex;
}
#else
#define GUARDED_BY(lock) __attribute__((guarded_by(lock)))
#define NEEDS_LOCK(lock) __attribute__((requires_capability(lock)))
namespace ovx::platform {
class __attribute__((capability("mutex"))) Mutex : public std::mutex {};
}  // namespace ovx::platform

// The library's own say nothing that clang could follow. These wait on a std::condition_variable as well.
template <>
class __attribute__((scoped_lockable)) std::unique_lock<ovx::platform::Mutex> : public std::unique_lock<std::mutex> {
public:
    explicit unique_lock(ovx::platform::Mutex& mutex) __attribute__((acquire_capability(mutex)))
    : std::unique_lock<std::mutex>(mutex) {}
    ~unique_lock() __attribute__((release_capability())) {}
    void lock() __attribute__((acquire_capability())) { std::unique_lock<std::mutex>::lock(); }
    void unlock() __attribute__((release_capability())) { std::unique_lock<std::mutex>::unlock(); }
};
template <>
class __attribute__((scoped_lockable)) std::scoped_lock<ovx::platform::Mutex> {
public:
    explicit scoped_lock(ovx::platform::Mutex& mutex) __attribute__((acquire_capability(mutex))) : hold_(mutex) {}
    ~scoped_lock() __attribute__((release_capability())) {}

private:
    const std::scoped_lock<std::mutex> hold_;
};
#endif
