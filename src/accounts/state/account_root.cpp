#include "accounts/state/account_root.h"

#include <algorithm>

#include "accounts/registry/registry_files.h"
#include "accounts/state/mailbox_folders.h"
#include "core/files/folders.h"
#include "core/text/strings.h"
#include "store/mailbox_files.h"
namespace ovx {
namespace {
bool holdsDomains(const std::string& root) {
    return platform::fileExists(root + std::string(textsOf(RecordKind::domains).file));
}
bool isStillNew(const std::string& root) {
    const auto domains = platform::readFile(root + std::string(textsOf(RecordKind::domains).file));
    return domains && domains->find('{') == domains->npos;
}
// A line for the root, and one for each disk.
std::vector<std::string> readLines(const std::string& file) {
    std::vector<std::string> lines = splitString(stripCarriageReturns(platform::readFile(file).value_or("")), '\n');
    std::erase(lines, "");
    return lines;
}
std::string readNote(const std::string& file) {
    const auto lines = readLines(file);
    return lines.empty() ? std::string() : lines.front();
}
// But for locks, which whoever looks for accounts may have made.
bool isEmpty(const std::vector<std::string>& names) {
    return std::ranges::all_of(names, [](const auto& name) { return name == "sync" || name == "editsync"; });
}
}  // namespace

Status AccountRoot::check(const std::string& root) const {
    if (holdsDomains(root)) return {};
    const std::string file = noteFile_.get(), known = readNote(file);
    if (root.empty() || known.empty()) return {};
    if (!equalsNoCase(known, root)) {
        if (isStillNew(known)) return {};
        return {MessageId::accountsDirectoryAccessFailed,
                "the accounts are not in " + root + ", but were in " + known + ". To begin anew, delete " + file};
    }
    const auto names = platform::listNames(root);
    if (!names && !names.isAbsent()) return {MessageId::accountsDirectoryAccessFailed, names.cause()};
    if (names && !isEmpty(*names)) return {};
    return {MessageId::accountsDirectoryAccessFailed,
            "the accounts are not there, is their disk mounted? To begin anew, delete " + file};
}
Status AccountRoot::provide(const std::string& root) const {
    const Status there = check(root);
    return there ? statusOf(createFolderPath(root), MessageId::accountsDirectoryAccessFailed) : there;
}

void AccountRoot::note(const std::string& root) {
    const std::string file = noteFile_.get();
    if (file.empty() || equalsNoCase(noted_.get(), root) || !holdsDomains(root)) return;
    const std::scoped_lock hold(noting_);
    if (readNote(file) == root || platform::replaceFile(file, root + "\r\n")) noted_.set(root);
}

platform::Done AccountRoot::provideMailbox(const std::string& folder) {
    for (const std::string& place : {folder, folderAbove(folder)})
        if (platform::isMountPoint(place)) noteDisk(place);
    if (isMissing(folder)) return platform::Cause::absent();
    return makeMailboxFolder(folder);
}
bool AccountRoot::isMissing(const std::string& mailbox) const {
    if (platform::folderExists(mailbox)) return isDiskGone(mailbox);
    const std::string above = folderAbove(mailbox);
    return platform::folderIsAbsent(above) || isDiskGone(above);
}
bool AccountRoot::isDiskGone(const std::string& folder) const {
    if (platform::isMountPoint(folder)) return false;
    const auto names = platform::listNames(folder);
    return names && isEmpty(*names) && std::ranges::count(readLines(noteFile_.get()), folder) > 0;
}
void AccountRoot::noteDisk(const std::string& folder) {
    const std::string file = noteFile_.get();
    const std::scoped_lock hold(noting_);
    const auto lines = readLines(file);
    if (lines.empty() || std::ranges::count(lines, folder) > 0) return;
    std::string text;
    for (const std::string& line : lines) text += line + "\r\n";
    (void)platform::replaceFile(file, text + folder + "\r\n").cause();
}

}  // namespace ovx
