#include "core/logs/logging.h"

#include "core/catalogue/message_store.h"
#include "core/files/paths.h"
#include "core/jobs/shared_places.h"
#include "core/logs/log_shares.h"
#include "core/text/strings.h"
#include "platform/clock.h"
namespace ovx {
namespace {

constexpr std::string_view debugMark = "***DEBUG*** -> ";

// Details repeat what clients have sent. Of each name and address in them the beginning is enough; of a text that is
// made of many, so is the beginning with the end, which often says what became of it.
constexpr std::size_t longestWord = 300, longestDetails = 4000, longestEnding = 300;
constexpr std::string_view cutMark = "...";

std::string cutDetails(std::string_view details) {
    if (details.size() <= longestWord) return std::string(details);
    std::string cut;
    for (std::size_t at = 0; at < details.size();) {
        const std::string_view word = details.substr(at, details.find_first_of(" ,;", at) - at);
        cut.append(truncateString(word, longestWord)).append(word.size() > longestWord ? cutMark : "");
        at += word.size();
        if (at < details.size()) cut += details[at++];
    }
    if (cut.size() <= longestDetails) return cut;
    const std::size_t ending = truncateString(cut, cut.size() - longestEnding).size();
    return std::string(truncateString(cut, longestDetails - longestEnding)).append(cutMark).append(cut, ending);
}

// "Success: Action=[...], Details=[...]"; a service's name stands in front of the action.
std::string resultText(std::string_view service, std::string_view action, std::string_view details, bool success) {
    std::string line = success ? "Success: " : "Failed: ";
    if (!service.empty()) line.append("Service=[").append(service).append("], ");
    line.append("Action=[").append(action);
    if (!details.empty()) line.append("], Details=[").append(cutDetails(details));
    return line += ']';
}
// Who guessed passwords, and where a mail came from, can be asked for years later.
bool isNeeded(std::string_view action, bool success) {
    return success ? action == "Complete Email Transaction" : action == "Login" || action == "Bind Request";
}
std::string errorText(std::string_view service, std::string_view action, std::string_view details,
                      std::string_view error) {
    return resultText(service, action, details, false).append(", Error=[").append(error).append("]");
}
}  // namespace

std::string withCause(std::string_view details, std::string_view cause) {
    if (details.empty() || cause.empty()) return std::string(details).append(cause);
    if (details.ends_with('.')) return std::string(details).append(" (").append(cause).append(")");
    return std::string(details).append(": ").append(cause);
}

Logging Logging::forClient(const IPAddress& address) const {
    Logging log = *this;
    log.prefix_ = address.toString();
    log.client_ = SharedPlaces::strangersAt(address);
    return log;
}
Logging Logging::forUser(std::string_view account) const {
    Logging log = *this;
    log.client_ = account;
    return log;
}

void Logging::logResult(std::string_view action, std::string_view details, bool success) const {
    if (isWritten()) write(resultText({}, action, details, success), false, isNeeded(action, success));
}
void Logging::logResult(std::string_view action, std::string_view details, platform::Done done) const {
    if (isWritten()) logResult(action, withCause(details, done.cause()), bool(done));
}
void Logging::logError(std::string_view action, std::string_view details, const Status& failure) const {
    if (isWritten())
        write(errorText({}, action, withCause(details, failure.cause()), texts_->getText(failure.error())), false,
              isNeeded(action, false));
}
void Logging::logDebugResult(std::string_view action, std::string_view details, bool success) const {
    if (isDebug()) write(resultText({}, action, details, success).insert(0, debugMark), true);
}
void Logging::logDebugError(std::string_view action, std::string_view details, const Status& failure) const {
    if (isDebug())
        write(errorText({}, action, withCause(details, failure.cause()), texts_->getText(failure.error()))
                  .insert(0, debugMark),
              true);
}
void Logging::logServiceResult(std::string_view service, std::string_view action, std::string_view details,
                               bool success) const {
    if (isWritten()) write(resultText(service, action, details, success), false);
}
void Logging::logServiceError(std::string_view service, std::string_view action, std::string_view details,
                              const Status& failure) const {
    if (isWritten())
        write(errorText(service, action, withCause(details, failure.cause()), texts_->getText(failure.error())), false);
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

void Logging::write(std::string line, bool debug, bool isNeeded) const {
    if (!prefix_.empty()) line.insert(0, prefix_ + " -> ");
    if (shares_ && !client_.empty() && !shares_->take(client_, line.size(), isNeeded, *log_)) return;
    (void)log_->writeLine(line, debug);
}

}  // namespace ovx
