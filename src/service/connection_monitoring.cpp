#include "service/connection_monitoring.h"

namespace ovx {

std::size_t ConnectionMonitoring::countMatching(const IPAddress& address) const {
    std::scoped_lock hold(lock_);
    const auto found = connections_.find(address);
    return found == connections_.end() ? 0 : found->second.size();
}

void ConnectionMonitoring::wake(const IPAddress& address) {
    std::scoped_lock hold(lock_);
    if (const auto found = connections_.find(address); found != connections_.end())
        for (platform::WakeUp* attention : found->second) attention->set();
}

ConnectionMonitor::ConnectionMonitor(ConnectionMonitoring& all, const IPAddress& remote, platform::WakeUp& attention)
    : all_(all), remote_(remote), attention_(attention) {
    std::scoped_lock hold(all_.lock_);
    all_.connections_[remote_].insert(&attention_);
}

ConnectionMonitor::~ConnectionMonitor() {
    std::scoped_lock hold(all_.lock_);
    auto& ofAddress = all_.connections_.at(remote_);
    ofAddress.erase(ofAddress.find(&attention_));
    if (ofAddress.empty()) all_.connections_.erase(remote_);
}

}  // namespace ovx
