#pragma once
#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "core/message_id.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {

// Requests to initialise the server anew. Whoever administers it from afar posts one and waits; the engine takes them
// in their order, one at a time. Any thread may call it.
class MailSystemControl {
public:
    struct Outcome {
        bool succeeded = true;
        std::vector<MessageId> errors;
    };

    int post();
    // Waits for the outcome and forgets the request. Nothing when `stop` was set first: the service that asks may be
    // among those that are closed, and then it answers its client without an outcome.
    std::optional<Outcome> fetchResult(int id, const platform::WakeUp& stop);

    // For the engine.
    const platform::WakeUp& posted() const { return posted_; }  // set while requests may wait
    std::optional<int> takeNext();
    void complete(int id, Outcome outcome);

private:
    struct Request {
        explicit Request(int number) : id(number) {}
        const int id;
        bool taken = false, abandoned = false;  // nobody waits for it any more
        std::optional<Outcome> outcome;
        platform::WakeUp done;
    };
    std::shared_ptr<Request> find(int id) const NEEDS_LOCK(lock_);

    platform::Mutex lock_;
    int nextId_ GUARDED_BY(lock_) = 0;
    std::list<std::shared_ptr<Request>> requests_ GUARDED_BY(lock_);
    platform::WakeUp posted_;
};

}  // namespace ovx
