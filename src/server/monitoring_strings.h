#pragma once
#include <string>

#include "platform/mutex.h"
namespace ovx {

// The status of the running system in words, a line for each part of it.
struct StatusLines {
    std::string summary, smtp, pop3, imap4, webMail, ldap, outMail, pop3Retr, remoteAdmin;

    bool operator==(const StatusLines&) const = default;
};

// The latest lines. The engine refreshes them; any thread may read them.
class MailSystemMonitoringStrings {
public:
    void setAll(StatusLines lines) {
        std::scoped_lock hold(lock_);
        lines_ = std::move(lines);
    }
    StatusLines getAll() const {
        std::scoped_lock hold(lock_);
        return lines_;
    }

private:
    mutable platform::Mutex lock_;
    StatusLines lines_ GUARDED_BY(lock_);
};

}  // namespace ovx
