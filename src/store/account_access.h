#pragma once
// The inside of an open account, for the files that carry out its operations.
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "core/files/lock_file.h"
#include "core/logs/logging.h"
#include "store/account_control.h"
#include "store/kept_settings.h"
#include "store/mail_folders.h"
#include "store/mailbox/account_lock.h"
namespace ovx {

struct AccountControl::State {
    // The records that make up the account's rights. A change puts a new set in place of the old one.
    struct Records {
        Domain domain;
        User user;
        Group group;
        bool removed = false;
        bool operator==(const Records&) const = default;
        bool isUsable() const {
            return !removed && user.enabled && group.enableUsers && domain.enabled && !user.dir.empty();
        }
    };

    explicit State(const MessageStore& texts) : logging(log, texts) {}
    std::shared_ptr<const Records> latest() const;
    AccessLogSettings latestLogSettings() const;
    void replaceRecords(const std::function<void(Records&)>& change);
    void setUpLog();  // as the records and settings say; `recordsLock` is held
    void wakeWatchers();
    // Writes an operation's line and hands its result on.
    Status report(std::string_view client, std::string_view action, std::string_view details, Status status) const;

    mutable std::mutex recordsLock;  // guards the two below; no operation is waited for while it is held
    std::shared_ptr<const Records> records = std::make_shared<const Records>();
    AccessLogSettings logSettings;

    std::mutex watchersLock;
    std::vector<platform::WakeUp*> watchers;

    LogFile log;  // locks itself
    const Logging logging;
    const std::uint32_t identity = makeIdentity();  // tells this object's saves from those of others
    static std::uint32_t makeIdentity();

    // The account's own lock. It is taken before the folder's lock file and guards everything below.
    AccountLock lock;
    std::shared_ptr<const Records> inUse;  // what the rest was set up for
    AccountData data;
    platform::FileTime dataTime = 0;      // of "config.ini" as last read or written
    AccountData::Choices savedChoices;    // as they stand in the file
    std::size_t savedCountersLength = 0;  // of the file's first part
    MailFolders folders;
    std::optional<std::uint64_t> fileStoreBytes;
    bool restoredFolders = false;  // those found on disk were taken into the list
    std::unique_ptr<KeptSettings> settings;
};

constexpr std::uint32_t highestBelievedUid = 0xFFFF0000;  // a higher number on disk is a stranger's doing
constexpr std::uint32_t uidReserve = 500;  // left free when the next message's number had to be found on disk

// Holds a folder's lock file, unless that is held already.
class FolderHold {
public:
    explicit FolderHold(AccountLock& lock) : lock_(lock), mine_(!lock.holdsLockFile()) { held_ = lock_.holdLockFile(); }
    ~FolderHold() {
        if (mine_ && held_) lock_.releaseLockFile();
    }
    FolderHold(const FolderHold&) = delete;
    FolderHold& operator=(const FolderHold&) = delete;
    explicit operator bool() const { return held_; }

private:
    AccountLock& lock_;
    bool mine_, held_;
};

// One operation at work: holds the account, and its folder's lock file too when it changes something, with the data as
// they are on disk. Log lines are written after it is gone.
class AccountControl::Access {
public:
    enum Purpose { reading, changing };
    // A disabled account's settings can still be seen and edited: `evenIfDisabled`.
    Access(AccountControl& account, Purpose purpose, bool evenIfDisabled = false);
    Access(const Access&) = delete;
    Access& operator=(const Access&) = delete;
    ~Access();

    explicit operator bool() const { return bool(status_); }
    MessageId error() const { return status_.error(); }
    void release();  // before the end

    const State::Records& records() const { return *state_.inUse; }
    const std::string& accountFolder() const { return records().user.dir; }  // ends in a backslash
    AccountData& data() { return state_.data; }
    AccountData::Counters& counters() { return state_.data.counters; }
    MailFolders& folders() { return state_.folders; }
    KeptSettings& settings() { return *state_.settings; }
    // Writes the account's data, which tells everybody else that something changed.
    [[nodiscard]] bool save();

    // --- Folders ---
    struct Folder {
        DirListEntry entry;  // the name as it is stored
        std::string path;    // with its trailing "\"
    };
    Folder folderOf(const DirListEntry& entry) const { return {entry, accountFolder() + entry.name + "\\"}; }
    Result<Folder> findFolder(std::string_view name);
    // Nothing when the disk refuses. The next message's number is above all that are there.
    std::optional<AccountSubDirState> loadDirectoryListing(const Folder& folder);
    // Makes sure that the folder is in the list and on disk; `name` is clean.
    Result<Folder> ensureDirectory(std::string_view name, bool failIfExists);
    Status createParentDirectories(std::string_view name);
    bool ensureOnDisk(std::string_view storedName);
    bool isPermanent(std::string_view name) const;  // the inbox and the group's permanent folders
    DirList listFolders();                          // a copy: looking into a folder can renew the account's data
    using Moves = std::vector<std::pair<std::string, std::string>>;  // from, to
    Status renameDirectoryEntry(const std::string& oldName, const std::string& newName, Moves& moved);
    // Takes folders that somebody made on disk into the list; once for each open account.
    Status restoreDirectories(std::string_view client);
    // Where messages go that are deleted from this folder; nothing when they are deleted for good.
    std::optional<Folder> findTrash(std::string_view from);
    std::optional<DirListExEntry> getFolderStats(const Folder& folder);
    std::uint64_t computeAccountSize();       // of the whole account, in bytes
    void addToFileStore(std::int64_t bytes);  // what came or went there

    // --- Messages ---
    Status checkLimits(std::uint64_t newBytes, std::uint64_t largestMail);
    // Makes a new message of what `put` writes or links to the path that it is given. It is safe on disk afterwards,
    // but for its number, which `save` keeps.
    Result<MailState> storeMessageFile(const Folder& folder, MailFlags flags,
                                       const std::function<bool(const std::string& path)>& put);

    void takeBack(const MailState& mail, const std::string& folder) {  // a new message whose number was not saved
        if (remove(mail)) folders().remove(folder, {mail});
    }

    // Does something to messages of a folder, in the order of `uids`.
    // `step` answers the message as it is afterwards; nothing when that failed. The caller tells `folders` of the
    // result.
    struct Walk {
        std::vector<MailState> before, after;  // of those that worked, in the same order
        std::size_t failed = 0;                // the disk refused
        std::size_t missing = 0;               // there is no message of that number
        bool isWhole() const { return failed == 0 && missing == 0; }
    };
    using Step = std::function<std::optional<MailState>(const MailState& mail)>;
    Walk walk(const Folder& folder, const Uids& uids, const Step& step);
    // Nothing when the disk refuses, which is another thing than no message.
    std::optional<Uids> findMails(const Folder& folder, const std::function<bool(const MailState&)>& wanted);
    // Steps: a message under the next number in another folder, by a second name for its file or by a new name.
    Step copyTo(const Folder& target, FlagChange change);
    Step moveTo(const Folder& target, FlagChange change);
    static std::optional<MailState> remove(const MailState& mail);

    MailChange changeFlags(std::string_view folder, const Uids* uids, FlagChange change);  // null: of all messages

private:
    bool takeOver(std::shared_ptr<const State::Records> latest);
    bool createReservedDirectories();
    bool loadData();
    bool refreshData();  // whoever means to save looks again once the folder's lock file is held
    bool readData();
    void performAutoDelete();
    std::uint32_t findHighestMailUid();
    void spellFoldersAsStored();
    bool tidyNumbers(const Folder& folder);
    std::string dataPath() const { return accountFolder() + "config.ini"; }

    AccountControl& account_;
    State& state_;
    bool isEntered_;
    Status status_;
};

struct AccountControl::Operation {
    std::string_view client, action;
    Access::Purpose purpose = Access::changing;
    bool evenIfDisabled = false;
};
// Carries out an operation and writes its line into the account's own log, once the account is free for others.
// `details` is a text that `work` may still change, or a function that makes one of the result. What cannot even begin
// leaves no line.
template <class Details, class Work>
auto AccountControl::perform(const Operation& operation, const Details& details, const Work& work) {
    using Outcome = std::invoke_result_t<const Work&, Access&>;
    Access account(*this, operation.purpose, operation.evenIfDisabled);
    if (!account) return Outcome{account.error()};
    Outcome outcome = work(account);
    account.release();
    const Status status = outcome ? Status() : outcome.error();
    if constexpr (std::is_invocable_v<const Details&, const Outcome&>)
        (void)state_->report(operation.client, operation.action, details(outcome), status);
    else
        (void)state_->report(operation.client, operation.action, details, status);
    return outcome;
}

}  // namespace ovx
