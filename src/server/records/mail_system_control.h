#pragma once
#include <list>
#include <mutex>
#include <optional>
#include <vector>

#include "core/message_id.h"
#include "platform/wake_up.h"
namespace ovx {

// Requests to initialise the server anew. Whoever administers it from afar posts one and waits; the engine takes them in
// their order, one at a time. Any thread may call it.
class MailSystemControl {
public:
    int post();
    // Waits for the outcome and forgets the request; nothing when `stop` was set first. The service that asks may be among
    // those that are stopped: then it answers its client without an outcome.
    struct Outcome {
        bool succeeded = true;
        std::vector<MessageId> errors;
    };
    std::optional<Outcome> waitForResult(int id, const platform::WakeUp& stop);

    // For the engine.
    const platform::WakeUp& posted() const { return posted_; }  // set while requests wait
    unsigned pendingCount() const;
    std::optional<int> takeNext();
    void complete(int id, Outcome outcome);

    bool isDone(int id) const;     // true for one that is unknown
    Outcome fetchResult(int id);  // success for one that is unknown

private:
    struct Request {
        int id;
        bool taken = false;
        std::optional<Outcome> outcome;
        platform::WakeUp done;
    };
    mutable std::mutex lock_;  // guards everything below
    int nextId_ = 0;
    std::list<Request> requests_;
    platform::WakeUp posted_;
};

}  // namespace ovx
