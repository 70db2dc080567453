// How an operation finds, makes and changes the folders and message files of an account.
#include <algorithm>

#include "core/files/folders.h"
#include "store/account_access.h"
namespace ovx {

// --- Folders ---

Result<AccountControl::Access::Folder> AccountControl::Access::findFolder(std::string_view name) {
    const auto clean = cleanStoreName(name);
    // A name that cannot be cleaned and one that is empty after cleaning are both illegal, which
    // keeps them apart from a proper name without a folder.
    if (!clean || clean->empty()) return MessageId::illegalDirectory;
    const DirListEntry* entry = data().findDir(*clean);
    if (!entry) return MessageId::accountDirectoryDoesNotExist;
    return folderOf(*entry);
}
// The listing is taken twice: tidying may give messages new numbers, and only the second one shows
// them. If tidying fails there is no listing at all.
std::optional<AccountSubDirState> AccountControl::Access::loadDirectoryListing(const Folder& folder) {
    auto listing = folders().getListing(folder.entry, folder.path);
    if (!listing || !tidyNumbers(folder)) return {};
    return folders().getListing(folder.entry, folder.path);
}
std::optional<DirListExEntry> AccountControl::Access::getFolderStats(const Folder& folder) {
    const auto totals = folders().getTotals(folder.entry, folder.path);
    if (!totals || !tidyNumbers(folder)) return {};
    return folders().getTotals(folder.entry, folder.path);
}

// Whoever was killed between storing a message and saving its number leaves a counter that lags behind, and maybe a
// second message of that number.
bool AccountControl::Access::tidyNumbers(const Folder& folder) {
    const std::uint32_t highest = folders().getHighestUid(folder.entry.name);
    auto repeated = folders().takeRepeated(folder.entry.name);
    // Asked once without the lock and again under it, since refreshed data may already hold a
    // higher counter. With a next number of 10 and a message 12 in the folder, the counter lags.
    // Numbers from highestBelievedUid upwards are ignored, so that one odd file name cannot push
    // the counter to its end.
    const auto lags = [&] { return highest >= counters().nextMailUid && highest < highestBelievedUid; };
    if (!lags() && repeated.empty()) return true;

    const FolderHold hold(state_.lock);
    if (!hold || !refreshData()) return false;
    // This has to come before the repeated messages are moved, because moveTo takes their new
    // numbers from this counter and could otherwise hit one that is in use.
    if (lags()) counters().nextMailUid = highest + uidReserve;
    std::vector<MailState> renamed;
    // Each repeated message is moved within its own folder, which only changes its name. One that
    // cannot be moved is left out of what is added below.
    for (const MailState& mail : repeated)
        if (const auto moved = moveTo(folder, {})(mail)) renamed.push_back(*moved);
    folders().add(folder.entry.name, renamed);
    return save();
}

// The name is appended as it is, so the account folder's path must already end with a separator. A
// folder that exists counts as success.
bool AccountControl::Access::ensureOnDisk(std::string_view storedName) {
    const std::string path = accountFolder() + std::string(storedName);
    return platform::folderExists(path) || platform::makeFolder(path);
}
Result<AccountControl::Access::Folder> AccountControl::Access::ensureDirectory(std::string_view name,
                                                                               bool failIfExists) {
    const DirListEntry* known = data().findDir(name);
    if (known && failIfExists) return MessageId::accountDirectoryAlreadyExists;
    if (known) {
        const Folder folder = folderOf(*known);
        (void)ensureOnDisk(folder.entry.name);  // whoever stores something there will see
        return folder;
    }
    // The limit is checked before the disk is touched, and the entry is added only once the folder
    // exists, so a refusal or failure here leaves no entry without a folder.
    if (!data().canAddDir()) return MessageId::maxDirectoriesReached;
    if (!ensureOnDisk(name)) return MessageId::directoryNotCreated;
    data().addDir(name);
    return folderOf(*data().findDir(name));
}
Status AccountControl::Access::createParentDirectories(std::string_view name) {
    // Goes from the nearest parent outwards: for A.B.C it ensures A.B and then A. A dot at the
    // very start ends the loop, which also keeps dot - 1 from wrapping around. Parents made before
    // a failure stay.
    for (auto dot = name.rfind('.'); dot != name.npos && dot > 0; dot = name.rfind('.', dot - 1))
        if (const auto parent = ensureDirectory(name.substr(0, dot), false); !parent) return parent.error();
    return {};
}

std::optional<AccountControl::Access::Folder> AccountControl::Access::findTrash(std::string_view from) {
    const AccountOptions& options = data().choices.options;
    const auto name = options.usePutDeletedIntoDir ? cleanStoreName(options.putDeletedIntoDir.str()) : std::nullopt;
    // Messages deleted from the trash itself have no trash to go to. The comparison ignores case,
    // as one folder may be written in two ways.
    if (!name || name->empty() || equalsNoCase(*name, from)) return {};
    auto trash = ensureDirectory(*name, false);
    if (!trash || !createParentDirectories(*name)) return {};
    return std::move(*trash);
}

std::uint64_t AccountControl::Access::computeAccountSize() {
    // Totals are fetched only for their effect on what folders() knows; a folder that cannot be
    // read does not stop the sum.
    if (folders().getKnownCount() < data().choices.dirs.size())
        for (const DirListEntry& entry : listFolders()) (void)getFolderStats(folderOf(entry));
    // Measured on disk once and remembered; addToFileStore keeps the number current from then on.
    if (!state_.fileStoreBytes) state_.fileStoreBytes = getFolderSize(accountFolder() + "@@@filestore", false);
    return folders().getKnownBytes() + *state_.fileStoreBytes;
}
void AccountControl::Access::addToFileStore(std::int64_t bytes) {
    // A negative change works through unsigned wrap-around: 100 plus the converted -30 gives 70.
    // Before the first measurement nothing is noted, since measuring will count the files anyway.
    if (state_.fileStoreBytes) *state_.fileStoreBytes += std::uint64_t(bytes);
}

// --- Messages ---

// A limit that no account can reach costs no look at the folders.
Status AccountControl::Access::checkLimits(std::uint64_t newBytes, std::uint64_t largestMail) {
    // Rounds to the nearest kilobyte: 511 bytes count as 0, 512 as 1 and 1536 as 2.
    const auto kb = [](std::uint64_t bytes) { return (bytes + 512) / 1024; };
    const std::uint64_t most = account_.getMaxAccountSizeKb();
    // The new bytes are tested alone first, as that needs no account size. An account that ends up
    // exactly at its limit is still accepted.
    if (kb(newBytes) > most || (most < UINT32_MAX && kb(computeAccountSize()) + kb(newBytes) > most))
        return MessageId::accountFull;
    if (kb(largestMail) > account_.getMaxMailSizeKb()) return MessageId::emailExceedsMaxSize;
    return {};
}

Result<MailState> AccountControl::Access::storeMessageFile(const Folder& folder, MailFlags flags,
                                                           const std::function<bool(const std::string&)>& put) {
    // The number is only borrowed until the file is safely stored; the counter moves on at the
    // end, so a failed attempt uses up no number. The counters are not saved here, that is left to
    // the caller.
    const std::uint32_t uid = counters().nextMailUid;
    const std::string path = folder.path + MessageFileName{uid, flags, MessageFileName::makeSuffix(uid)}.text();
    const bool stored = ensureOnDisk(folder.entry.name) && put(path);
    // Flushing the folder puts the new name itself on disk, and reading the state back from the
    // file gives the size and time it really has.
    const auto mail = stored && platform::flushFolder(folder.path) ? MailState::fromFile(path) : std::nullopt;
    if (!mail) {
        // A message that was put but could not be flushed or read back is removed, or a later
        // listing would show one whose storing was reported as failed.
        if (stored) (void)platform::removeFile(path);
        return MessageId::accountAccessFailed;
    }
    ++counters().nextMailUid;
    folders().add(folder.entry.name, {*mail});
    return *mail;
}

// Runs the step on each number in the order given. Entries of before and after with the same index
// belong to one message; those not found or not changed are only counted. An unreadable folder
// counts as one failure, however many numbers were asked for.
AccountControl::Access::Walk AccountControl::Access::walk(const Folder& folder, const Uids& uids, const Step& step) {
    Walk walk;
    auto listing = loadDirectoryListing(folder);
    if (!listing) {
        walk.failed = 1;
        return walk;
    }
    bool isFresh = false;
    const auto visit = [&](std::uint32_t uid) {
        const MailState* found = listing->findByUid(uid);
        if (!found) {
            ++walk.missing;
            return;
        }
        MailState mail = *found;
        auto after = step(mail);
        // Somebody else may have had hands on the folder: look again, once.
        if (!after && !isFresh && !platform::fileExists(mail.getPath())) {
            // One new look serves the whole walk, so a folder full of failures is not listed again
            // for each message.
            isFresh = true;
            folders().forget(folder.entry.name);
            auto again = loadDirectoryListing(folder);
            // If the folder cannot be read again, the old listing stays and the step gets its
            // second try from there.
            if (again) listing = std::move(again);
            found = listing->findByUid(uid);
            if (!found) {
                ++walk.missing;
                return;
            }
            mail = *found;
            after = step(mail);
        }
        if (!after) {
            ++walk.failed;
            return;
        }
        walk.before.push_back(std::move(mail));
        walk.after.push_back(std::move(*after));
    };
    for (const std::uint32_t uid : uids) visit(uid);
    return walk;
}
// The numbers come in ascending order. No value means the folder could not be read, which is
// different from an empty list.
std::optional<AccountControl::Uids> AccountControl::Access::findMails(
    const Folder& folder, const std::function<bool(const MailState&)>& wanted) {
    const auto listing = loadDirectoryListing(folder);
    if (!listing) return {};
    Uids uids;
    listing->mails().each([&](const MailState& mail) {
        if (wanted(mail)) uids.push_back(mail.uid);
    });
    return uids;
}

// The path is held by the step itself and shared by the copies it makes, so the target may go away
// before the step runs, but this access object may not. The step does not tell folders() about the
// copy; that is for whoever runs it.
AccountControl::Access::Step AccountControl::Access::copyTo(const Folder& target, FlagChange change) {
    return [this, change, path = std::make_shared<const std::string>(target.path)](const MailState& mail) {
        const std::uint32_t uid = counters().nextMailUid;
        MailState copy = mail;
        copy.uid = uid;
        copy.flags = change.applyTo(mail.flags);
        copy.suffix = MessageFileName::makeSuffix(uid);
        copy.folder = path;
        if (!platform::linkOrCopy(mail.getPath(), copy.getPath())) return std::optional<MailState>();
        // Only a file that is really there uses up a number.
        ++counters().nextMailUid;
        return std::optional(std::move(copy));
    };
}
// Unlike a copy, a moved message keeps its suffix. The fresh number gives it a new file name even
// when the target is the folder it is already in.
AccountControl::Access::Step AccountControl::Access::moveTo(const Folder& target, FlagChange change) {
    return [this, change, path = std::make_shared<const std::string>(target.path)](const MailState& mail) {
        MailState moved = mail;
        moved.uid = counters().nextMailUid;
        moved.flags = change.applyTo(mail.flags);
        moved.folder = path;
        if (!platform::moveFile(mail.getPath(), moved.getPath())) return std::optional<MailState>();
        ++counters().nextMailUid;
        return std::optional(std::move(moved));
    };
}
// Answers the message as it was, because an empty result is how a step reports failure.
std::optional<MailState> AccountControl::Access::remove(const MailState& mail) {
    if (!platform::removeFile(mail.getPath())) return {};
    return mail;
}

}  // namespace ovx
