#include "filtering/scanner_health.h"
namespace ovx {

void ScannerHealth::note(const std::string& scanner, const std::string& failure) {
    const std::scoped_lock hold(lock_);
    if (failure.empty())
        failures_.erase(scanner);
    else
        failures_[scanner] = failure;
}
std::map<std::string, std::string> ScannerHealth::getFailures() const {
    const std::scoped_lock hold(lock_);
    return failures_;
}
std::shared_ptr<const void> ScannerHealth::countWaiting() const {
    ++*waiting_;
    return {waiting_.get(), [all = waiting_](const void*) { --*all; }};
}

}  // namespace ovx
