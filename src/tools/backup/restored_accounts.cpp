#include "tools/backup/restored_accounts.h"

#include <algorithm>

#include "accounts/registry/former_addresses.h"
#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "server/mail_server.h"
#include "tools/backup/backup_packs.h"
#include "tools/backup/restored_mailbox.h"
namespace ovx {
using platform::Done;
namespace {
std::string realFolder(const std::string& path) { return ensureTrailingBackslash(realPathOf(path)); }
}  // namespace

RestoredAccounts::RestoredAccounts(MailServer& server, bool archiveHasAccounts)
    : server_(server), archiveHasAccounts_(archiveHasAccounts), before_(server.getAccounts().getRegistry()) {
    note_.keepIn(server_.getBaseFolder());
    const auto left = note_.leftMailboxes();
    mailboxesBefore_.insert(left.begin(), left.end());
    for (const RegistryDomain& domain : before_->domains)
        for (const User& user : domain.users)
            mailboxesBefore_.insert({user.dir, joinAddress(user.name.str(), domain->name.str())});
}

std::string RestoredAccounts::root() const { return server_.getSettings<MailServerSettings>()->accountPath.str(); }

std::string RestoredAccounts::placeNow(const std::string& folder) const {
    const std::string root = this->root(), real = realFolder(folder), realRoot = realFolder(root);
    for (const std::string& former : note_.formerRoots()) {
        const std::string from = realFolder(former);
        const bool isInNewOne = realRoot.size() > from.size() && real.starts_with(realRoot);
        if (real.starts_with(from) && !isInNewOne) return root + real.substr(from.size());
    }
    return folder;
}

void RestoredAccounts::noteFormerRoot(const std::string& folder) {
    const bool isPlace = isBackupablePath(folder) && folder == controlCharactersToBlanks(folder);  // a stranger's text
    if (!isPlace || realFolder(folder) == realFolder(root())) return;
    note_.addFormerRoot(folder);
    note_.save();
}

void RestoredAccounts::noteForNextRestore(const Mailboxes& mailboxes) {
    note_.setLeftMailboxes({mailboxes.begin(), mailboxes.end()});
    note_.save();
}

Done RestoredAccounts::amend(const std::string& path, const std::string& extracted) {
    if (path == realFolder(server_.getBaseFolder()) + "mailserver.ini") return keepRoot(extracted);
    const std::string records = realFolder(root());
    return path == records + std::string(textsOf(RecordKind::users).file) ? keepMailboxes(extracted)
           : path == records + std::string(formerAddressesFile)           ? keepFormerAddresses(extracted)
                                                                          : Done();
}

// Their former disk is here with them, or nobody has a mailbox yet.
bool RestoredAccounts::canReturnTo(const std::string& formerRoot) const {
    if (placeNow(formerRoot) != formerRoot) return false;  // they have moved away since
    if (platform::fileExists(formerRoot + std::string(textsOf(RecordKind::domains).file))) return true;
    const auto isHere = [](const PlacesNote::Mailbox& mailbox) { return platform::folderExists(mailbox.folder); };
    return archiveHasAccounts_ && std::ranges::none_of(mailboxesBefore_, isHere);
}

Done RestoredAccounts::keepRoot(const std::string& settings) {
    const std::string root = this->root();
    SettingsFileIni file;
    if (const auto loaded = file.load(settings); !loaded) return loaded;
    const std::string stored(file.getValue("accountpath").value_or("")),
        restored = stored.empty() ? server_.getBaseFolder() + "accounts\\" : ensureTrailingBackslash(stored);
    if (realFolder(restored) == realFolder(root)) return {};
    const bool returns = canReturnTo(restored) && createFolderPath(restored);
    if (returns)
        noteForNextRestore(mailboxesBefore_);
    else
        noteFormerRoot(restored);
    const std::string& next = returns ? restored : root;
    if (next == stored) return {};
    if (!file.replaceValue("accountpath", next)) file.setValue("accountpath", next);
    return rewrite(settings, file.text());
}

// Whoever has a mailbox now keeps it. He goes back to that of the backup when it is here too, or when the one that he
// has now is somebody else's in the backup.
Done RestoredAccounts::keepMailboxes(const std::string& users) {
    SettingsFileIni file;
    if (const auto loaded = file.load(users); !loaded) return loaded;
    std::vector<std::string> restored;
    for (std::size_t i = 0; i < file.getSectionCount(); ++i)
        restored.push_back(realFolder(placeNow(std::string(file.getSectionAt(i).getValue("dir").value_or("")))));
    const std::set<std::string> taken(restored.begin(), restored.end());
    bool isChanged = false;
    for (std::size_t i = 0; i < file.getSectionCount(); ++i) {
        SettingsFileIni& record = file.getSectionAt(i);
        const User* user =
            before_->findUser(record.getValue("user").value_or(""), record.getValue("domain").value_or(""));
        if (!user || user->dir == record.getValue("dir") || !platform::folderExists(user->dir)) continue;
        const std::string now = realFolder(user->dir);
        const bool goesBack =
            now != restored[i] && (taken.contains(now) || platform::fileExists(restored[i] + "config.ini"));
        if (!goesBack) isChanged |= record.replaceValue("dir", user->dir);
    }
    noteForNextRestore(mailboxesBefore_);
    return isChanged ? rewrite(users, file.text()) : Done();
}

// Whoever had an address since the backup has had it.
Done RestoredAccounts::keepFormerAddresses(const std::string& restored) const {
    const auto now = platform::readFile(root() + std::string(formerAddressesFile)), then = platform::readFile(restored);
    if (!now || !then) return now.isAbsent() ? Done() : now ? then.cause() : now.cause();
    return rewrite(restored, *then + *now);
}

std::vector<std::pair<std::string, Status>> RestoredAccounts::bringMail(const ServerPlaces& places) {
    std::vector<std::pair<std::string, Status>> failures;
    const auto registry = server_.getAccounts().getRegistry();
    for (const auto& [before, name] : mailboxesBefore_) {
        const EmailAddress address(name);
        const User* now = registry->findUser(address.getLocalPart(), address.getDomain());
        if (!now || now->dir == before || !platform::folderExists(before) ||
            places.records().isTaken(realPathOf(before)))
            continue;
        LockFileGateway here, there;
        Status brought = lockFolder(there, before);
        if (brought) brought = lockFolder(here, now->dir);
        if (brought)
            brought = statusOf(RestoredMailbox(now->dir, registry->groupOf(*now)).takeMailOf(before),
                               MessageId::backupFilesNotExtracted);
        if (!brought) failures.emplace_back(name, brought);
    }
    isAllBrought_ = failures.empty();
    return failures;
}

std::vector<PlacesNote::Mailbox> RestoredAccounts::findOwnerless(const ServerPlaces& places) const {
    std::vector<PlacesNote::Mailbox> ownerless;
    const auto registry = server_.getAccounts().getRegistry();
    if (!registry->isKnown(RecordKind::users)) return ownerless;
    for (const PlacesNote::Mailbox& mailbox : mailboxesBefore_) {
        const EmailAddress address(mailbox.address);
        if (!registry->findUser(address.getLocalPart(), address.getDomain()) &&
            platform::folderExists(mailbox.folder) && !places.records().isTaken(realPathOf(mailbox.folder)))
            ownerless.push_back(mailbox);
    }
    return ownerless;
}

void RestoredAccounts::finish() {
    if (isAllBrought_) noteForNextRestore({});
}

}  // namespace ovx
