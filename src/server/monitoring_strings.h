#pragma once
#include <mutex>
#include <string>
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
    mutable std::mutex lock_;
    StatusLines lines_;
};

}  // namespace ovx
