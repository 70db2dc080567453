#pragma once
#include <cstddef>
#include <unordered_set>

#include "core/ip_address.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {

// Which clients hold how many connections, over all listening services. Any thread may call it.
class ConnectionMonitoring {
public:
    std::size_t countMatching(const IPAddress& address) const;
    // Something has happened that concerns the connections of this client: each gets its signal set.
    void wake(const IPAddress& address);

private:
    friend class ConnectionMonitor;
    mutable platform::Mutex lock_;  // keeps the signals alive while they are set
    ByClient<std::unordered_multiset<platform::WakeUp*>> connections_ GUARDED_BY(lock_);
};

// One connection's entry in the register, for as long as it lives.
class ConnectionMonitor {
public:
    ConnectionMonitor(ConnectionMonitoring& all, const IPAddress& remote, platform::WakeUp& attention);
    ~ConnectionMonitor();
    ConnectionMonitor(const ConnectionMonitor&) = delete;
    ConnectionMonitor& operator=(const ConnectionMonitor&) = delete;

private:
    ConnectionMonitoring& all_;
    const IPAddress remote_;
    platform::WakeUp& attention_;
};

}  // namespace ovx
