#include "accounts/state/account_root.h"

#include <algorithm>

#include "accounts/registry/registry_files.h"
#include "core/files/folders.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
bool holdsDomains(const std::string& root) {
    return platform::fileExists(root + std::string(textsOf(RecordKind::domains).file));
}
bool isStillNew(const std::string& root) {
    const auto domains = platform::readFile(root + std::string(textsOf(RecordKind::domains).file));
    return domains && domains->find('{') == domains->npos;
}
std::string readNote(const std::string& file) {
    const std::string text = platform::readFile(file).value_or("");
    return text.substr(0, text.find_first_of("\r\n"));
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
    const auto isLock = [](const std::string& name) { return name == "sync" || name == "editsync"; };
    if (names && !std::ranges::all_of(*names, isLock)) return {};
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
    if (readNote(file) == root || platform::replaceFile(file, root + "\r\n")) noted_.set(root);
}

}  // namespace ovx
