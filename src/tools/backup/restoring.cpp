#include "tools/backup/restoring.h"

#include <algorithm>
#include <set>

#include "accounts/registry/former_addresses.h"
#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "server/mail_system.h"
#include "store/account_control.h"
#include "store/mail_state.h"
#include "store/mailbox_files.h"
#include "tools/anti_spam_data_at_rest.h"
#include "tools/backup/restored_mailbox.h"
namespace ovx {
namespace {

constexpr MessageId notExtracted = MessageId::backupFilesNotExtracted;

bool isRegistryFileName(std::string_view name) {
    for (std::size_t kind = 0; kind < recordKinds; ++kind)
        if (textsOf(RecordKind(kind)).file == name) return true;
    return false;
}

bool holds(FilePack& archive, BackupSections::Index section) {
    for (std::uint32_t i = 0; i < archive.getPartCount(); ++i) {
        const BackupPack* pack = findBackupPack(archive.getPartTitle(i).value_or(""));
        if (pack && pack->section == section) return true;
        if (pack && pack->section == BackupSections::mails) return false;  // any number of them, at the end
    }
    return false;
}

std::string realFolder(const std::string& path) { return ensureTrailingBackslash(realPathOf(path)); }

// Where the files of a pack lay that had a lock file among them.
std::string archivedFolder(const FilePack& files) {
    const std::string lock = files.getInfo();
    return lock.substr(0, lock.size() - getFileNamePart(lock).size());
}

platform::Done rewrite(const std::string& extracted, const SettingsFileIni& file) {
    return platform::File(extracted, platform::File::Open::createEmpty).write(file.text());
}

Status lockFolder(LockFileGateway& lock, const std::string& folder) {
    lock.setPath(folder + "sync");
    const platform::Done made = createFolderPath(folder);
    return statusOf(made ? lock.acquire(packLockLimit) : made, notExtracted);
}

}  // namespace

MailServerBackupTool::Restoring::Restoring(MailServerBackupTool& tool, bool overwrite, std::string restoreFolder)
    : tool_(tool),
      server_(tool.system_.server()),
      overwrite_(overwrite),
      restoreFolder_(std::move(restoreFolder)),
      spool_(findSpool(server_)),
      sections_(tool.getSections()),
      registryBefore_(server_.getAccounts().getRegistry()),
      places_(server_.getAccounts().getServerPlaces()) {
    note_.keepIn(server_.getBaseFolder());
}

void MailServerBackupTool::Restoring::run(const std::string& archivePath) {
    tool_.setStatusText("Extracting file contents...");
    FilePack archive;
    if (!archive.open(archivePath)) return tool_.report("All", MessageId::backupFileNotOpened);
    if (restoreFolder_.empty() &&
        (sections_[BackupSections::config].selected || sections_[BackupSections::accounts].selected)) {
        registryHeld_.emplace(server_.getAccounts());
        if (!holdRegistry()) return;
        mailboxesBefore_ = note_.leftMailboxes();
        for (const RegistryDomain& domain : registryBefore_->domains)
            for (const User& user : domain.users)
                mailboxesBefore_.push_back({user.dir, joinAddress(user.name.str(), domain->name.str())});
        std::ranges::sort(mailboxesBefore_);
        const auto twice = std::ranges::unique(mailboxesBefore_);
        mailboxesBefore_.erase(twice.begin(), twice.end());
    }
    bringsPages_ = sections_[BackupSections::templates].selected && holds(archive, BackupSections::templates);
    bringsAccounts_ = sections_[BackupSections::accounts].selected && holds(archive, BackupSections::accounts);
    std::uint32_t part = 0;
    for (; part < archive.getPartCount() && !tool_.shouldStop(); ++part) {
        auto files = archive.openPart(part);
        if (!files) {
            tool_.report("All", MessageId::backupSectionNotRead);
            break;
        }
        const BackupPack* pack = findBackupPack(files->getTitle());
        if (pack && sections_[pack->section].selected && !restore(*pack, *files)) break;
    }
    if (registryHeld_ && isAllBrought_ && part == archive.getPartCount()) {
        note_.setLeftMailboxes({});
        note_.save();
    }
    for (const MessageId error : loadErrors_) tool_.report("All", error);
    // Each pack's flush has made the names of the one before it safe.
    (void)platform::flushDisksOf({restoreFolder_.empty() ? accountRoot() : restoreFolder_, server_.getBaseFolder()});
}

std::string MailServerBackupTool::Restoring::accountRoot() const {
    return server_.getSettings<MailServerSettings>()->accountPath.str();
}
bool MailServerBackupTool::Restoring::holdRegistry() {
    const Status held = registryHeld_->take(accountRoot());
    if (!held) tool_.report("All", held);
    return bool(held);
}

void MailServerBackupTool::Restoring::load() {
    loadErrors_.clear();
    server_.loadAgain(loadErrors_);
    places_ = server_.getAccounts().getServerPlaces();
}

bool MailServerBackupTool::Restoring::restore(const BackupPack& pack, FilePack& files) {
    const bool isMailbox = pack.section == BackupSections::mails;
    const std::string name = isMailbox ? controlCharactersToBlanks(files.getTitle().substr(mailboxPackPrefix.size()))
                                       : std::string(pack.progressName);
    tool_.setStatusText("Extracting '" + name + "'...");
    const bool isRegistry = pack.name == registryPackName;
    if (isRegistry && registryHeld_) noteFormerRoot(archivedFolder(files));
    Status restored = !restoreFolder_.empty() ? restoreElsewhere(files)
                      : isMailbox             ? restoreMailbox(EmailAddress(name), files)
                                              : restoreSection(pack, files);
    const bool isLoaded = registryHeld_ && (isRegistry || pack.section == BackupSections::config);
    if (isLoaded && pack.section == BackupSections::config && bringsPages_) makePageFolders();
    if (isLoaded) {
        load();
        bringMail();
    }
    if (isLoaded && isRegistry) {
        const Status allowed = restoreAllowLists(files);
        if (restored) restored = allowed;
    }
    if (!restored) tool_.report(isMailbox ? name : std::string(pack.name), restored);
    return !isLoaded || holdRegistry();
}

Status MailServerBackupTool::Restoring::restoreElsewhere(FilePack& files) {
    const auto judge = [&](const std::string& path) {
        return places_.include(path) ? Verdict::refuse : Verdict::write;
    };
    return extract(files, judge, {restoreFolder_, {}});
}

Status MailServerBackupTool::Restoring::restoreSection(const BackupPack& pack, FilePack& files) {
    if (pack.section == BackupSections::bayes) return restoreAntiSpamData(pack, files);
    if (pack.section == BackupSections::outMail) {
        Status restored;
        tool_.whileOutgoingRests([&] {
            tool_.setStatusText("Extracting '" + std::string(pack.progressName) + "'...");
            restored = extract(files, judgeOf(pack, pack.places), anywhere());
        });
        return restored;
    }
    if (!pack.hasLockFile)
        return extract(files, judgeOf(pack, pack.places),
                       pack.section == BackupSections::accounts ? withAccounts() : anywhere());
    LockFileGateway lock;
    if (Status locked = lockFolder(lock, places_.find(pack.places.front()).front().path); !locked) return locked;
    // What else it holds lies where the restored records say.
    const Judge judge = judgeOf(pack, std::span(pack.places).first(1));
    return extract(
        files,
        [&](const std::string& path) {
            const Verdict verdict = judge(path);
            return verdict == Verdict::refuse ? Verdict::skip : verdict;
        },
        withAccounts());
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

// What says where the accounts are is right from the moment that it is there: the server may be started at any.
platform::Done MailServerBackupTool::Restoring::amend(const std::string& path, const std::string& extracted) {
    if (!registryHeld_) return {};
    if (path == realFolder(server_.getBaseFolder()) + "mailserver.ini") return keepAccountRoot(extracted);
    if (path == realFolder(accountRoot()) + std::string(textsOf(RecordKind::users).file))
        return keepMailboxes(extracted);
    if (path == realFolder(accountRoot()) + std::string(formerAddressesFile)) return keepFormerAddresses(extracted);
    return {};
}

// Whoever had an address since the backup has had it.
platform::Done MailServerBackupTool::Restoring::keepFormerAddresses(const std::string& restored) const {
    const auto now = platform::readFile(accountRoot() + std::string(formerAddressesFile)),
               then = platform::readFile(restored);
    if (!now || !then) return now.isAbsent() ? platform::Done() : now ? then.cause() : now.cause();
    return platform::File(restored, platform::File::Open::createEmpty).write(*then + *now);
}

// Accounts stay where they are, with the mail that came since the backup. They go where they were when their disk is
// here with them, or when nobody has a mailbox yet.
platform::Done MailServerBackupTool::Restoring::keepAccountRoot(const std::string& settings) {
    const std::string root = accountRoot();
    SettingsFileIni file;
    if (const auto loaded = file.load(settings); !loaded) return loaded;
    const std::string stored(file.getValue("accountpath").value_or("")),
        restored = stored.empty() ? server_.getBaseFolder() + "accounts\\" : ensureTrailingBackslash(stored);
    if (realFolder(restored) == realFolder(root)) return {};
    const bool isFree = bringsAccounts_ && !isAnyMailboxHere() && createFolderPath(restored),
               isInUse = platform::fileExists(restored + std::string(textsOf(RecordKind::domains).file));
    const bool returns = placeNow(restored) == restored && (isFree || isInUse);
    if (returns)
        noteMailboxes();
    else
        noteFormerRoot(restored);
    const std::string& next = returns ? restored : root;
    if (next == stored) return {};
    if (!file.replaceValue("accountpath", next)) file.setValue("accountpath", next);
    return rewrite(settings, file);
}
bool MailServerBackupTool::Restoring::isAnyMailboxHere() const {
    return std::ranges::any_of(registryBefore_->domains, [](const RegistryDomain& domain) {
        return std::ranges::any_of(domain.users, [](const User& user) { return platform::folderExists(user.dir); });
    });
}
void MailServerBackupTool::Restoring::noteFormerRoot(const std::string& folder) {
    const std::string root = accountRoot();
    const bool isPlace = isBackupablePath(folder) && folder == controlCharactersToBlanks(folder);  // a stranger's text
    if (!isPlace || realFolder(folder) == realFolder(root)) return;
    note_.addFormerRoot(folder);
    note_.save();
}
std::string MailServerBackupTool::Restoring::placeNow(const std::string& folder) const {
    const std::string root = accountRoot(), real = realFolder(folder), realRoot = realFolder(root);
    for (const std::string& former : note_.formerRoots()) {
        const std::string from = realFolder(former);
        const bool isInNewOne = realRoot.size() > from.size() && real.starts_with(realRoot);
        if (real.starts_with(from) && !isInNewOne) return root + real.substr(from.size());
    }
    return folder;
}

FilePack::Destination MailServerBackupTool::Restoring::anywhere() {  // as far as whoever judges allows
    return {.folder = {}, .allowedRoots = {"\\"}, .amend = [this](const auto& path, const auto& extracted) {
                return amend(path, extracted);
            }};
}
FilePack::Destination MailServerBackupTool::Restoring::withAccounts() {
    FilePack::Destination to = anywhere();
    to.moved = [this](const std::string& folder) { return placeNow(folder); };
    return to;
}

// Whoever has a mailbox here keeps it, unless it is that of somebody else again or his former one is here.
platform::Done MailServerBackupTool::Restoring::keepMailboxes(const std::string& users) {
    SettingsFileIni file;
    if (const auto loaded = file.load(users); !loaded) return loaded;
    std::vector<std::string> restored;
    for (std::size_t i = 0; i < file.getSectionCount(); ++i)
        restored.push_back(realFolder(placeNow(std::string(file.getSectionAt(i).getValue("dir").value_or("")))));
    const std::set<std::string> taken(restored.begin(), restored.end());
    bool isChanged = false, isLeft = false;
    for (std::size_t i = 0; i < file.getSectionCount(); ++i) {
        SettingsFileIni& record = file.getSectionAt(i);
        const User* user =
            registryBefore_->findUser(record.getValue("user").value_or(""), record.getValue("domain").value_or(""));
        if (!user || user->dir == record.getValue("dir") || !platform::folderExists(user->dir)) continue;
        const std::string now = realFolder(user->dir);
        if (now == restored[i] || !(taken.contains(now) || platform::fileExists(restored[i] + "config.ini")))
            isChanged |= record.replaceValue("dir", user->dir);
        else
            isLeft = true;
    }
    if (isLeft) noteMailboxes();
    return isChanged ? rewrite(users, file) : platform::Done();
}

// For the next restore, should this one be broken off: nothing else will know them then.
void MailServerBackupTool::Restoring::noteMailboxes() {
    note_.setLeftMailboxes(mailboxesBefore_);
    note_.save();
}

// The mail of those who have another mailbox now.
void MailServerBackupTool::Restoring::bringMail() {
    const auto registry = server_.getAccounts().getRegistry();
    for (const auto& [before, name] : mailboxesBefore_) {
        const EmailAddress address(name);
        const User* now = registry->findUser(address.getLocalPart(), address.getDomain());
        if (!now || now->dir == before || !platform::folderExists(before) ||
            places_.records().isTaken(realPathOf(before)))
            continue;
        LockFileGateway here, there;
        Status brought = lockFolder(there, before);
        if (brought) brought = lockFolder(here, now->dir);
        if (brought)
            brought = statusOf(RestoredMailbox(now->dir, {}, registry->groupOf(*now)).takeMailOf(before), notExtracted);
        if (!brought) tool_.report(name, brought);
        isAllBrought_ &= bool(brought);
    }
}

// They lie where the registry says that came with them, and are read with it.
Status MailServerBackupTool::Restoring::restoreAllowLists(FilePack& files) {
    const BackupPack& pack = *findBackupPack(registryPackName);
    const Judge isRecord = judgeOf(pack, std::span(pack.places).first(1)),
                isList = judgeOf(pack, std::span(pack.places).subspan(1));
    bool areNew = false;
    const Status restored = extract(
        files,
        [&](const std::string& path) {
            if (isRecord(path) != Verdict::refuse) return Verdict::skip;
            const Verdict verdict = isList(path);
            areNew = areNew || verdict == Verdict::write;
            return verdict;
        },
        withAccounts());
    if (areNew) load();
    return restored;
}

// Databases at rest do not lie under their names, so what must not be replaced is noted before.
Status MailServerBackupTool::Restoring::restoreAntiSpamData(const BackupPack& pack, FilePack& files) {
    std::vector<std::string> staying;
    if (!overwrite_) {
        auto names = platform::listNames(places_.find(pack.places.front()).front().path);
        if (!names && !names.isAbsent()) return {notExtracted, names.cause()};
        staying = std::move(names).value_or({});
    }
    const AntiSpamDataAtRest atRest(server_);
    return extract(
        files,
        [&, judge = judgeOf(pack, pack.places)](const std::string& path) {
            return std::ranges::count(staying, getFileNamePart(path)) > 0 ? Verdict::isThere : judge(path);
        },
        anywhere());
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

Status MailServerBackupTool::Restoring::restoreMailbox(const EmailAddress& address, FilePack& files) {
    Accounts& accounts = server_.getAccounts();
    const auto registry = accounts.getRegistry();
    const User* user = registry->findUser(address.getLocalPart(), address.getDomain());
    if (!user) return {notExtracted, "no such user"};
    if (!isBackupablePath(user->dir) || places_.kindOf(user->dir) == ServerPlaces::Kind::own)
        return {notExtracted, "the user's folder is no place for a mailbox"};
    LockFileGateway lock;
    if (Status locked = lockFolder(lock, user->dir); !locked) return locked;

    const std::string archived = archivedFolder(files);
    RestoredMailbox mailbox(user->dir, archived, registry->groupOf(*user));
    const FilePack::Destination to{
        .folder = {},
        .allowedRoots = mailbox.findRoots(),
        .amend = [&](const auto& path, const auto& from) { return mailbox.amend(path, from); },
        .ignoresCase = true,
        .moved =
            [&](const std::string& stored) {
                return !archived.empty() && stored.starts_with(archived) ? user->dir + stored.substr(archived.size())
                                                                         : placeNow(stored);
            },
        .renamed = [&](const std::string& path) { return mailbox.withNewNumber(path); }};
    Status restored = restoreInto(mailbox, user->dir, files, to);
    if (const auto counted = mailbox.countAnew(); restored) restored = statusOf(counted, notExtracted);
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

// First the account's data, which say what numbers the messages get.
Status MailServerBackupTool::Restoring::restoreInto(RestoredMailbox& mailbox, const std::string& dir, FilePack& files,
                                                    const FilePack::Destination& to) {
    bool hasOthers = false;
    const auto isMessage = [&](const std::string& below) {
        return !below.starts_with("@@@") && containsText(below, "\\") && MessageFileName::parse(below);
    };
    const auto judgeData = [&](const std::string& path) {
        const std::string below = mailbox.below(path);
        if (isLockFileName(below)) return Verdict::skip;
        if (!isMailboxFile(below)) {
            hasOthers = true;
            return Verdict::skip;
        }
        if (!isMessage(below)) return Verdict::write;
        mailbox.expect(path);
        return overwrite_ || mailbox.lacks(path) ? Verdict::skip : Verdict::isThere;
    };
    const auto judgeMail = [&](const std::string& path) {
        const std::string below = mailbox.below(path);
        return isMailboxFile(below) && isMessage(below) && mailbox.lacks(path) ? Verdict::write : Verdict::skip;
    };
    Status restored = extract(files, judgeData, to);
    if (const auto numbered = mailbox.numberAnew(); !numbered) return {notExtracted, numbered.cause()};
    if (const Status mails = extract(files, judgeMail, to); restored) restored = mails;
    if (!hasOthers) return restored;
    // The restored records name the text of its automatic answers; nothing else belongs there.
    const Status others = extract(
        files,
        [&, answer = findAnswerText(dir)](const std::string& path) {
            const std::string below = mailbox.below(path);
            return isLockFileName(below) || isMailboxFile(below) ? Verdict::skip
                   : equalsNoCase(below, answer)                 ? Verdict::write
                                                                 : Verdict::refuse;
        },
        to);
    return restored ? others : restored;
}

Status MailServerBackupTool::Restoring::extract(FilePack& files, const Judge& judge, FilePack::Destination to) {
    to.judge = [&](const std::string& path) {
        return tool_.shouldStop() ? Verdict::giveUp : path.starts_with(spool_) ? Verdict::refuse : judge(path);
    };
    const FilePack::Extracted extracted = files.extractAll(overwrite_, false, to);
    return extracted ? Status() : withFile(notExtracted, extracted.file, extracted.failure);
}

}  // namespace ovx
