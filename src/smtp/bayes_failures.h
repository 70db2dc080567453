#pragma once
#include <string>
#include <utility>
#include <vector>

#include "core/result.h"
#include "platform/mutex.h"
namespace ovx {

// What went wrong with one request to the Bayesian filter, as the log tells it. Whoever asks shares it with the job
// that does the work.
class BayesFailures {
public:
    struct Failure {
        std::string details;
        Status status;
    };
    void add(std::string details, const Status& status) {
        const std::scoped_lock hold(lock_);
        if (failures_.size() < mostKept) failures_.push_back({std::move(details), status});
    }
    std::vector<Failure> get() const {
        const std::scoped_lock hold(lock_);
        return failures_;
    }

private:
    static constexpr std::size_t mostKept = 500;
    mutable platform::Mutex lock_;
    std::vector<Failure> failures_ GUARDED_BY(lock_);
};

}  // namespace ovx
