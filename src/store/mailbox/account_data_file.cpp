#include "store/mailbox/account_data_file.h"

#include <algorithm>

#include "platform/random.h"
#include "store/mail_state.h"
#include "store/mailbox_files.h"
namespace ovx {
namespace {
constexpr platform::FileTime missing = -1;

std::uint32_t reserveFrom(std::uint32_t uid) { return uid + std::min(AccountDataFile::uidReserve, UINT32_MAX - uid); }
}  // namespace

AccountDataFile::AccountDataFile(std::string accountFolder, const MakeFolder& provideFolder, AccountLock& lock,
                                 const Logging& log)
    : folder_(std::move(accountFolder)),
      provideFolder_(provideFolder),
      lock_(lock),
      log_(log),
      identity_(1 + platform::randomBelow(0xFFFFFFFE)) {
    lock_.setLockFile(folder_ + "sync");
}
void AccountDataFile::setGroup(std::shared_ptr<const Group> group) {
    group_ = std::move(group);
    isGroupNew_ = true;
}
void AccountDataFile::noteChange() {
    ++changes_;
    hasNews_ = true;
}

// --- Reading ---

platform::Outcome<platform::FileTime> AccountDataFile::writeTime() const {
    const auto time = platform::lastWriteTime(path());
    return time.isAbsent() ? missing : time;
}
Status AccountDataFile::refresh() {
    const auto written = writeTime();
    if (written && *written == time_ && !isGroupNew_) return {};
    const Status status = read();
    log_.logDebugResult("Load Account Data", status.cause(), bool(status));
    return status;
}
Status AccountDataFile::beginChange() {
    if (lock_.holdsLockFile()) return {};
    const platform::Done held = lock_.holdLockFile();
    if (held.isAbsent()) return read();  // the whole folder is not there, yet or any more
    return held ? refresh() : accessStatus(held);
}

Status AccountDataFile::read() {
    if (const auto made = makeOwnFolders(); !made) return accessStatus(made);
    if (const auto held = lock_.holdLockFile(); !held) return accessStatus(held);
    const auto written = writeTime();
    if (!written) return accessFailed(written.cause());
    SettingsFileIni file;
    if (*written != missing) {
        const auto content = platform::readFile(path());
        if (!content) return accessFailed(content.cause());
        file.parse(*content);
    }
    return accessStatus(take(file, *written));
}
platform::Done AccountDataFile::makeOwnFolders() const {
    if (const auto made = provideFolder_(folder_); !made) return made;
    const std::string_view names[] = {inboxName, logsFolderName, fileStoreFolderName, retrievalsFolderName};
    for (const std::string_view name : names)
        if (const auto made = makeMailboxFolder(folder_ + std::string(name)); !made) return made;
    return {};
}

platform::Done AccountDataFile::take(const SettingsFileIni& file, platform::FileTime written) {
    AccountData next = AccountData::read(file, *group_);
    AccountData::Counters& counters = next.counters;
    diskRun_ = platform::diskRun(folder_);
    const bool isKnown = file.getUInt("nextmailuid").value_or(0) > 0;
    const auto isUpToDate = isKnown ? isLatest(counters, written) : platform::Outcome<bool>(false);
    if (!isUpToDate) return isUpToDate.cause();
    if (isKnown && !*isUpToDate)
        counters.nextMailUid = reserveFrom(std::max(counters.nextMailUid, counters.mailUidsReserved));
    if (!*isUpToDate)
        if (const auto numbered = numberAboveStoredMail(counters, isKnown); !numbered) return numbered;
    const bool wentBack = counters.nextMailUid < data_.counters.nextMailUid;
    counters.nextMailUid = std::max(counters.nextMailUid, data_.counters.nextMailUid);
    counters.nextDirUid = std::max(counters.nextDirUid, data_.counters.nextDirUid);
    if (counters.logStart > log_.file().getFileNumber()) log_.file().setFileNumber(counters.logStart);

    if (!time_) {
        changes_ = counters.updateVal;
    } else if (written != *time_) {
        ++foreignWrites_;
        noteChange();
    }
    saved_ = data_ = std::move(next);
    time_ = written;
    isGroupNew_ = false;
    countersLength_ = 0;
    spellFoldersAsStored();
    if (wentBack) (void)save();  // or the next one to open the account would not know
    return {};
}
// The file is not flushed with each message: after a power cut an older one can be there, and nothing else tells of
// numbers whose messages are deleted. The same goes for a copy that somebody has put back.
platform::Outcome<bool> AccountDataFile::isLatest(const AccountData::Counters& counters,
                                                  platform::FileTime written) const {
    constexpr platform::FileTime minute = 60'000'000'000;
    if (counters.diskRun != diskRun_) return false;
    const auto placed = platform::lastPlacedTime(path());
    if (!placed) return placed.cause();
    return *placed - written < minute;
}
platform::Done AccountDataFile::numberAboveStoredMail(AccountData::Counters& counters, bool isKnown) const {
    const auto folders = platform::listFolder(folder_, platform::Entries::folders);
    if (!folders) return folders.cause();
    std::uint32_t highest = 0;
    for (const auto& folder : *folders) {
        if (folder.name.starts_with("@@@")) continue;
        const auto read = platform::eachName(folder_ + folder.name, [&](std::string_view file) {
            if (const auto mail = MessageFileName::parse(file); mail && mail->uid < highestBelievedUid)
                highest = std::max(highest, mail->uid);
        });
        if (read) continue;
        // With a counter to go by, one folder that stays shut need not shut the account: the reserve covers it.
        if (!isKnown) return read;
        highest = std::max(highest, std::min(counters.nextMailUid, highestBelievedUid));
    }
    if (highest > 0 && (!isKnown || highest >= counters.nextMailUid)) counters.nextMailUid = reserveFrom(highest);
    return {};
}
// On a disk that came from elsewhere, a folder can differ from its name in letter case.
void AccountDataFile::spellFoldersAsStored() const {
    const auto onDisk = platform::listFolder(folder_, platform::Entries::folders);
    if (!onDisk) return;
    for (const auto& folder : *onDisk)
        if (const DirListEntry* entry = data_.findDir(folder.name); entry && entry->name != folder.name)
            (void)platform::moveFile(folder_ + folder.name, folder_ + entry->name);
}

// --- Writing ---

Status AccountDataFile::save() {
    Status status = saveQuietly();
    noteChange();  // message files are as they are, whatever became of this one
    return status;
}
Status AccountDataFile::saveQuietly() {
    AccountData::Counters& counters = data_.counters;
    ++counters.updateVal;
    counters.updaterId = identity_;
    counters.logStart = log_.file().getFileNumber();
    const Status status = accessStatus(write());
    if (counters.updateVal >= 0xFFFFFFFE) counters.updateVal = 0;
    if (!status) {
        data_.choices = saved_.choices;
        counters.mailUidsReserved = saved_.counters.mailUidsReserved;
        counters.diskRun = saved_.counters.diskRun;
        // Perhaps they are in the file all the same, and only a later step has failed. Where nobody can say, a mail
        // stays.
        SettingsFileIni file;
        const AccountData there = file.load(path()) ? AccountData::read(file, *group_) : data_;
        counters.lastDeliveredMailId = there.counters.lastDeliveredMailId;
        counters.redirectionCycleIndex = there.counters.redirectionCycleIndex;
        counters.noRoomToldTime = there.counters.noRoomToldTime;
    }
    log_.logDebugResult("Save Account Data", status.cause(), bool(status));
    return status;
}

// A message more changes a few digits at the start of the file. They are written where they stand, and only what keeps
// the numbers from being given again is flushed, and what somebody has chosen.
platform::Done AccountDataFile::write() {
    AccountData::Counters& counters = data_.counters;
    const bool reserves = counters.nextMailUid > counters.mailUidsReserved || counters.diskRun != diskRun_;
    if (reserves) {
        counters.mailUidsReserved = reserveFrom(counters.nextMailUid);
        counters.diskRun = diskRun_;
    }
    SettingsFileIni file;
    writeFields(file, counters, {});
    const std::string first = file.text();
    platform::Outcome<platform::FileTime> written = platform::Cause::absent();
    if (first.size() == countersLength_ && data_.choices == saved_.choices && data_.arrivals == saved_.arrivals)
        written = platform::patchFile(path(), first, reserves);
    if (!written) {
        file.clear();
        data_.write(file);
        written = platform::replaceFile(path(), file.text());
        if (!written) return written.cause();
        countersLength_ = first.size();
        const bool isPromised = reserves || data_.choices != saved_.choices;
        if (const auto kept = isPromised ? platform::flushFolder(folder_) : platform::Done(); !kept) return kept;
        saved_.choices = data_.choices;
        saved_.arrivals = data_.arrivals;
    }
    saved_.counters = counters;
    time_ = *written;
    return {};
}

}  // namespace ovx
