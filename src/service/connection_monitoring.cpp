#include "service/connection_monitoring.h"

#include <algorithm>
namespace ovx {

std::size_t ConnectionMonitoring::countMatching(const IPAddress& address) const {
    std::scoped_lock hold(lock_);
    return connections_.count(address);
}

void ConnectionMonitoring::wake(const IPAddress& address) {
    std::scoped_lock hold(lock_);
    const auto [first, last] = connections_.equal_range(address);
    std::for_each(first, last, [](const auto& connection) { connection.second->set(); });
}

ConnectionMonitor::ConnectionMonitor(ConnectionMonitoring& all, const IPAddress& remote, platform::WakeUp& attention)
    : all_(all) {
    std::scoped_lock hold(all_.lock_);
    place_ = all_.connections_.emplace(remote, &attention);
}

ConnectionMonitor::~ConnectionMonitor() {
    std::scoped_lock hold(all_.lock_);
    all_.connections_.erase(place_);
}

}  // namespace ovx
