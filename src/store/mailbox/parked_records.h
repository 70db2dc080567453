#pragma once
#include <functional>
#include <memory>

#include "platform/mutex.h"
#include "store/account_control.h"
namespace ovx {

// What the registry last said of an account, and the account's own log, which is set up by that. Any thread may call
// it, and none waits here for an operation.
class ParkedRecords {
public:
    // The records that make up the account's rights. A change puts a new set in place of the old one.
    struct Records {
        Domain domain;
        User user;
        Group group;
        bool removed = false;
        bool operator==(const Records&) const = default;
        bool isUsable() const {
            return !removed && user.enabled && group.enableUsers && domain.enabled && !user.dir.empty();
        }
    };
    using LogSettings = AccountControl::AccessLogSettings;

    std::shared_ptr<const Records> latest() const;
    bool change(const std::function<void(Records&)>& how);  // false when they stay as they were

    LogSettings getLogSettings() const;
    void setLogSettings(const LogSettings& settings);
    LogFile& log() { return log_; }

private:
    void setUpLog() NEEDS_LOCK(lock_);

    LogFile log_;  // locks itself
    mutable platform::Mutex lock_;
    std::shared_ptr<const Records> records_ GUARDED_BY(lock_) = std::make_shared<const Records>();
    LogSettings logSettings_ GUARDED_BY(lock_);
};

}  // namespace ovx
