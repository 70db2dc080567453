#include "filtering/antivirus_scanner.h"

#include <atomic>
#include <utility>

#include "core/catalogue/message_store.h"
#include "core/files/file_access.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "filtering/filter_action.h"
#include "message/email_troubles.h"
#include "platform/files.h"
namespace ovx {
namespace {

using std::chrono::minutes;

constexpr minutes longestScan(5), longestTest(1);
constexpr int mostFiles = 10;  // each is a start of the program
constexpr int lowNiceness = 10, highNiceness = -5;

// "scan\AV7~1": no two scans of this process share one.
std::string nextFile() {
    static std::atomic<unsigned> counter{0};
    return "scan\\AV" + uintToString(++counter) + "~1";
}

// Gone when its scan is over.
class ScanFile {
public:
    explicit ScanFile(std::string path) : path_(std::move(path)) {}
    ~ScanFile() { (void)platform::removeFile(path_); }
    ScanFile(const ScanFile&) = delete;
    ScanFile& operator=(const ScanFile&) = delete;
    const std::string& path() const { return path_; }

private:
    const std::string path_;
};

bool writeRawMessage(const Email& mail, const std::string& path) {
    platform::File file(path, platform::File::Open::createEmpty);
    return file.isOpen() && mail.writeTextTo(file);
}

// Scanners go by it. It comes from a stranger.
std::string extensionOf(std::string_view fileName) {
    std::string extension(getFileExtension(fileName));
    removeInvalidChars(extension, {});
    return extension.empty() ? "" : "." + extension.substr(0, 16);
}

EmailPtr readCleaned(const Email& old, const std::string& path) {
    EmailPtr mail = createEmail(old.wasSenderTrustedAtCreation(), old.getRemoteIp());
    FileAccessTxt file;
    file.allowBareLF();  // as the scanner may write them
    if (!mail || !file.open(path)) return nullptr;
    mail->copyEnvelopeFrom(old);
    mail->takePartInTurnOf(old);
    for (std::string line; file.readLine(line);)
        if (!mail->appendLine(line)) return nullptr;
    return !file.hasFailed() && mail->finishData() ? std::move(mail) : nullptr;
}

}  // namespace

AntivirusScanner::AntivirusScanner(const AntivirusScannerSettings& settings, GenSystems& systems, Logging log,
                                   const platform::WakeUp& stop, ScannerHealth& health, IfItFails ifItFails)
    : settings_(settings),
      systems_(systems),
      log_(std::move(log)),
      stop_(stop),
      health_(health),
      ifItFails_(ifItFails),
      tags_(FilterTagContext::Kind::scanner, settings.name, systems.general.get()->adminEmail) {}

FilterResult AntivirusScanner::check(EmailPtr& mail, std::vector<EmailPtr>& newMails, bool& stopFiltering) const {
    Findings found = scan(mail, What::everything);
    if (found.verdict == Verdict::notNow) return FilterResult::notNow;
    const bool isInfected = found.verdict == Verdict::infected;
    log_.logResult(isInfected ? "Virus Found, Performing Actions" : "No Virus Found", settings_.name, true);
    return isInfected ? performActions(mail, newMails, std::move(found), stopFiltering) : FilterResult::passed;
}

// --- Scanning ---

// Where parts may have been missed, or are too many, the raw message is scanned whatever the settings say.
AntivirusScanner::Findings AntivirusScanner::scan(EmailPtr& mail, What what) const {
    Findings found;
    const std::string file = nextFile();
    const MailReader& reader = mail->getReader();
    int files = 0;
    for (int part = 0; part < reader.getPartCount() && files <= mostFiles; ++part)
        files += reader.partHasFileName(part, scannedNames());
    const bool isSplit = what == What::everything && !reader.isBadEmailNotice() && files <= mostFiles;
    if (!isSplit || settings_.scanEntireMail || reader.hasUnreadParts()) {
        const Answer answer = judge(scanRawMessage(mail, file, found.isCleaned));
        if (answer == Answer::notNow) found.verdict = Verdict::notNow;
        found.rawMessage = answer == Answer::virus;
    }
    const int partCount = isSplit ? mail->getReader().getPartCount() : 0;
    for (int part = 0; part < partCount && found.verdict != Verdict::notNow; ++part) {
        const Answer answer = judge(scanPart(*mail, part, file));
        if (answer == Answer::notNow) found.verdict = Verdict::notNow;
        if (answer == Answer::virus) found.parts.push_back(part);
    }
    const bool isFound = found.rawMessage || !found.parts.empty();
    if (isFound && found.verdict != Verdict::notNow) found.verdict = Verdict::infected;
    return found;
}

AntivirusScanner::Answer AntivirusScanner::scanRawMessage(EmailPtr& mail, const std::string& name,
                                                          bool& isCleaned) const {
    const ScanFile file(name + ".mailscan");
    if (!writeRawMessage(*mail, file.path())) return cannotScan();
    (void)platform::setLastWriteTime(file.path(), 0);  // so that any change shows
    const auto state = [&] {
        return std::pair(platform::lastWriteTime(file.path()), platform::getFileSize(file.path()).value_or(0));
    };
    const auto before = state();
    const Answer answer = run(*mail, file.path());
    const auto after = state();
    if (answer != Answer::virus || after == before || after.second == 0) return answer;
    if (EmailPtr cleaned = readCleaned(*mail, file.path())) {
        mail = std::move(cleaned);
        isCleaned = true;
    }
    return answer;
}
AntivirusScanner::Answer AntivirusScanner::scanPart(const Email& mail, int part, const std::string& name) const {
    const auto fileName = mail.getReader().getPartFileName(part, scannedNames());
    if (!fileName) return Answer::clean;
    const ScanFile file(name + extensionOf(*fileName));
    if (!mail.getReader().writePartContentToFile(part, file.path())) return cannotScan();
    return run(mail, file.path());
}

// Nothing is known of the message, so that it stays where it is until the disk takes the file.
AntivirusScanner::Answer AntivirusScanner::cannotScan() const {
    fail("Scan Email", {MessageId::accessFailed, whyUnwritable("scan\\")});
    return Answer::notNow;
}

void AntivirusScanner::fail(std::string_view action, const Status& error) const {
    log_.logError(action, settings_.name, error);
    health_.note(settings_.name, error.cause().empty() ? systems_.messages.getText(error.error()) : error.cause());
}

AntivirusScanner::Answer AntivirusScanner::judge(Answer answer) const {
    if (answer != Answer::failed) return answer;
    if (ifItFails_ == IfItFails::wait) return Answer::notNow;
    return settings_.useFailureIsVirus ? Answer::virus : Answer::clean;
}

// --- Running the program ---

AntivirusScanner::Answer AntivirusScanner::run(const Email& mail, const std::string& file) const {
    ProgramStart program = tags_.fillCommand(mail, settings_.application, settings_.arguments, file);
    program.limit = longestScan;
    if (settings_.scanPriority != AntivirusScannerSettings::normal)
        program.niceness = settings_.scanPriority == AntivirusScannerSettings::low ? lowNiceness : highNiceness;
    Status error;
    const Answer answer = start(program, file, error);
    if (answer == Answer::failed)
        fail("Scan File", error);
    else if (answer != Answer::notNow)
        health_.note(settings_.name, {});
    return answer;
}

AntivirusScanner::Answer AntivirusScanner::start(ProgramStart& program, const std::string& file, Status& error) const {
    using End = ProgramRun::End;
    program.stop = &stop_;
    if (platform::fileIsAbsent(program.arguments.front())) {
        error = MessageId::antivirusApplicationDoesNotExist;
        return Answer::failed;
    }
    const ProgramRun result = runProgram(program);
    if (result.end == End::stopped) return Answer::notNow;
    if (result.end != End::finished) {
        error = {result.end == End::notStarted ? MessageId::notEnoughResources : MessageId::accessFailed,
                 result.describeEnd()};
        return Answer::failed;
    }
    if (!settings_.checkForFileDeletion) {
        if (const auto hasVirus = settings_.reportsVirus(result.exitCode))
            return *hasVirus ? Answer::virus : Answer::clean;
        error = {MessageId::invalidApplicationReturnValue, result.describeEnd()};
        return Answer::failed;
    }
    const auto left = platform::getFileSize(file);
    if (left || left.isAbsent()) return left ? Answer::clean : Answer::virus;
    error = {MessageId::accessFailed, left.cause()};
    return Answer::failed;
}

// --- What happens to an infected message ---

FilterResult AntivirusScanner::performActions(EmailPtr& mail, std::vector<EmailPtr>& newMails, Findings found,
                                              bool& stopFiltering) const {
    bool isKnown = true;  // an action that writes the message anew can move its parts
    bool mustBeClean = false;
    for (const AntivirusFilterActionSettings& settings : settings_.actions) {
        const AntivirusFilterAction action(settings, tags_, systems_, log_);
        const Email* before = mail.get();
        if (!settings.isAboutInfectedParts()) {
            stopFiltering = action.run(mail, newMails) == FilterAction::Then::stopFiltering;
            if (stopFiltering) break;
        } else if (mail) {
            if (!std::exchange(isKnown, true)) found = scan(mail, What::everything);
            if (found.verdict == Verdict::notNow) return FilterResult::notNow;
            const bool strips = settings.type == FilterActionType::stripAllInfectedParts;
            // Without an infected part it is the whole message, unless the scanner has cleaned that already.
            const bool isLeft = found.verdict == Verdict::infected && !(found.isCleaned && found.parts.empty());
            if (isLeft && !action.performOnInfectedParts(mail, found.parts) && strips) return FilterResult::notNow;
            mustBeClean = mustBeClean || (strips && found.rawMessage);
        }
        isKnown = isKnown && mail.get() == before;
    }
    if (mail && mustBeClean) return destroyIfInfected(mail);
    return mail ? FilterResult::passed : FilterResult::dropped;
}

// What was found in the raw message may be where nothing can be stripped.
FilterResult AntivirusScanner::destroyIfInfected(EmailPtr& mail) const {
    const Findings rest = scan(mail, What::rawMessage);
    if (rest.verdict == Verdict::notNow) return FilterResult::notNow;
    if (rest.verdict == Verdict::clean) return FilterResult::passed;
    log_.logResult("MIME Virus Found, Destroying Email", settings_.name, true);
    mail.reset();
    return FilterResult::dropped;
}

// --- Self test ---

Status AntivirusScanner::selfTest() const {
    const Result<bool> virus = findsVirusIn(makeTestVirus());
    if (!virus) return virus.status();
    const Result<bool> harmless = findsVirusIn("NONE VIRUS FILE TEST");
    if (!harmless) return harmless.status();
    return *virus && !*harmless ? Status() : Status(MessageId::scannerMissedTestVirus);
}

Result<bool> AntivirusScanner::findsVirusIn(std::string_view content) const {
    const ScanFile file(nextFile() + ".exe");
    ProgramStart program = filterCommand(settings_.application, settings_.arguments, file.path());
    program.limit = longestTest;
    Status error = statusOf(platform::File(file.path(), platform::File::Open::createEmpty).write(content),
                            MessageId::accessFailed);
    const Answer answer = error ? start(program, file.path(), error) : Answer::failed;
    if (answer == Answer::notNow) error = MessageId::accessFailed;
    if (answer == Answer::clean || answer == Answer::virus) return answer == Answer::virus;
    log_.logError("Scan Test Virus", settings_.name, error);
    return error;
}

// In two halves, or scanners would take this program for one.
std::string makeTestVirus() {
    constexpr std::string_view start = R"(X5O!P%@AP[4\PZX54(P^)7CC)7}$EICAR)",
                               end = "-STANDARD-ANTIVIRUS-TEST-FILE!$H+H*";
    return std::string(start).append(end);
}

}  // namespace ovx
