#include "tools/backup/restoring.h"

#include <algorithm>
#include <set>

#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "server/mail_system.h"
#include "store/account_control.h"
#include "tools/anti_spam_data_at_rest.h"
#include "tools/backup/restored_mailbox.h"
#include "tools/registry_held_alone.h"
namespace ovx {
namespace {

constexpr MessageId notExtracted = MessageId::backupFilesNotExtracted;

bool isRegistryFileName(std::string_view name) {
    for (std::size_t kind = 0; kind < recordKinds; ++kind)
        if (textsOf(RecordKind(kind)).file == name) return true;
    return false;
}

// Where a pack's files lay, of a pack that has a lock file: it names that.
std::string archivedFolder(const FilePack& files) { return ensureTrailingBackslash(getFolderPart(files.getInfo())); }

}  // namespace

MailServerBackupTool::Restoring::Restoring(MailServerBackupTool& tool, FilePack& archive, bool overwrite,
                                           std::string restoreFolder)
    : tool_(tool),
      server_(tool.system_.server()),
      archive_(archive),
      overwrite_(overwrite),
      restoreFolder_(std::move(restoreFolder)),
      spool_(findSpool(server_)),
      sections_(tool.getSections()),
      accounts_(server_, brings(BackupSections::accounts)),
      places_(server_.getAccounts().getServerPlaces()) {}

void MailServerBackupTool::Restoring::run() {
    std::optional<RegistryHeldAlone> registry;
    if (restoreFolder_.empty() &&
        (sections_[BackupSections::config].selected || sections_[BackupSections::accounts].selected))
        registry.emplace(server_.getAccounts());
    const auto hold = [&] {
        const Status held = registry ? registry->take(accounts_.root()) : Status();
        if (!held) tool_.report("All", held);
        return bool(held);
    };
    if (!hold()) return;
    std::uint32_t part = 0;
    for (; part < archive_.getPartCount() && !tool_.shouldStop(); ++part) {
        auto files = archive_.openPart(part);
        if (!files) {
            tool_.report("All", MessageId::backupSectionNotRead);
            break;
        }
        const BackupPack* pack = findBackupPack(files->getTitle());
        if (pack && sections_[pack->section].selected) restore(*pack, *files);
        if (!hold()) break;  // accounts may have moved
    }
    if (registry) nameOwnerless();
    if (registry && part == archive_.getPartCount()) accounts_.finish();
    for (const MessageId error : loadErrors_) tool_.report("All", error);
    // Each pack's flush also made the names safe that the pack before it had got. None came after the last.
    (void)platform::flushDisksOf({restoreFolder_.empty() ? accounts_.root() : restoreFolder_, server_.getBaseFolder()});
}

// In the log, too: somebody may miss his mail when the result has long been closed.
void MailServerBackupTool::Restoring::nameOwnerless() {
    for (const auto& [folder, address] : accounts_.findOwnerless(places_)) {
        const Status gone(MessageId::userDoesNotExist, "not in the backup; his mail is in " + folder);
        tool_.report(address, gone);
        server_.log().logError("Backup Restore", address, gone);
    }
}

// Whether the archive has something of a section that is wanted.
bool MailServerBackupTool::Restoring::brings(BackupSections::Index section) const {
    for (std::uint32_t i = 0; sections_[section].selected && i < archive_.getPartCount(); ++i) {
        const BackupPack* pack = findBackupPack(archive_.getPartTitle(i).value_or(""));
        if (pack && pack->section == section) return true;
        if (pack && pack->section == BackupSections::mails) return false;  // any number of them, at the end
    }
    return false;
}

void MailServerBackupTool::Restoring::restore(const BackupPack& pack, FilePack& files) {
    const bool isMailbox = pack.section == BackupSections::mails;
    const std::string name = isMailbox ? controlCharactersToBlanks(files.getTitle().substr(mailboxPackPrefix.size()))
                                       : std::string(pack.progressName);
    tool_.setStatusText("Extracting '" + name + "'...");
    const Status restored = !restoreFolder_.empty() ? restoreElsewhere(files)
                            : isMailbox             ? restoreMailbox(EmailAddress(name), files)
                                                    : restoreSection(pack, files);
    if (!restored) tool_.report(isMailbox ? name : std::string(pack.name), restored);
}

Status MailServerBackupTool::Restoring::restoreElsewhere(FilePack& files) {
    return extract(files, {.folder = restoreFolder_, .allowedRoots = {}, .judge = [&](const std::string& path) {
                               return places_.include(path) ? Verdict::refuse : Verdict::write;
                           }});
}

Status MailServerBackupTool::Restoring::restoreSection(const BackupPack& pack, FilePack& files) {
    if (pack.name == registryPackName) return restoreRegistry(pack, files);
    if (pack.section == BackupSections::bayes) return restoreAntiSpamData(pack, files);
    Status restored;
    const auto work = [&] {
        tool_.setStatusText("Extracting '" + std::string(pack.progressName) + "'...");
        restored = extract(pack, files, judgeOf(pack, pack.places));
    };
    pack.section == BackupSections::outMail ? tool_.whileOutgoingRests(work) : work();
    if (pack.section != BackupSections::config) return restored;
    if (brings(BackupSections::templates)) makePageFolders();
    putInForce();
    return restored;
}

void MailServerBackupTool::Restoring::putInForce() {
    load();
    for (const auto& [name, failure] : accounts_.bringMail(places_)) tool_.report(name, failure);
}
void MailServerBackupTool::Restoring::load() {
    loadErrors_.clear();
    server_.loadAgain(loadErrors_);
    places_ = server_.getAccounts().getServerPlaces();
}

// Settings forget the pages of a domain whose folder is missing, and the pages come after the settings.
void MailServerBackupTool::Restoring::makePageFolders() {
    SettingsFileIni file;
    (void)file.load(server_.getBaseFolder() + "webmail.ini");
    const SettingsFileIni* domains = file.getSection("domaintemplates");
    for (std::size_t i = 0; domains && i < domains->getSectionCount(); ++i) {
        const std::string folder = platform::findAnyCase(domains->getSectionAt(i).getValue("dir").value_or(""));
        if (isBackupablePath(folder)) (void)createFolderPath(folder);
    }
}

// First its records alone: the allow lists in the pack lie where these say, and are read with them.
Status MailServerBackupTool::Restoring::restoreRegistry(const BackupPack& pack, FilePack& files) {
    accounts_.noteFormerRoot(archivedFolder(files));
    const std::span places(pack.places);
    LockFileGateway lock;
    Status restored = lockFolder(lock, places_.find(places.front()).front().path);
    if (restored)
        restored = extract(pack, files, [judge = judgeOf(pack, places.first(1))](const std::string& path) {
            const Verdict verdict = judge(path);
            return verdict == Verdict::refuse ? Verdict::skip : verdict;
        });
    lock.release();
    putInForce();

    bool areNew = false;
    const Judge isRecord = judgeOf(pack, places.first(1)), isList = judgeOf(pack, places.subspan(1));
    const Status lists = extract(pack, files, [&](const std::string& path) {
        const Verdict verdict = isRecord(path) == Verdict::refuse ? isList(path) : Verdict::skip;
        areNew |= verdict == Verdict::write;
        return verdict;
    });
    if (areNew) load();
    return restored ? lists : restored;
}

// Databases at rest do not lie under their names, so what must not be replaced is noted before.
Status MailServerBackupTool::Restoring::restoreAntiSpamData(const BackupPack& pack, FilePack& files) {
    const auto there = platform::listNames(places_.find(pack.places.front()).front().path);
    if (!there && !there.isAbsent()) return {notExtracted, there.cause()};
    const AntiSpamDataAtRest atRest(server_);
    return extract(pack, files, [&, judge = judgeOf(pack, pack.places)](const std::string& path) {
        const bool stays = !overwrite_ && there && std::ranges::count(*there, getFileNamePart(path)) > 0;
        return stays ? Verdict::isThere : judge(path);
    });
}

Status MailServerBackupTool::Restoring::restoreMailbox(const EmailAddress& address, FilePack& files) {
    Accounts& accounts = server_.getAccounts();
    const auto registry = accounts.getRegistry();
    const User* user = registry->findUser(address.getLocalPart(), address.getDomain());
    if (!user) return {notExtracted, "no such user"};
    if (!isBackupablePath(user->dir) || places_.kindOf(user->dir) == ServerPlaces::Kind::own)
        return {notExtracted, "the user's folder is no place for a mailbox"};
    LockFileGateway lock;
    if (Status locked = lockFolder(lock, user->dir); !locked) return locked;
    const Status restored =
        RestoredMailbox(user->dir, registry->groupOf(*user))
            .restore(archivedFolder(files), overwrite_, [&](const auto& to) { return extract(files, to); });
    lock.release();

    // Clients that wait for news hear of it when the account notices.
    for (const OpenAccountEntry& open : accounts.getOpenAccounts()) {
        if (!user->hasName(open.user) || !address.hasDomain(open.domain)) continue;
        std::uint32_t lastSeen = 0;
        if (const auto account = accounts.openAccount("Restore", open.user, open.domain, false))
            (void)(*account)->checkForChanges(lastSeen);
    }
    return restored;
}

// Admits what lies at these places of the pack.
auto MailServerBackupTool::Restoring::judgeOf(const BackupPack& pack, std::span<const ServerPlace> places) const
    -> Judge {
    const auto isOwn = [this](const std::string& path, ServerPlace except) {
        return places_.kindOf(path, except) == ServerPlaces::Kind::own;
    };
    std::set<std::string, std::less<>> files, folders, trees;
    for (const ServerPlace kind : places)
        for (const PlaceOnDisk& place : places_.find(kind)) {
            const bool isNamed = pack.isNamedFreely || kind == ServerPlace::allowLists;
            if (!isBackupablePath(place.path) || (isNamed && isOwn(place.path, kind))) continue;
            const std::string_view name = getFileNamePart(place.path);
            const std::string real = realPathOf(place.path.substr(0, place.path.size() - name.size())) + "\\";
            (place.reach == PlaceOnDisk::file     ? files
             : place.reach == PlaceOnDisk::folder ? folders
                                                  : trees)
                .insert(real + std::string(name));
        }
    return [=, isRegistry = pack.name == registryPackName](const std::string& path) {
        const std::string_view name = getFileNamePart(path);
        if (files.contains(path) ||
            std::ranges::any_of(trees, [&](const auto& tree) { return path.starts_with(tree); }))
            return Verdict::write;
        if (!folders.contains(std::string_view(path).substr(0, path.size() - name.size()))) return Verdict::refuse;
        if (isLockFileName(name) || name == accountRootNote) return Verdict::skip;
        // Settings say where the account root is, and may say that it is the program's folder.
        return isRegistry && !isRegistryFileName(name) && isOwn(path, ServerPlace::registry) ? Verdict::refuse
                                                                                             : Verdict::write;
    };
}

// As far as `judge` allows. What lay among the accounts goes where they are now.
Status MailServerBackupTool::Restoring::extract(const BackupPack& pack, FilePack& files, Judge judge) {
    FilePack::Destination to{.folder = {}, .allowedRoots = {"\\"}, .judge = std::move(judge)};
    to.amend = [this](const auto& path, const auto& extracted) { return accounts_.amend(path, extracted); };
    if (pack.section == BackupSections::accounts)
        to.moved = [this](const std::string& folder) { return accounts_.placeNow(folder); };
    return extract(files, std::move(to));
}
Status MailServerBackupTool::Restoring::extract(FilePack& files, FilePack::Destination to) {
    to.judge = [&, judge = std::move(to.judge)](const std::string& path) {
        return tool_.shouldStop() ? Verdict::giveUp : path.starts_with(spool_) ? Verdict::refuse : judge(path);
    };
    const FilePack::Extracted extracted = files.extractAll(overwrite_, false, to);
    return extracted ? Status() : withFile(notExtracted, extracted.file, extracted.failure);
}

}  // namespace ovx
