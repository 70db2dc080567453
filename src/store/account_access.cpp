#include "store/account_access.h"

#include "core/files/folders.h"
#include "platform/clock.h"
namespace ovx {
namespace {
constexpr platform::FileTime missing = -1;
}  // namespace

AccountControl::Access::Access(AccountControl& account, Purpose purpose, bool evenIfDisabled)
    : account_(account), state_(*account.state_), isEntered_(state_.lock.enter()) {
    if (!isEntered_) {
        status_ = Status(MessageId::accountAccessFailed, platform::Cause::locked());
        return;
    }
    const auto latest = state_.latest();
    const bool canBeSeen = !latest->removed && !latest->user.dir.empty();
    if (!canBeSeen || (!evenIfDisabled && !latest->isUsable())) {
        status_ = MessageId::accountDisabled;
        release();
        return;
    }
    const bool ready = (latest == state_.inUse || takeOver(latest)) &&
                       (purpose == reading || state_.lock.holdLockFile()) && loadData();
    if (ready) return;
    status_ = MessageId::accountAccessFailed;
    release();
}
AccountControl::Access::~Access() { release(); }
void AccountControl::Access::release() {
    if (std::exchange(isEntered_, false)) state_.lock.leave();
}

// What was read before holds on as long as the account stays in its place.
bool AccountControl::Access::takeOver(std::shared_ptr<const State::Records> latest) {
    const bool moved = !state_.inUse || state_.inUse->user.dir != latest->user.dir;
    if (moved) {
        state_.data = {};
        state_.folders.clear();
        state_.fileStoreBytes.reset();
        state_.restoredFolders = false;
        state_.settings = std::make_unique<KeptSettings>(latest->user.dir);
        state_.lock.setLockFile(latest->user.dir + "sync");
    }
    state_.inUse = latest;
    state_.dataTime = 0;  // the group's folders may be others
    if (!createReservedDirectories()) {
        state_.inUse.reset();
        return false;
    }
    const auto log = state_.latestLogSettings();
    state_.logging.deleteOldLogFiles(log.useAutoDelete, log.autoDeleteAfterDays, accountFolder() + "@@@logs");
    return true;
}
bool AccountControl::Access::createReservedDirectories() {
    if (!createFolderPath(accountFolder()) || !ensureOnDisk(inboxName)) return false;
    for (const std::string_view name : {"@@@logs", "@@@filestore", "@@@pop3retr"})
        if (!createFolderPath(accountFolder() + std::string(name))) return false;
    return true;
}

bool AccountControl::Access::refreshData() {
    if (platform::lastWriteTime(dataPath()).value_or(missing) == state_.dataTime) return true;
    const bool read = readData();
    state_.logging.logDebugResult("Load Account Data", {}, read);
    return read;
}
bool AccountControl::Access::loadData() {
    if (!refreshData()) return false;
    const AccountOptions& options = data().choices.options;
    const auto sinceLast = DateTime::now().diffHours(DateTime::fromText(counters().lastAutoDeleteTime));
    if (!options.usePutDeletedIntoDir || !options.useAutoDeleteMailsAfterDays || sinceLast <= 11) return true;
    const FolderHold folder(state_.lock);
    if (!folder || !refreshData()) return false;
    performAutoDelete();
    return save();  // so that it is not due again
}

bool AccountControl::Access::readData() {
    const FolderHold folder(state_.lock);
    if (!folder) return false;
    SettingsFileIni file;
    const auto written = platform::lastWriteTime(dataPath()).value_or(missing);
    if (written != missing) {
        const auto content = platform::readFile(dataPath());
        if (!content) return false;
        file.parse(*content);
    }

    const std::uint32_t reached = counters().nextMailUid;
    data() = AccountData::read(file, records().group);
    // Messages never get a number again, whatever became of the file: it is not flushed with each of them.
    const bool isKnown = file.contains("nextmailuid");
    if (!isKnown || written < platform::machineStart()) {
        const std::uint32_t highest = findHighestMailUid();
        if (highest > 0 && (!isKnown || highest >= counters().nextMailUid))
            counters().nextMailUid = highest + uidReserve;
    }
    counters().nextMailUid = std::max(counters().nextMailUid, reached);

    if (counters().logStart > state_.log.getFileNumber()) state_.log.setFileNumber(counters().logStart);
    if (counters().updaterId != state_.identity) {
        state_.folders.clear();
        state_.fileStoreBytes.reset();
        state_.wakeWatchers();
    }
    spellFoldersAsStored();
    state_.dataTime = written;
    state_.savedCountersLength = 0;
    return true;
}
// On a disk that came from elsewhere, a folder can differ from its name in letter case.
void AccountControl::Access::spellFoldersAsStored() {
    const auto onDisk = platform::listFolder(accountFolder(), platform::Entries::folders);
    if (!onDisk) return;
    for (const auto& folder : *onDisk)
        if (const DirListEntry* entry = data().findDir(folder.name); entry && entry->name != folder.name)
            (void)platform::moveFile(accountFolder() + folder.name, accountFolder() + entry->name);
}
std::uint32_t AccountControl::Access::findHighestMailUid() {
    std::uint32_t highest = 0;
    const auto names = platform::listFolder(accountFolder(), platform::Entries::folders);
    if (!names) return 0;
    for (const auto& folder : *names) {
        if (folder.name.starts_with("@@@")) continue;
        const auto files = platform::listNames(accountFolder() + folder.name);
        if (!files) continue;
        for (const std::string& file : *files)
            if (const auto mail = MessageFileName::parse(file); mail && mail->uid < highestBelievedUid)
                highest = std::max(highest, mail->uid);
    }
    return highest;
}

bool AccountControl::Access::save() {
    const FolderHold folder(state_.lock);
    if (!folder) return false;
    AccountData::Counters& now = counters();
    ++now.updateVal;
    now.updaterId = state_.identity;
    now.logStart = state_.log.getFileNumber();

    // A message more changes a few digits at the start of the file. They are written where they stand: what a power cut
    // takes of them is worked out again from the messages.
    SettingsFileIni file;
    writeFields(file, now, {});
    const std::string first = file.text();
    platform::Outcome<platform::FileTime> written = platform::Cause::absent();
    if (first.size() == state_.savedCountersLength && data().choices == state_.savedChoices)
        written = platform::patchFile(dataPath(), first);
    if (!written) {
        file.clear();
        data().write(file);
        written = platform::replaceFile(dataPath(), file.text());
    }
    if (now.updateVal >= 0xFFFFFFFE) now.updateVal = 0;
    state_.logging.logDebugResult("Save Account Data", {}, written.has_value());
    if (!written) return false;
    state_.dataTime = *written;
    if (state_.savedCountersLength != first.size() || !(state_.savedChoices == data().choices)) {
        state_.savedCountersLength = first.size();
        state_.savedChoices = data().choices;
    }
    state_.wakeWatchers();
    return true;
}

// Empties old mail from the folder for deleted messages.
void AccountControl::Access::performAutoDelete() {
    constexpr std::string_view action = "Perform Auto-Delete";
    const DateTime now = DateTime::now();
    counters().lastAutoDeleteTime = now.toText();
    const AccountOptions& options = data().choices.options;
    const auto folder = findFolder(options.putDeletedIntoDir.str());
    if (!folder) return state_.logging.logError(action, {}, folder.error());
    if (equalsNoCase(folder->entry.name, inboxName))
        return state_.logging.logError(action, {}, MessageId::illegalDirectory);
    const auto old = findMails(*folder, [&](const MailState& mail) {
        return now.diffDays(DateTime::fromFileTime(mail.time)) > options.autoDeleteMailsAfterDays;
    });
    if (!old) return state_.logging.logError(action, {}, MessageId::accountAccessFailed);
    const Walk walk = this->walk(*folder, *old, remove);
    folders().remove(folder->entry.name, walk.before);
    state_.logging.logResult(action, "Deleted " + std::to_string(walk.before.size()) + " mails.", true);
}

}  // namespace ovx
