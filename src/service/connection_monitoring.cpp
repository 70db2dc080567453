#include "service/connection_monitoring.h"

namespace ovx {

void ConnectionMonitoring::wake(const IPAddress& address) {
    std::scoped_lock hold(lock_);
    if (const auto found = connections_.find(address); found != connections_.end())
        for (platform::WakeUp* attention : found->second) attention->set();
}

ConnectionMonitor::ConnectionMonitor(ConnectionMonitoring& all, const IPAddress& remote, platform::WakeUp& attention,
                                     SharedPlaces::Guest& connection, std::uint64_t most)
    : all_(all), remote_(remote), attention_(attention), connection_(connection) {
    std::scoped_lock hold(all_.lock_);
    all_.connections_[remote_].insert(&attention_);
    const std::string place = SharedPlaces::strangersAt(remote_);
    news_ = all_.strangers_.enter(connection_, {place}).news;  // then the next line has none
    news_ += all_.strangers_.reduce(place, most, settlingTime);
}

ConnectionMonitor::~ConnectionMonitor() {
    std::scoped_lock hold(all_.lock_);
    auto& ofAddress = all_.connections_.at(remote_);
    ofAddress.erase(ofAddress.find(&attention_));
    if (ofAddress.empty()) all_.connections_.erase(remote_);
    all_.strangers_.leave(connection_);
}

void ConnectionMonitor::leaveStrangers() {
    std::scoped_lock hold(all_.lock_);
    all_.strangers_.leave(connection_);
}

}  // namespace ovx
