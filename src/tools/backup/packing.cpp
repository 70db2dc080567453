#include "tools/backup/packing.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "platform/file_identity.h"
#include "platform/native_paths.h"
#include "server/mail_system.h"
#include "store/mailbox_files.h"
namespace ovx {
using platform::Cause, platform::Done;
namespace {

constexpr MessageId notAdded = MessageId::backupFilesNotAdded;

std::string withItem(std::string_view name, std::string_view item) {
    return std::string(name) + (item.empty() ? "" : " (" + std::string(item) + ")");
}

}  // namespace

MailServerBackupTool::Packing::Packing(MailServerBackupTool& tool)
    : tool_(tool),
      server_(tool.system_.server()),
      spool_(findSpool(server_)),
      places_(server_.getAccounts().getServerPlaces()),
      sections_(tool.getSections()) {
    sections_.clearCounts();
}

void MailServerBackupTool::Packing::estimate() { takeSections(); }

void MailServerBackupTool::Packing::backUp(const std::string& archivePath, bool overwrite) {
    if (const Status free = checkTarget(archivePath, overwrite); !free) return tool_.report("All", free);
    archive_.emplace(ensureTrailingBackslash(getFolderPart(platform::absolutePath(archivePath))));
    archiveFailure_ = archive_->begin(std::string(productName) + " Backup", {}).cause();
    takeSections();
    if (goesOn()) archiveFailure_ = archive_->finish(archivePath, overwrite).cause();
    if (archiveFailure_) tool_.report("All", {MessageId::noBackupSectionsAdded, archiveFailure_});
}

// Before hours of work, not after them.
Status MailServerBackupTool::Packing::checkTarget(const std::string& archivePath, bool overwrite) const {
    constexpr MessageId refused = MessageId::noBackupSectionsAdded;
    if (places_.include(archivePath)) return {refused, "one of the server's own files"};
    if (platform::folderExists(archivePath)) return {refused, "a folder"};
    if (!overwrite && platform::fileExists(archivePath)) return {refused, "file exists"};
    return {};
}

void MailServerBackupTool::Packing::takeSections() {
    for (const BackupPack& pack : backupPacks()) {
        if (!goesOn()) break;
        BackupSections::Entry& entry = sections_[pack.section];
        if (!entry.selected) continue;
        if (pack.section == BackupSections::mails)
            takeMailboxes(pack);
        else if (pack.section == BackupSections::outMail)
            tool_.whileOutgoingRests([&] { takePack(pack); });
        else
            takePack(pack);
        entry.sizeKB += std::uint32_t((std::exchange(bytes_, 0) + 512) / 1024);
        entry.files += std::exchange(files_, 0);
    }
    tool_.change([&] { tool_.sections_ = sections_; });
}

void MailServerBackupTool::Packing::takePack(const BackupPack& pack) {
    tell(pack);
    const std::string name(pack.progressName);
    std::vector<PlaceOnDisk> places;
    for (const ServerPlace place : pack.places) std::ranges::move(places_.find(place), std::back_inserter(places));

    const std::string lockFile = pack.hasLockFile ? places.front().path + "sync" : "";
    LockFileGateway lock(lockFile);
    if (pack.hasLockFile) {
        if (platform::folderIsAbsent(places.front().path)) return;
        if (const Done held = lock.acquire(packLockLimit); !held)
            return tool_.report(name, statusOf(held, MessageId::backupSectionAccessError));
    }
    if (std::ranges::count(pack.places, ServerPlace::memberFiles) > 0 &&
        !server_.getAccounts().getRegistry()->isKnown(RecordKind::mailingLists))
        tool_.report(name, MessageId::mailingListsNotLoaded);

    if (pack.name == registryPackName) listMailboxes();
    beginPart(pack.name, lockFile);
    for (std::size_t i = 0; i < places.size() && goesOn(); ++i) {
        const PlaceOnDisk& place = places[i];
        if (pack.tellsItems) tell(pack, place.item, i + 1, places.size());
        if (pack.refusal && !isBackupablePath(place.path))
            tool_.report(withItem(name, place.item), *pack.refusal);
        else if (const Status taken = takePlace(place, pack.hasLockFile); !taken)
            tool_.report(withItem(name, place.item), taken);
    }
    endPart(name, MessageId::backupSectionNotAdded);
}

void MailServerBackupTool::Packing::listMailboxes() {
    const auto registry = server_.getAccounts().getRegistry();
    auto& mailboxes = mailboxes_.emplace();
    SettingsFileIni file;
    if (sections_[BackupSections::accounts].selected && !registry->useODBC &&
        file.load(registry->accountRoot + std::string(textsOf(RecordKind::users).file))) {
        for (std::size_t i = 0; i < file.getSectionCount(); ++i) {
            const SettingsFileIni& section = file.getSectionAt(i);
            const User user = SettingsStoreIni<User>::read(section);
            const std::string_view domain = section.getValue("domain").value_or("");
            const User* known = registry->findUser(user.name.str(), domain);
            mailboxes[joinAddress(user.name.str(), domain)] = known ? known->dir : user.dir;
        }
        return;
    }
    for (const RegistryDomain& domain : registry->domains)
        for (const User& user : domain.users) mailboxes[joinAddress(user.name.str(), domain->name.str())] = user.dir;
}

void MailServerBackupTool::Packing::takeMailboxes(const BackupPack& pack) {
    tell(pack);
    const Accounts& accounts = server_.getAccounts();
    if (!accounts.getRegistry()->isKnown(RecordKind::users))
        tool_.report(std::string(pack.progressName), MessageId::usersNotLoaded);
    if (!mailboxes_) listMailboxes();
    std::size_t number = 0;
    for (const auto& [address, folder] : *mailboxes_) {
        if (!goesOn()) return;
        tell(pack, address, ++number, mailboxes_->size());
        takeMailbox(address, folder, withItem(pack.progressName, address));
    }
}

void MailServerBackupTool::Packing::takeMailbox(const std::string& address, const std::string& folder,
                                                const std::string& rowText) {
    if (platform::folderIsAbsent(folder)) {
        const Accounts& accounts = server_.getAccounts();
        const EmailAddress user(address);
        if (!accounts.userExists(user.getLocalPart(), user.getDomain()))
            tool_.report(rowText, {MessageId::backupUserNotAdded, "deleted meanwhile"});
        else if (accounts.isMailboxMissing(folder))
            tool_.report(rowText, {MessageId::backupUserNotAdded, folder + " is not there"});
        return;  // else nobody has been there yet
    }
    if (!isBackupablePath(folder)) return tool_.report(rowText, MessageId::invalidUserDirectory);
    LockFileGateway lock(folder + "sync");
    if (const Done held = lock.acquire(packLockLimit); !held)
        return tool_.report(rowText, statusOf(held, MessageId::backupUserAccessError));

    beginPart(std::string(mailboxPackPrefix) + address, folder + "sync");
    if (const Status taken = takeMailboxFiles(folder, lock); !taken) tool_.report(rowText, taken);
    if (const std::string answer = platform::findAnyCase(findAnswerFile(folder));
        archive_ && platform::fileExists(answer) && !realPathOf(answer).starts_with(realPathOf(folder) + "\\") &&
        !isTaken(answer))
        tool_.report(rowText, {notAdded, answer + ": it lies outside the mailbox"});
    endPart(rowText, MessageId::backupUserNotAdded);
}

// The mailbox is held only to list it, or its owner would wait for gigabytes. A message that gets other flags or goes
// to another folder meanwhile has a new name: what is gone is looked for again, and is deleted when it is nowhere.
Status MailServerBackupTool::Packing::takeMailboxFiles(const std::string& folder, LockFileGateway& lock) {
    Status failure;
    std::set<platform::FileIdentity> sought;
    do {
        if (const Done held = lock.acquire(packLockLimit); !held)
            return statusOf(held, MessageId::backupUserAccessError);
        std::vector<std::pair<std::string, platform::FileIdentity>> files;
        const auto list = [&](const std::string& below) {
            const std::string path = folder + below;
            const auto identity = platform::identifyFile(path);
            const bool isWanted =
                !isLockFileName(below) && (sought.empty() || (identity && sought.contains(*identity)));
            if (isWanted) files.emplace_back(path, identity ? *identity : platform::FileIdentity());
            return goesOn();
        };
        const auto enter = [&](const std::string& below) { return !isSpool(folder + below); };
        const Done walked = walkFolder(folder, list, enter);
        lock.release();
        if (failure && !walked && !walked.isAbsent()) failure = statusOf(walked, notAdded);

        sought.clear();
        for (const auto& [path, identity] : files) {
            if (!goesOn()) return failure;
            const Done taken = takeFile(path);
            if (taken.isAbsent())
                sought.insert(identity);
            else if (failure && !taken)
                failure = withFile(notAdded, path, taken.cause());
        }
    } while (!sought.empty() && !platform::folderIsAbsent(folder));
    return failure;
}

bool MailServerBackupTool::Packing::isSpool(const std::string& path) const {
    return (realPathOf(path) + "\\").starts_with(spool_);
}

// Whether one of the selected packs has a place for it, other than a mailbox.
bool MailServerBackupTool::Packing::isTaken(const std::string& file) const {
    const std::string real = realPathOf(file);
    const auto holds = [&](const PlaceOnDisk& place) {
        const std::string at = realPathOf(place.path);
        return place.reach == PlaceOnDisk::file     ? real == at
               : place.reach == PlaceOnDisk::folder ? getFolderPart(real) == at
                                                    : real.starts_with(at + "\\");
    };
    return std::ranges::any_of(backupPacks(), [&](const BackupPack& pack) {
        return sections_[pack.section].selected && std::ranges::any_of(pack.places, [&](ServerPlace kind) {
                   return std::ranges::any_of(places_.find(kind), holds);
               });
    });
}

// Takes all that can be had, and tells the first failure.
Status MailServerBackupTool::Packing::takePlace(const PlaceOnDisk& place, bool hasLockFiles) {
    if (place.path.empty() || isSpool(place.path)) return {};
    if (place.reach == PlaceOnDisk::file) {
        const Done taken = takeFile(place.path);
        return taken.isAbsent() ? Status() : statusOf(taken, notAdded);
    }

    // Former backups may lie beside the settings: each would hold all those before it.
    const bool mayHoldBackups =
        place.reach == PlaceOnDisk::folder && places_.kindOf(place.path + "backup") != ServerPlaces::Kind::own;
    Status failure;
    const auto take = [&](const std::string& file) {
        const bool isLeftOut = (hasLockFiles && isLockFileName(file)) || file == accountRootNote ||
                               (mayHoldBackups && isBackupArchive(place.path + file));
        const Done taken = isLeftOut ? Done() : takeFile(place.path + file);
        if (failure && !taken && !taken.isAbsent()) failure = withFile(notAdded, place.path + file, taken.cause());
        return goesOn();
    };
    const auto enter = [&](const std::string& folder) {
        return place.reach == PlaceOnDisk::tree && !isSpool(place.path + folder);
    };
    const Done walked = walkFolder(place.path, take, enter);
    return walked || (walked.isAbsent() && (place.mayBeAbsent || !archive_)) ? failure : statusOf(walked, notAdded);
}

Done MailServerBackupTool::Packing::takeFile(const std::string& path) {
    if (!archive_) {
        const auto size = platform::getFileSize(path);
        bytes_ += size.value_or(0);
        files_ += size.has_value();
        return {};
    }
    Done added = archive_->addFile(path);
    // Whoever is writing it will be done in a moment. The system offers no wait for that which ends in time.
    for (std::chrono::milliseconds pause{1}; added.cause().isLocked() && pause < packLockLimit / 2; pause *= 2)
        added = tool_.stopSignal().wait(pause) ? Done() : archive_->addFile(path);
    if (archive_->isBuilding()) return added;
    archiveFailure_ = added.cause();
    return {};
}

void MailServerBackupTool::Packing::tell(const BackupPack& pack, std::string_view item, std::size_t number,
                                         std::size_t total) {
    const std::string what = (archive_ ? "Building '" : "Scanning '") + std::string(pack.progressName) + "'";
    const std::string which = uintToString(number) + " of " + uintToString(total) + " - " + std::string(item);
    tool_.setStatusText(withItem(what, number > 0 ? which : "") + "...");
}

void MailServerBackupTool::Packing::beginPart(std::string_view title, std::string_view lockFile) {
    if (archive_ && archive_->isBuilding()) archiveFailure_ = archive_->beginPart(title, lockFile).cause();
}

void MailServerBackupTool::Packing::endPart(const std::string& rowText, MessageId failure) {
    if (archive_ && archive_->isBuilding()) archiveFailure_ = archive_->endPart().cause();
    if (archiveFailure_) tool_.report(rowText, {failure, archiveFailure_});
}

}  // namespace ovx
