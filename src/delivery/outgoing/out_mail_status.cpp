#include "delivery/outgoing/out_mail_status.h"

#include <algorithm>
#include <random>

#include "core/files/shared_flush.h"
#include "core/settings/settings_file.h"
#include "core/text/strings.h"
#include "message/email_troubles.h"
namespace ovx {
namespace {
constexpr std::string_view refusedForGood = "Rejected with: 5";
constexpr std::string_view notReached = "Unreachable.";

std::string toLocalText(platform::FileTime time) { return DateTime::fromFileTime(time).toText(); }
platform::FileTime fromLocalText(std::string_view digits) {
    const DateTime date = DateTime::fromText(digits);
    return date.isZero() ? 0 : platform::fromLocal(date.toCalendar()).value_or(0);
}

std::string makeFileName(unsigned sequence, platform::FileTime time) {
    static thread_local std::minstd_rand random{std::random_device{}()};
    return uintToString(sequence) + "_" + toLocalText(time) + "_" +
           uintToString(std::uniform_int_distribution<unsigned>(0, 999999)(random)) + ".ini";
}
platform::Done writeBody(const Email& mail, std::string_view firstField, const std::string& path) {
    if (firstField.empty())
        return mail.flushFile() ? platform::linkOrCopy(mail.getTempFilePath(), path) : whyUnreadable(mail);
    platform::File file(path, platform::File::Open::createNew);
    if (!file.isOpen()) return file.whyNotOpen();
    platform::Done done = file.write(std::string(firstField) + "\r\n");
    if (done && !mail.readText([&](std::string_view piece) { return bool(done = file.write(piece)); }) && done)
        done = whyUnreadable(mail);
    if (done) done = file.flush();
    if (!done) (void)platform::removeFile(path);
    return done;
}
}  // namespace

bool OutMailStatus::Waiting::isRefusedForGood() const { return reason.str().starts_with(refusedForGood); }

unsigned OutMailStatus::getBodySizeKB() const {
    return unsigned((platform::getFileSize(getBodyPath()).value_or(0) + 512) / 1024);
}

platform::Done OutMailStatus::createFromEmail(std::string_view folder, const Email& mail, std::string_view firstField,
                                              unsigned sequence, SharedFlush& folderFlush) {
    *this = {};
    folder_ = folder;
    queueEntryTime = platform::now();
    for (const EmailAddress& recipient : mail.getRecipients()) notSentTo.push_back({recipient, notReached});
    from = mail.getEnvelopeSender();
    originalFromIp = mail.getRemoteIp();
    platform::Done done;
    int attempts = 0;
    do {
        fileName_ = makeFileName(sequence, queueEntryTime);
        done = writeBody(mail, firstField, getBodyPath());
    } while (done.cause().isTaken() && ++attempts < 5);
    if (!done) return done;
    done = save();
    if (done) done = folderFlush.flush(folder_);
    if (!done) (void)removeFiles();
    if (!done) (void)platform::removeFile(getBodyPath());
    return done;
}

OutMailStatus::Loaded OutMailStatus::load(std::string_view folder, std::string_view fileName) {
    *this = {};
    folder_ = folder;
    fileName_ = fileName;
    SettingsFileIni file(true);
    notLoaded_ = file.load(getStatusPath()).cause();
    if (notLoaded_) return notLoaded_.isAbsent() ? Loaded::gone : Loaded::notNow;
    queueEntryTime = fromLocalText(file.getValue("queueentrytime").value_or(""));
    if (queueEntryTime == 0) queueEntryTime = platform::now();
    lastSendAttemptTime = fromLocalText(file.getValue("lastsendattempttime").value_or(""));
    sendAttemptCount = file.getUInt("sendattemptcount").value_or(0);
    warningSent = file.getBool("warningsent").value_or(false);
    from.loadAddress(file, "from");
    originalFromIp = IPAddress(file.getValue("originalfromip").value_or(""));
    if (const SettingsFileIni* section = file.getSection("notsentto"))
        for (std::size_t i = 0; i < section->getSectionCount(); ++i) {
            const SettingsFileIni& entry = section->getSectionAt(i);
            Waiting waiting;
            const auto reason = entry.getValue("reason");
            if (!waiting.address.loadAddress(entry, "address") || !reason) continue;
            waiting.reason = *reason;
            notSentTo.push_back(std::move(waiting));
        }
    if (const SettingsFileIni* section = file.getSection("sentto"))
        for (std::size_t i = 0; i < section->getValueCount(); ++i) sentTo.emplace_back().loadAddressAt(*section, i);
    notLoaded_ = platform::getFileSize(getBodyPath()).cause();
    if (notLoaded_.isAbsent() || (notSentTo.empty() && sentTo.empty())) return Loaded::damaged;
    return notLoaded_ ? Loaded::notNow : Loaded::yes;
}

platform::Done OutMailStatus::save() const {
    if (isRemoved_) return {};
    SettingsFileIni file(true);
    file.setValue("queueentrytime", toLocalText(queueEntryTime));
    if (lastSendAttemptTime != 0) file.setValue("lastsendattempttime", toLocalText(lastSendAttemptTime));
    file.setUInt("sendattemptcount", sendAttemptCount);
    file.setBool("warningsent", warningSent);
    from.saveAddress(file, "from");
    file.setValue("originalfromip", originalFromIp.toString());
    SettingsFileIni* section = file.addSection("notsentto");
    for (const Waiting& waiting : notSentTo) {
        SettingsFileIni* entry = section->addSection("-");
        waiting.address.saveAddress(*entry, "address");
        entry->setValue("reason", waiting.reason.str());
    }
    section = file.addSection("sentto");
    for (const EmailAddress& address : sentTo) address.saveAddress(*section, "-");
    return fileName_.empty() ? platform::Done(platform::Cause::absent()) : file.save(getStatusPath());
}

// The status goes first: without it nobody takes the message up again.
platform::Done OutMailStatus::removeFiles() const {
    if (const auto removed = platform::removeFile(getStatusPath()); !removed && !removed.isAbsent()) return removed;
    isRemoved_ = true;
    (void)platform::removeFile(getBodyPath());
    return {};
}
void OutMailStatus::setAside() const {
    (void)platform::renameOver(getBodyPath(), getStatusPath() + ".damaged.txt");
    (void)platform::renameOver(getStatusPath(), getStatusPath() + ".damaged");
}

void OutMailStatus::markSent(const EmailAddress& recipient) {
    const auto found = std::find_if(notSentTo.begin(), notSentTo.end(),
                                    [&](const Waiting& waiting) { return waiting.address.isSameAddress(recipient); });
    if (found == notSentTo.end()) return;
    notSentTo.erase(found);
    sentTo.push_back(recipient);
}
void OutMailStatus::setRecipientText(const EmailAddress& recipient, std::string_view text) {
    for (Waiting& waiting : notSentTo)
        if (!waiting.isRefusedForGood() && waiting.address.isSameAddress(recipient)) waiting.reason = text;
}
void OutMailStatus::keepWaiting(const EmailAddress& recipient, std::string_view text) {
    for (Waiting& waiting : notSentTo)
        if (waiting.address.isSameAddress(recipient)) waiting.reason = text;
}
void OutMailStatus::setTextForList(const std::vector<EmailAddress>& list, std::size_t start, std::string_view text) {
    for (std::size_t i = start; i < list.size(); ++i) setRecipientText(list[i], text);
}
void OutMailStatus::setTextForDomain(std::string_view domain, bool batch, const std::vector<EmailAddress>& list,
                                     std::size_t start, std::string_view text) {
    if (batch) return setTextForList(list, start, text);
    for (Waiting& waiting : notSentTo)
        if (!waiting.isRefusedForGood() && waiting.address.hasDomain(domain)) waiting.reason = text;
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
    return std::any_of(notSentTo.begin(), notSentTo.end(), [](const Waiting& w) { return !w.isRefusedForGood(); });
}

}  // namespace ovx
