#include "core/logs/logging.h"

#include <algorithm>
#include <optional>

#include "core/catalogue/message_store.h"
#include "core/files/paths.h"
#include "core/jobs/shared_places.h"
#include "core/logs/log_shares.h"
#include "core/text/strings.h"
#include "platform/clock.h"
namespace ovx {
namespace {

// Details repeat what clients have sent. Of each name and address in them the beginning is enough; of a text that is
// made of many, so is the beginning with the end, which often says what became of it.
constexpr std::size_t longestWord = 300, longestDetails = 4000, longestEnding = 300;
constexpr std::string_view cutMark = "...";
// A stranger's line is no longer than a mail address can be, with the time in front and how often it came at the end.
constexpr std::size_t longestOfStranger = 320 - 32 - 24;

std::string cutDetails(std::string_view details, std::size_t mostOfWord, std::size_t most) {
    if (details.size() <= std::min(mostOfWord, most)) return std::string(details);
    std::string cut;
    for (std::size_t at = 0; at < details.size() && cut.size() <= 2 * most + longestEnding;) {
        const std::string_view word = details.substr(at, details.find_first_of(" ,;", at) - at);
        cut.append(truncateString(word, mostOfWord)).append(word.size() > mostOfWord ? cutMark : "");
        at += word.size();
        if (at < details.size()) cut += details[at++];
    }
    if (cut.size() <= most) return cut;
    const std::size_t longest = std::min(longestEnding, most / 3);
    const std::size_t ending = truncateString(details, details.size() - longest).size();
    return std::string(truncateString(cut, most - longest - cutMark.size())).append(cutMark).append(details, ending);
}
// The longest names are shortened first.
std::string cutForStranger(std::string_view details, std::size_t most) {
    for (const std::size_t mostOfWord : {200, 100, 60})
        if (std::string cut = cutDetails(details, mostOfWord, longestDetails); cut.size() <= most) return cut;
    return cutDetails(details, 60, most);
}
}  // namespace

// "Success: Action=[...], Details=[...]"; a service's name stands in front of the action, an error at the end.
struct Logging::Line {
    std::string_view service, action, details;
    bool success = true;
    std::optional<std::string> error = {};
    bool isDebug = false, isBlocked = false;

    // Who guessed passwords, and where a mail came from, can be asked for years later.
    LogShares::Need need() const {
        if (success) return action == "Complete Email Transaction" ? LogShares::Need::always : LogShares::Need::usual;
        const bool isLogin = action == "Login" || action == "Bind Request";
        return isLogin && !isBlocked ? LogShares::Need::needed : LogShares::Need::usual;
    }
    std::string text(bool isStranger) const {
        std::string line = isDebug ? "***DEBUG*** -> " : "";
        line += success ? "Success: " : "Failed: ";
        if (!service.empty()) line.append("Service=[").append(service).append("], ");
        line.append("Action=[").append(action);
        const std::string end = error ? "], Error=[" + *error + "]" : "]";
        if (details.empty()) return line += end;
        line += "], Details=[";
        constexpr std::size_t longestPrefix = 45, leastDetails = 40;  // "2001:db8:... -> "
        const std::size_t others = line.size() + end.size() + longestPrefix;
        if (!isStranger)
            line += cutDetails(details, longestWord, longestDetails);
        else if (need() == LogShares::Need::always)
            line += cutDetails(details, 100, longestDetails);  // it tells each recipient
        else
            line += cutForStranger(details,
                                   std::max(longestOfStranger - std::min(others, longestOfStranger), leastDetails));
        return line += end;
    }
};

std::string withCause(std::string_view details, std::string_view cause) {
    if (details.empty() || cause.empty()) return std::string(details).append(cause);
    if (details.ends_with('.')) return std::string(details).append(" (").append(cause).append(")");
    return std::string(details).append(": ").append(cause);
}

Logging Logging::forClient(const IPAddress& address) const {
    Logging log = *this;
    log.prefix_ = address.toString();
    log.client_ = SharedPlaces::strangersAt(address);
    log.isStranger_ = true;
    return log;
}
Logging Logging::forUser(std::string_view account) const {
    Logging log = *this;
    log.client_ = account;
    log.isStranger_ = false;
    return log;
}

void Logging::logResult(std::string_view action, std::string_view details, bool success) const {
    write({.service = {}, .action = action, .details = details, .success = success});
}
void Logging::logResult(std::string_view action, std::string_view details, platform::Done done) const {
    if (isWritten()) logResult(action, withCause(details, done.cause()), bool(done));
}
void Logging::logError(std::string_view action, std::string_view details, const Status& failure) const {
    logServiceError({}, action, details, failure);
}
void Logging::logDebugResult(std::string_view action, std::string_view details, bool success) const {
    if (isDebug()) write({.service = {}, .action = action, .details = details, .success = success, .isDebug = true});
}
void Logging::logDebugError(std::string_view action, std::string_view details, const Status& failure) const {
    if (!isDebug()) return;
    const std::string withItsCause = withCause(details, failure.cause());
    write({.service = {},
           .action = action,
           .details = withItsCause,
           .success = false,
           .error = texts_->getText(failure.error()),
           .isDebug = true});
}
void Logging::logServiceResult(std::string_view service, std::string_view action, std::string_view details,
                               bool success) const {
    write({.service = service, .action = action, .details = details, .success = success});
}
void Logging::logServiceError(std::string_view service, std::string_view action, std::string_view details,
                              const Status& failure) const {
    if (!isWritten()) return;
    const std::string withItsCause = withCause(details, failure.cause());
    write({.service = service,
           .action = action,
           .details = withItsCause,
           .success = false,
           .error = texts_->getText(failure.error()),
           .isBlocked = failure.error() == MessageId::ipTemporarilyBlocked});
}

void Logging::deleteOldLogFiles(bool use, unsigned days, std::string_view folder) const {
    constexpr platform::FileTime day = platform::FileTime(24) * 3600 * 1'000'000'000;
    if (!use) return;
    const auto files = platform::listFolder(folder, platform::Entries::files);
    if (!files) return logResult("Log Cleanup", {}, platform::Done(files.cause()));
    unsigned deleted = 0;
    for (const auto& file : *files) {
        const bool isNumberedLog = file.name.ends_with(".txt") && file.name.find('_') != file.name.npos;
        const bool isOld = days == 0 || (platform::now() - file.lastWrite) / day >= platform::FileTime(days);
        if (isNumberedLog && isOld && platform::removeFile(ensureTrailingBackslash(folder) + file.name)) ++deleted;
    }
    if (deleted > 0) logResult("Log Cleanup", "Deleted " + std::to_string(deleted) + " files.", true);
}

void Logging::write(const Line& line) const {
    if (!isWritten()) return;
    const std::string text = line.text(isStranger_), whole = prefix_.empty() ? text : prefix_ + " -> " + text;
    if (shares_ && !client_.empty()) {
        const LogShares::Need need = line.need();
        const bool isCompared = !line.isDebug && need != LogShares::Need::always;
        if (isCompared && shares_->isRepeated(client_ + "\n" + text, whole, !line.success, *log_)) return;
        if (!shares_->take(client_, whole.size(), need, *log_)) return;
    }
    (void)log_->writeLine(whole, line.isDebug);
}

void Logging::tellWhatWasLeftOut() const {
    if (!shares_) return;
    for (const LogShares::Repeats& one : shares_->takeRepeats(*log_))
        (void)log_->writeLine(one.line + ", " + std::to_string(one.count) + " times more");
    const std::string news = shares_->takeNews(*log_);
    if (!news.empty()) logResult("Log", "Left out " + news + ".", true);
}

}  // namespace ovx
