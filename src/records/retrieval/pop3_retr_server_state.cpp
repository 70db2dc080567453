#include "records/retrieval/pop3_retr_server_state.h"

#include "address/address_rules.h"
#include "core/crypto/hash.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::size_t longestPlainName = 40;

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
    entries_.clear();
    isChanged_ = false;
    SettingsFileIni file(true);
    if (const platform::Done loaded = file.load(path); !loaded) return loaded.isAbsent() ? platform::Done() : loaded;
    for (std::size_t i = 0; i < file.getSectionCount() && entries_.size() < most; ++i) {
        const SettingsFileIni& section = file.getSectionAt(i);
        Entry entry;
        readFields(section, entry);
        // Of two with one identifier the first stays.
        entries_.emplace_hint(entries_.end(), section.getMultiLineValue("uidl").value_or(""), entry);
    }
    return {};
}
platform::Done POP3RetrServerState::save(std::string_view path) const {
    SettingsFileIni file(true);
    for (const auto& [uidl, entry] : entries_) {
        SettingsFileIni* section = file.addSection("-");
        section->setMultiLineValue("uidl", uidl);
        writeFields(*section, entry, {});
    }
    return file.save(path);
}

void POP3RetrServerState::clearSeenMarks() {
    for (auto& [uidl, entry] : entries_) entry.seen = false;
}
void POP3RetrServerState::markSeen(std::string_view uidl, DateTime now) {
    if (Entry* entry = findOrAdd(uidl, now)) entry->seen = true;
}
void POP3RetrServerState::markDownloaded(std::string_view uidl, DateTime now) {
    Entry* entry = findOrAdd(uidl, now);
    if (!entry) return;
    entry->isDownloaded = entry->seen = true;
    entry->downloadedTime = now;
    isChanged_ = true;
}
void POP3RetrServerState::markToStay(std::string_view uidl, DateTime now) {
    Entry* entry = findOrAdd(uidl, now);
    if (!entry) return;
    entry->isToStay = isChanged_ = true;
}
void POP3RetrServerState::recordFailedDownload(std::string_view uidl, DateTime now) {
    Entry* entry = findOrAdd(uidl, now);
    if (!entry) return;
    ++entry->failedDownloadCount;
    isChanged_ = true;
}
void POP3RetrServerState::pruneUnseen() {
    if (std::erase_if(entries_, [](const auto& item) { return !item.second.seen; }) > 0) isChanged_ = true;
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
    entry.seen = isChanged_ = true;
    return &entry;
}

}  // namespace ovx
