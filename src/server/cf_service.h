#pragma once
#include <string_view>

#include "core/jobs/loader_link.h"
#include "core/time/timed_event.h"
namespace ovx {

// The main program's end of its link with the loader. Without a name nobody is at the other end.
class CFService {
public:
    explicit CFService(std::string_view linkName);

    [[nodiscard]] bool acquireIsAlive() { return link_.isAlive.acquire(std::chrono::milliseconds(0)); }
    void release() { link_.isAlive.release(); }
    bool isBeAliveFree() const { return !link_.beAlive.isHeldBySomebody(); }
    const platform::WakeUp& letGo() { return link_.beAlive.whenFree(); }  // set once the loader wants it to end
    // Ends the loader too. False when it could not be told.
    [[nodiscard]] bool requestClose();

    // Tells the loader that the program does its work. Call it as often as you like: it speaks when it has something
    // new to say, and every ten seconds. For one thread.
    void sign(const SignOfLife& sign);

private:
    LoaderLink link_;
    SignOfLife lastSign_;
    TimedEvent nextSign_{std::chrono::seconds(10), true};
};

}  // namespace ovx
