#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/settings/settings_fields.h"
#include "records/accounts/group.h"
#include "records/store/account_options.h"
#include "store/arrivals.h"
#include "store/dir_list.h"
#include "store/subscribed_dirs_list.h"
namespace ovx {

constexpr std::string_view inboxName = "Inbox";
constexpr std::string_view logsFolderName = "@@@logs", fileStoreFolderName = "@@@filestore",
                           retrievalsFolderName = "@@@pop3retr";

bool isAccountFileName(std::string_view name);  // of what an account keeps directly in its folder

// The name of a folder or stored file as people give it, made fit for the disk; nothing when it is refused. It can come
// out empty, which names nothing.
std::optional<std::string> cleanStoreName(std::string_view name);
// Whether a folder, or one of the parents that come with it, would take the name of one of the account's own files or
// folders.
bool takesOwnName(std::string_view cleanName);
// The same as `cleanStoreName` for a folder that is to be made: not empty, no name of the account's own, and ASCII, for
// IMAP writes other letters in its own way.
std::optional<std::string> cleanNewDirName(std::string_view name);

// What an account remembers beside its messages; the file "config.ini" in its folder.
struct AccountData {
    // The part that changes with every message.
    struct Counters {
        std::uint32_t updaterId = 0;  // who wrote the file
        std::uint32_t updateVal = 0;  // grows with every save
        std::string lastLoginTime;    // 14 digits, local time
        std::string lastAutoDeleteTime = "20000101000001";
        std::uint32_t nextMailUid = 1;
        std::uint32_t nextDirUid = 2;
        std::uint32_t mailUidsReserved = 0;  // lower numbers may have been given, whatever stands in `nextMailUid`
        std::string diskRun;                 // in which this was written, see `platform::diskRun`
        std::string lastDeliveredMailId;     // of the message that must not be delivered again
        std::uint32_t logStart = 0;
        std::uint32_t redirectionCycleIndex = 0;
        ExtensionList sentOn;            // the stamps of the latest messages that were redirected
        std::string noRoomToldTime;      // when the owner heard that mail finds no room; empty: he has made some
        std::uint32_t noRoomToldKb = 0;  // for that mail
        bool operator==(const Counters&) const = default;

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("updaterid", r.updaterId);
            field("updateval", r.updateVal);
            field("lastlogintime", r.lastLoginTime);
            field("lastautodeletetime", r.lastAutoDeleteTime);
            field("nextmailuid", r.nextMailUid);
            field("nextdiruid", r.nextDirUid);
            field("mailuidsreserved", r.mailUidsReserved);
            field("diskrun", r.diskRun);
            field("lastdeliveredmailid", r.lastDeliveredMailId);
            field("logstart", r.logStart);
            field("redirectioncycleindex", r.redirectionCycleIndex);
            field("senton", r.sentOn);
            field("noroomtoldtime", r.noRoomToldTime);
            field("noroomtoldkb", r.noRoomToldKb);
        }
    };
    // The part that people change.
    struct Choices {
        AccountOptions options;
        SubscribedDirsList subscribedDirs;
        std::vector<DirListEntry> dirs;  // every folder with its number, oldest first
        bool operator==(const Choices&) const = default;
    };
    Counters counters;
    Choices choices;
    Arrivals arrivals;

    static AccountData forNewAccount(const Group& group);  // with the inbox and the group's folders
    // What the file lacks is as for a new account. Permanent folders of the group are added.
    static AccountData read(const SettingsFileIni& file, const Group& group);
    void write(SettingsFileIni& file) const;

    const DirListEntry* findDir(std::string_view name) const;  // letter case does not count
    bool hasSubDirs(std::string_view name) const;
    bool canNumberDir() const;                              // numbers are left
    bool canAddDir() const;                                 // and there are not too many
    void addDir(std::string_view name);                     // gives it the next number
    void setDir(std::string_view name, std::uint32_t uid);  // a known name keeps its place
    void removeDir(std::string_view name);

private:
    void addGroupDirs(const ExtensionList& names, bool renewKnown);
};

// The group's folder names that can be used.
std::vector<std::string> getUsableDirNames(const ExtensionList& names);

}  // namespace ovx
