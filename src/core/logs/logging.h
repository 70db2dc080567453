#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "core/ip_address.h"
#include "core/logs/log_file.h"
#include "core/result.h"
namespace ovx {
class LogShares;
class MessageStore;

// The details of a log line with the cause of a failure behind them, when there is one.
std::string withCause(std::string_view details, std::string_view cause);
inline std::string withCause(std::string_view details, platform::Cause cause) {
    return withCause(details, cause.text());
}

// The wording of every log line: "Success: Action=[...], Details=[...]", "Failed: ...". However long the names and
// addresses are that a client has sent, little of them is written. Copy it freely; the log file and the texts outlive
// it.
class Logging {
public:
    Logging(LogFile& log, const MessageStore& texts, LogShares* shares = nullptr)
        : log_(&log), texts_(&texts), shares_(shares) {}
    // The same log for one client, whose address stands in front of each line. He has his share of it, and no more;
    // until he has logged in, his lines are short.
    Logging forClient(const IPAddress& address) const;
    // He has logged in: others at his address have theirs apart. Without a name he may write all he wants.
    Logging forUser(std::string_view account) const;

    void logResult(std::string_view action, std::string_view details, bool success) const;
    // These two tell the cause of a failure behind the details.
    void logResult(std::string_view action, std::string_view details, platform::Done done) const;
    void logError(std::string_view action, std::string_view details, const Status& failure) const;
    // Written at the debug level only.
    void logDebugResult(std::string_view action, std::string_view details, bool success) const;
    void logDebugError(std::string_view action, std::string_view details, const Status& failure) const;
    bool isDebug() const { return log_->getLevel() == LogFile::Level::debug; }
    // "Success: Service=[...], Action=[...]", as the accounts write it.
    void logServiceResult(std::string_view service, std::string_view action, std::string_view details,
                          bool success) const;
    void logServiceError(std::string_view service, std::string_view action, std::string_view details,
                         const Status& failure) const;

    // Deletes numbered logs whose last line is at least `days` days old, and logs how many.
    void deleteOldLogFiles(bool use, unsigned days, std::string_view folder) const;

    // How often clients repeated what stands there once, and how much was beyond their shares. Call it now and then; it
    // is told once a minute.
    void tellWhatWasLeftOut() const;

    LogFile& file() const { return *log_; }

private:
    bool isWritten() const { return log_->getLevel() != LogFile::Level::nothing; }
    struct Line;
    void write(const Line& line) const;
    LogFile* log_;
    const MessageStore* texts_;
    LogShares* shares_;
    std::string prefix_, client_;
    bool isStranger_ = false;
};

}  // namespace ovx
