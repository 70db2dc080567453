#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "core/logs/logging.h"
#include "platform/file_time.h"
#include "store/account_data.h"
#include "store/mailbox/account_lock.h"
namespace ovx {

inline Status accessFailed(platform::Cause cause) { return {MessageId::accountAccessFailed, cause}; }
inline Status accessStatus(platform::Done done) { return statusOf(done, MessageId::accountAccessFailed); }

// An account's "config.ini" and its content in memory, kept in step. The numbers of messages and folders never go back,
// whatever becomes of the file.
class AccountDataFile {
public:
    static constexpr std::uint32_t highestBelievedUid = 0xFFFF0000;  // a higher number on disk is a stranger's doing
    // So many numbers may be given before the file is flushed again, and so many are left free where it may be an old
    // one.
    static constexpr std::uint32_t uidReserve = 10'000;

    using MakeFolder = std::function<platform::Done(const std::string& folder)>;  // the account's own
    AccountDataFile(std::string accountFolder, const MakeFolder& provideFolder, AccountLock& lock, const Logging& log);
    void setGroup(std::shared_ptr<const Group> group);  // before all else; the account has that group's folders
    const Group& group() const { return *group_; }
    const std::string& accountFolder() const { return folder_; }  // ends in a backslash

    // Reads the file if somebody else has written it, and makes the account's own folders where they are missing.
    Status refresh();
    // The same under the folder's lock file, which is held from here to the end of the operation. It comes before any
    // change of the account.
    Status beginChange();

    AccountData& operator*() { return data_; }
    AccountData* operator->() { return &data_; }
    // Writes the data and notes the change. When that fails, folders, subscriptions and options are as they were
    // before, and the notes of the last delivery as the file has them.
    Status save();
    Status saveQuietly();  // what nobody watches for

    void noteChange();                                              // of something that the file does not hold
    bool takeNews() { return std::exchange(hasNews_, false); }      // whether there was one since the last call
    std::uint32_t changes() const { return changes_; }              // another number after each of them
    std::uint32_t foreignWrites() const { return foreignWrites_; }  // the same for what others wrote into the file

private:
    std::string path() const { return folder_ + "config.ini"; }
    platform::Outcome<platform::FileTime> writeTime() const;
    Status read();
    platform::Done makeOwnFolders() const;
    platform::Done take(const SettingsFileIni& file, platform::FileTime written);
    platform::Outcome<bool> isLatest(const AccountData::Counters& counters, platform::FileTime written) const;
    platform::Done numberAboveStoredMail(AccountData::Counters& counters, bool isKnown) const;
    void spellFoldersAsStored() const;
    platform::Done write();

    const std::string folder_;
    const MakeFolder& provideFolder_;
    AccountLock& lock_;
    const Logging& log_;
    const std::uint32_t identity_;  // tells this object's saves from those of others
    std::shared_ptr<const Group> group_;

    AccountData data_, saved_;                // the second as last read or written
    std::optional<platform::FileTime> time_;  // of the file then
    bool isGroupNew_ = true, hasNews_ = false;
    std::string diskRun_;
    std::size_t countersLength_ = 0;  // of the file's first part, when this object wrote it
    std::uint32_t changes_ = 0, foreignWrites_ = 0;
};

}  // namespace ovx
