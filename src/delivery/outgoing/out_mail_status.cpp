#include "delivery/outgoing/out_mail_status.h"

#include <algorithm>
#include <random>
#include <utility>

#include "core/files/shared_flush.h"
#include "core/settings/settings_file.h"
#include "core/text/strings.h"
#include "message/email_troubles.h"
#include "message/server_mails.h"
namespace ovx {
namespace {
constexpr platform::FileTime minute = 60'000'000'000;

std::string toLocalText(platform::FileTime time) { return DateTime::fromFileTime(time).toText(); }

// The file has local times of the zone that it names, in minutes east of UTC; without one, of the machine's.
class FileTimes {
public:
    explicit FileTimes(std::optional<int> zone) : zone_(zone) {}
    // Nothing lies ahead: that time was written before somebody set the clock.
    platform::FileTime parse(std::string_view digits) const {
        const DateTime date = DateTime::fromText(digits);
        const auto time = date.isZero() ? std::nullopt : toUtc(date.toCalendar());
        return std::min(time.value_or(0), platform::now());
    }
    std::string toText(platform::FileTime time) const {
        return DateTime::fromFileTime(time + *zone_ * minute, false).toText();
    }

private:
    std::optional<platform::FileTime> toUtc(const platform::CalendarTime& local) const {
        if (!zone_) return platform::fromLocal(local);
        const auto time = platform::fromUtc(local);
        return time ? std::optional(*time - *zone_ * minute) : time;
    }
    const std::optional<int> zone_;
};

std::string makeFileName(unsigned sequence, platform::FileTime time) {
    static thread_local std::minstd_rand random{std::random_device{}()};
    return uintToString(sequence) + "_" + toLocalText(time) + "_" +
           uintToString(std::uniform_int_distribution<unsigned>(0, 999999)(random)) + ".ini";
}
platform::Done writeText(const Email& mail, std::string_view firstField, const std::string& path) {
    if (firstField.empty()) {
        const platform::Done linked = platform::linkOrCopy(mail.getTempFilePath(), path);
        return linked.isAbsent() ? whyUnreadable(mail) : linked;
    }
    platform::File file(path, platform::File::Open::createNew);
    if (!file.isOpen()) return file.whyNotOpen();
    platform::Done done = file.write(std::string(firstField) + "\r\n");
    if (done && !mail.readText([&](std::string_view piece) { return bool(done = file.write(piece)); }) && done)
        done = whyUnreadable(mail);
    if (!done) (void)platform::removeFile(path);
    return done;
}
}  // namespace

unsigned OutMailStatus::getBodySizeKB() const {
    return unsigned((platform::getFileSize(getBodyPath()).value_or(0) + 512) / 1024);
}

platform::Done OutMailStatus::createFromEmail(std::string_view folder, const Email& mail, std::string_view firstField,
                                              unsigned sequence) {
    *this = {};
    folder_ = folder;
    queueEntryTime = platform::now();
    for (const Recipient& recipient : mail.getRecipients()) notSentTo.push_back({recipient, {}});
    from = mail.getEnvelopeSender();
    tellsSender = maySenderBeTold(mail);
    isOfServer = from.empty() && !mail.getEnvelope().isListCopy;
    originalFromIp = mail.getRemoteIp();
    platform::Done done;
    int attempts = 0;
    do {
        fileName_ = makeFileName(sequence, queueEntryTime);
        done = writeText(mail, firstField, getBodyPath());
    } while (done.cause().isTaken() && ++attempts < 5);
    if (!done) return done;
    done = platform::File(getSparePath(), platform::File::Open::createEmpty).write(text());
    if (!done) (void)removeFiles();
    return done;
}

platform::Done OutMailStatus::makeSafe(SharedFlush& folderFlush, std::chrono::milliseconds patience) const {
    std::unique_lock hold(files_->lock);
    files_->settled.wait_for(hold, patience,
                             [&]() NEEDS_LOCK(files_->lock) { return files_->isSaved || files_->isRemoved; });
    if (files_->isRemoved) return {};
    platform::Done done = files_->isSaved ? platform::Done() : useSpare();
    hold.unlock();
    if (done) done = folderFlush.flush(folder_);
    if (!done) (void)removeFiles();
    return done;
}

OutMailStatus::Loaded OutMailStatus::load(std::string_view folder, std::string_view fileName) {
    *this = {};
    folder_ = folder;
    fileName_ = fileName;
    SettingsFileIni file(true);
    notLoaded_ = file.load(getStatusPath()).cause();
    if (notLoaded_) return notLoaded_.isAbsent() ? Loaded::gone : Loaded::notNow;
    const FileTimes times(file.getInt("utcoffsetmins"));
    queueEntryTime = times.parse(file.getValue("queueentrytime").value_or(""));
    if (queueEntryTime == 0) queueEntryTime = platform::now();
    lastSendAttemptTime = times.parse(file.getValue("lastsendattempttime").value_or(""));
    sendAttemptCount = file.getUInt("sendattemptcount").value_or(0);
    warningSent = file.getBool("warningsent").value_or(false);
    from.loadAddress(file, "from");
    tellsSender = file.getBool("tellssender").value_or(true);
    isOfServer = file.getBool("isofserver").value_or(false);
    NameList owners;  // older files name them for all recipients together
    readValue(file, "redirectedby", owners);
    originalFromIp = IPAddress(file.getValue("originalfromip").value_or(""));
    if (const SettingsFileIni* section = file.getSection("notsentto"))
        for (std::size_t i = 0; i < section->getSectionCount(); ++i) {
            const SettingsFileIni& entry = section->getSectionAt(i);
            Waiting waiting;
            const auto reason = entry.getValue("reason");
            if (!waiting.address.loadAddress(entry, "address") || !reason) continue;
            loadRecipient(entry, waiting.address);
            waiting.address.sentOnBy.addAll(owners);
            waiting.outcome = RecipientOutcome::remembered(*reason);
            notSentTo.push_back(std::move(waiting));
        }
    if (const SettingsFileIni* section = file.getSection("sentto"))
        for (std::size_t i = 0; i < section->getValueCount(); ++i) sentTo.emplace_back().loadAddressAt(*section, i);
    notLoaded_ = platform::getFileSize(getBodyPath()).cause();
    if (notLoaded_.isAbsent() || (notSentTo.empty() && sentTo.empty())) return Loaded::damaged;
    const std::scoped_lock hold(files_->lock);
    files_->isTextFlushed = files_->isSaved = true;
    return notLoaded_ ? Loaded::notNow : Loaded::yes;
}

platform::Done OutMailStatus::save() const {
    const std::scoped_lock hold(files_->lock);
    return files_->isRemoved ? platform::Done() : write();
}
// The text first: nobody finds a status and half a message.
platform::Done OutMailStatus::flushText() const {
    if (files_->isTextFlushed) return {};
    platform::File text(getBodyPath(), platform::File::Open::read);
    const platform::Done flushed = text.isOpen() ? text.flush() : text.whyNotOpen();
    files_->isTextFlushed = flushed;
    return flushed;
}
platform::Done OutMailStatus::useSpare() const {
    if (const platform::Done flushed = flushText(); !flushed) return flushed;
    platform::File spare(getSparePath(), platform::File::Open::read);
    platform::Done done = spare.isOpen() ? spare.flush() : spare.whyNotOpen();
    spare.close();
    if (done) done = platform::renameOver(getSparePath(), getStatusPath());
    files_->isSaved = done;
    return done;
}
platform::Done OutMailStatus::write() const {
    if (fileName_.empty()) return platform::Cause::absent();
    if (const platform::Done flushed = flushText(); !flushed) return flushed;
    const platform::Done saved = platform::replaceFile(getStatusPath(), text()).cause();
    if (saved && !std::exchange(files_->isSaved, true)) (void)platform::removeFile(getSparePath());
    files_->settled.notify_all();
    return saved;
}
std::string OutMailStatus::text() const {
    SettingsFileIni file(true);
    const int zone = platform::toLocal(queueEntryTime).offsetMinutes;
    const FileTimes times(zone);
    file.setValue("queueentrytime", times.toText(queueEntryTime));
    if (lastSendAttemptTime != 0) file.setValue("lastsendattempttime", times.toText(lastSendAttemptTime));
    file.setInt("utcoffsetmins", zone);
    file.setUInt("sendattemptcount", sendAttemptCount);
    file.setBool("warningsent", warningSent);
    from.saveAddress(file, "from");
    file.setBool("tellssender", tellsSender);
    if (isOfServer) file.setBool("isofserver", true);
    file.setValue("originalfromip", originalFromIp.toString());
    SettingsFileIni* section = file.addSection("notsentto");
    for (const Waiting& waiting : notSentTo) {
        SettingsFileIni* entry = section->addSection("-");
        waiting.address.saveAddress(*entry, "address");
        saveRecipient(*entry, waiting.address);
        entry->setValue("reason", waiting.outcome.text.str());
    }
    section = file.addSection("sentto");
    for (const EmailAddress& address : sentTo) address.saveAddress(*section, "-");
    return file.text();
}

// The status goes first: without it nobody takes the message up again.
platform::Done OutMailStatus::removeFiles() const {
    const std::scoped_lock hold(files_->lock);
    if (const auto removed = platform::removeFile(getStatusPath()); !removed && !removed.isAbsent()) return removed;
    files_->isRemoved = true;
    files_->settled.notify_all();
    if (!files_->isSaved) (void)platform::removeFile(getSparePath());
    (void)platform::removeFile(getBodyPath());
    return {};
}
bool OutMailStatus::areFilesRemoved() const {
    const std::scoped_lock hold(files_->lock);
    return files_->isRemoved;
}
void OutMailStatus::setAside() const {
    (void)platform::renameOver(getBodyPath(), getStatusPath() + ".damaged.txt");
    (void)platform::renameOver(getStatusPath(), getStatusPath() + ".damaged");
}

void OutMailStatus::beginAttempt() {
    ++sendAttemptCount;
    lastSendAttemptTime = platform::now();
    for (Waiting& waiting : notSentTo) waiting.outcome = RecipientOutcome::remembered(waiting.outcome.text.str());
}
void OutMailStatus::undoAttempt(const OutMailStatus& before) {
    sendAttemptCount = before.sendAttemptCount;
    lastSendAttemptTime = before.lastSendAttemptTime;
    auto old = before.notSentTo.begin();  // the same in the same order, and those served since
    for (Waiting& waiting : notSentTo) {
        while (!old->address.isSameAddress(waiting.address)) ++old;
        waiting.outcome = (old++)->outcome;
    }
}
// Where an address stands twice a delivery serves one of them; what is said of it counts for both.
void OutMailStatus::note(const EmailAddress& recipient, const RecipientOutcome& word) {
    const auto isMeant = [&](const Waiting& waiting) { return waiting.address.isSameAddress(recipient); };
    if (word.verdict != RecipientOutcome::Verdict::delivered) {
        for (Waiting& waiting : notSentTo)
            if (isMeant(waiting)) waiting.outcome.merge(word);
    } else if (const auto found = std::ranges::find_if(notSentTo, isMeant); found != notSentTo.end()) {
        if (found->address.isMember)
            for (Waiting& waiting : notSentTo)
                if (waiting.address.isMember) waiting.address.sentOnBy.clear();
        notSentTo.erase(found);
        sentTo.push_back(recipient);
    }
}

std::vector<EmailAddress> OutMailStatus::collectRecipients(std::string_view domain) const {
    std::vector<EmailAddress> found;
    for (const Waiting& waiting : notSentTo)
        if (waiting.address.hasDomain(domain)) found.push_back(waiting.address);
    return found;
}
std::vector<std::string> OutMailStatus::collectDomains() const {
    std::vector<std::string> domains;
    for (const Waiting& waiting : notSentTo)
        if (!listContainsNoCase(domains, waiting.address.getDomain()))
            domains.emplace_back(waiting.address.getDomain());
    return domains;
}
bool OutMailStatus::hasDeliverable() const {
    return std::ranges::any_of(notSentTo, [](const Waiting& w) { return !w.outcome.isRefusedForGood(); });
}
std::vector<OutMailStatus::Waiting> OutMailStatus::takeRefused() {
    const auto refused =
        std::ranges::stable_partition(notSentTo, [](const Waiting& w) { return !w.outcome.isRefusedForGood(); });
    std::vector<Waiting> taken(std::move_iterator(refused.begin()), std::move_iterator(refused.end()));
    notSentTo.erase(refused.begin(), refused.end());
    return taken;
}

}  // namespace ovx
