#include "records/retrieval/pop3_retr_server_state.h"

#include "address/address_rules.h"
#include "core/crypto/hash.h"
#include "core/files/paths.h"
#include "core/files/shared_flush.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::size_t longestPlainName = 40;
constexpr std::size_t mostAppended = 100;  // at once
constexpr std::string_view sectionEnd = "}\r\n";

char folderLetter(const std::string& text) {
    const char c = text.empty() ? 'a' : lowerAscii(text.front());
    return isDigit(c) || (c >= 'a' && c <= 'z') ? c : 'a';
}
std::string hashName(const std::string& text) { return std::to_string(hashText(text)); }
}  // namespace

std::string POP3RetrServerState::stateFolderName(const POP3RetrConnection& connection) {
    return {folderLetter(connection.host), folderLetter(connection.user)};
}
std::string POP3RetrServerState::stateFileName(const POP3RetrConnection& connection) {
    const std::string &host = connection.host, &user = connection.user;
    const bool plainHost = host.size() <= longestPlainName && isValidMailDomain(host);
    const bool plainUser = user.size() <= longestPlainName && isValidLocalPart(user);
    const std::string name = (plainHost ? host : hashName(host)) + "@" + (plainUser ? user : hashName(user)) + "@" +
                             hashName(connection.password) + ".ini";
    return sanitizeRelativePath(toLowerCase(name));
}
std::string POP3RetrServerState::statePath(std::string_view stateRoot, const POP3RetrConnection& connection) {
    return ensureTrailingBackslash(stateRoot) + stateFolderName(connection) + "\\" + stateFileName(connection);
}

bool POP3RetrServerState::Order::operator()(std::string_view a, std::string_view b) const {
    return lessNoCase(a, b) || (!lessNoCase(b, a) && a < b);
}

platform::Done POP3RetrServerState::load(std::string_view path) {
    path_ = path;
    entries_.clear();
    markSaved();
    needsWholeFile_ = true;
    const auto content = platform::readFile(path);
    if (!content) return content.isAbsent() ? platform::Done() : content.cause();
    SettingsFileIni file(true);
    file.parse(*content);
    for (std::size_t i = 0; i < file.getSectionCount(); ++i) {
        const SettingsFileIni& section = file.getSectionAt(i);
        Entry entry;
        readFields(section, entry);
        // Of two with one identifier the second was appended.
        std::string uidl = section.getMultiLineValue("uidl").value_or("");
        if (entries_.size() < most || entries_.contains(uidl)) entries_[std::move(uidl)] = entry;
    }
    isChanged_ = needsWholeFile_ = !content->ends_with(sectionEnd);  // a crash or a full disk has cut what was appended
    return {};
}

namespace {
void write(SettingsFileIni& file, std::string_view uidl, const POP3RetrServerState::Entry& entry) {
    SettingsFileIni* section = file.addSection("-");
    section->setMultiLineValue("uidl", uidl);
    writeFields(*section, entry, {});
}
}  // namespace

platform::Done POP3RetrServerState::save(std::string_view path) const {
    SettingsFileIni file(true);
    if (!needsWholeFile_ && platform::fileExists(path)) {
        for (const std::string& uidl : appendable_)
            if (const Entry* entry = find(uidl)) write(file, uidl, *entry);
        const platform::Done noted = noteFor(path, file).write();
        return noted ? flushFile(std::string(path)) : noted;
    }
    for (const auto& [uidl, entry] : entries_) write(file, uidl, entry);
    return file.save(path);
}
FileNote POP3RetrServerState::noteFor(std::string_view path, const SettingsFileIni& added) {
    return {std::string(path), platform::getFileSize(path).value_or(0),
            added.text().substr(SettingsFileIni(true).text().size())};
}
FileNote POP3RetrServerState::noteDownloaded(std::string_view uidl, DateTime now, bool isToStay) const {
    const Entry* known = find(uidl);
    Entry entry = known ? *known : Entry();
    if (!known) entry.firstSeenTime = now;
    entry.come(now, isToStay);
    SettingsFileIni added(true);
    write(added, uidl, entry);
    return noteFor(path_, added);
}
void POP3RetrServerState::markNoted(std::string_view uidl, DateTime now, bool isToStay) {
    const auto found = entries_.find(uidl);
    if (found != entries_.end()) found->second.come(now, isToStay);
}
void POP3RetrServerState::markSaved() {
    isChanged_ = needsWholeFile_ = false;
    appendable_.clear();
}
void POP3RetrServerState::noteChange(std::string_view uidl) {
    isChanged_ = true;
    needsWholeFile_ = needsWholeFile_ || appendable_.size() >= mostAppended;
    if (!needsWholeFile_) appendable_.emplace(uidl);
}

void POP3RetrServerState::Entry::come(DateTime now, bool toStay) {
    isDownloaded = seen = true;
    isToStay = isToStay || toStay;
    downloadedTime = now;
}
void POP3RetrServerState::clearSeenMarks() {
    for (auto& [uidl, entry] : entries_) entry.seen = false;
}
void POP3RetrServerState::markSeen(std::string_view uidl, DateTime now) {
    if (Entry* entry = findOrAdd(uidl, now)) entry->seen = true;
}
void POP3RetrServerState::markDownloaded(std::string_view uidl, DateTime now, bool isToStay) {
    Entry* entry = findOrAdd(uidl, now);
    if (!entry) return;
    entry->come(now, isToStay);
    noteChange(uidl);
}
void POP3RetrServerState::recordFailedDownload(std::string_view uidl, DateTime now) {
    Entry* entry = findOrAdd(uidl, now);
    if (!entry) return;
    ++entry->failedDownloadCount;
    entry->hasFailedNow = true;
    noteChange(uidl);
}
void POP3RetrServerState::pruneUnseen() {
    if (std::erase_if(entries_, [](const auto& item) { return !item.second.seen; }) > 0)
        isChanged_ = needsWholeFile_ = true;
}

const POP3RetrServerState::Entry* POP3RetrServerState::find(std::string_view uidl) const {
    const auto found = entries_.find(uidl);
    return found == entries_.end() ? nullptr : &found->second;
}
POP3RetrServerState::Entry* POP3RetrServerState::findOrAdd(std::string_view uidl, DateTime now) {
    const auto found = entries_.find(uidl);
    if (found != entries_.end()) return &found->second;
    if (entries_.size() >= most) return nullptr;
    Entry& entry = entries_[std::string(uidl)];
    entry.firstSeenTime = now;
    entry.seen = true;
    noteChange(uidl);
    return &entry;
}

}  // namespace ovx
