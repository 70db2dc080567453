#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <string>

#include "core/result.h"
#include "platform/mutex.h"
namespace ovx {

// How the external scanners fare, for the administrators' overview: which of them fail, and how many messages wait for
// that. Any thread may ask and tell.
class ScannerHealth {
public:
    void note(const std::string& scanner, const std::string& failure);  // of its last run; empty when it worked
    std::map<std::string, std::string> getFailures() const;             // by the scanners' names
    // One message more, for as long as somebody keeps the answer.
    std::shared_ptr<const void> countWaiting() const;
    unsigned getWaitingCount() const { return *waiting_; }

private:
    const std::shared_ptr<std::atomic<unsigned>> waiting_ = std::make_shared<std::atomic<unsigned>>(0);
    mutable platform::Mutex lock_;
    std::map<std::string, std::string> failures_ GUARDED_BY(lock_);
};

}  // namespace ovx
