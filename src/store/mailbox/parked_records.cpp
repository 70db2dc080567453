#include "store/mailbox/parked_records.h"
namespace ovx {

std::shared_ptr<const ParkedRecords::Records> ParkedRecords::latest() const {
    const std::scoped_lock hold(lock_);
    return records_;
}
bool ParkedRecords::change(const std::function<void(Records&)>& how) {
    const std::scoped_lock hold(lock_);
    auto next = std::make_shared<Records>(*records_);
    how(*next);
    if (*next == *records_) return false;
    records_ = std::move(next);
    setUpLog();
    return true;
}

ParkedRecords::LogSettings ParkedRecords::getLogSettings() const {
    const std::scoped_lock hold(lock_);
    return logSettings_;
}
void ParkedRecords::setLogSettings(const LogSettings& settings) {
    const std::scoped_lock hold(lock_);
    logSettings_ = settings;
    setUpLog();
}
void ParkedRecords::setUpLog() {
    const bool isWritten = records_->isUsable() && records_->group.enableAccountLogs;
    log_.setLevel(isWritten ? logSettings_.level : LogFile::Level::nothing);
    log_.setCacheKB(logSettings_.cacheKb);
    log_.setMaxSizeKB(logSettings_.fileSizeKb);
    if (records_->isUsable()) log_.setBaseName(records_->user.dir + "@@@logs\\access_");
}

}  // namespace ovx
