#pragma once
#include <chrono>
#include <string>
#include <unordered_set>

#include "core/jobs/shared_places.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {

// Where the clients of all listening services come from. Any thread may call it.
class ConnectionMonitoring {
public:
    // Something has happened that concerns the connections of this client: each gets its signal set.
    void wake(const IPAddress& address);

private:
    friend class ConnectionMonitor;
    mutable platform::Mutex lock_;  // keeps the signals alive while they are set
    ByClient<std::unordered_multiset<platform::WakeUp*>> connections_ GUARDED_BY(lock_);
    SharedPlaces strangers_ GUARDED_BY(lock_);  // who has not logged in
};

// While it lives, the client of the connection that runs on this thread waits: for a name server that its sender has
// chosen, as a price or a test. Meanwhile its place is no safer than one that says nothing.
class ClientWaiting {
public:
    ClientWaiting();
    ~ClientWaiting();
    ClientWaiting(const ClientWaiting&) = delete;
    ClientWaiting& operator=(const ClientWaiting&) = delete;
};
// Lets it wait for its answer; a stop ends it.
void letClientWait(const platform::WakeUp& stop, std::chrono::milliseconds duration);

// So long a client has until it has logged in, above all when many come at once.
constexpr std::chrono::milliseconds settlingTime = std::chrono::seconds(10);

// One connection's entry in the register, for as long as it lives.
class ConnectionMonitor {
public:
    // The strangers of one place have `most` connections together: a further one ends others that have had their time.
    ConnectionMonitor(ConnectionMonitoring& all, const IPAddress& remote, platform::WakeUp& attention,
                      SharedPlaces::Guest& connection, std::uint64_t most);
    ~ConnectionMonitor();
    ConnectionMonitor(const ConnectionMonitor&) = delete;
    ConnectionMonitor& operator=(const ConnectionMonitor&) = delete;

    const std::string& news() const { return news_; }  // for the log, when others had to go
    void leaveStrangers();                             // its client has logged in

private:
    ConnectionMonitoring& all_;
    const IPAddress remote_;
    platform::WakeUp& attention_;
    SharedPlaces::Guest& connection_;
    std::string news_;
};

}  // namespace ovx
