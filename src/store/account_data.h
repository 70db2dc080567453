#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/records/group.h"
#include "core/settings_file.h"
#include "store/account_options.h"
#include "store/dir_list.h"
#include "store/subscribed_dirs_list.h"
namespace ovx {

constexpr std::string_view inboxName = "Inbox";

// A folder's or stored file's name as people give it, made fit for the disk; nothing when it is refused. It can come out
// empty, which names no folder.
std::optional<std::string> cleanStoreName(std::string_view name);

// What an account remembers beside its messages; the file "config.ini" in its folder.
struct AccountData {
    std::uint32_t updaterId = 0;  // who wrote the file
    std::uint32_t updateVal = 0;  // grows with every save
    std::string   lastLoginTime;  // 14 digits, local time
    std::string   lastAutoDeleteTime = "20000101000001";
    std::uint32_t nextMailUid = 1;
    std::uint32_t nextDirUid = 2;
    std::string   lastDeliveredMailId;
    std::uint32_t logStart = 0;
    std::uint32_t redirectionCycleIndex = 0;
    AccountOptions            options;
    SubscribedDirsList        subscribedDirs;
    std::vector<DirListEntry> dirs;  // every folder with its number, oldest first

    static AccountData forNewAccount(const Group& group);  // the inbox and the group's folders
    // Adds what is missing; `hasMailUid` tells whether the file knew the next message's number.
    static AccountData read(const SettingsFileIni& file, const Group& group, bool* hasMailUid = nullptr);
    void write(SettingsFileIni& file) const;

    const DirListEntry* findDir(std::string_view name) const;
    bool hasSubDirs(std::string_view name) const;
    void setDir(std::string_view name, std::uint32_t uid);  // a known name keeps its place and gets the number
    void removeDir(std::string_view name);
    bool canAddDir() const;
    bool operator==(const AccountData&) const = default;
};

}  // namespace ovx
