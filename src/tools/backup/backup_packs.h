#pragma once
#include <array>
#include <chrono>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "accounts/server_places.h"
#include "core/files/lock_file.h"
#include "core/result.h"
#include "tools/backup_sections.h"
namespace ovx {

class MailServer;

// One kind of pack of an archive, with all that parts it from the others.
struct BackupPack {
    BackupSections::Index section;
    std::string_view name, progressName;
    std::array<ServerPlace, 3> places{};  // what it holds; mailboxes have a pack each
    bool isNamedFreely = false;           // its places stand in settings or records, and may be anywhere
    bool hasLockFile = false;             // "sync" in the first of its places, held meanwhile
    bool tellsItems = false;              // progress counts them
    std::optional<MessageId> refusal{};   // of a folder that lies nowhere on this machine's own disks
};
std::span<const BackupPack> backupPacks();                 // in the order of an archive
const BackupPack* findBackupPack(std::string_view title);  // null for one of no section

constexpr std::string_view mailboxPackPrefix = ">>ACT<< ", registryPackName = "Accounts";
constexpr std::chrono::seconds packLockLimit{5};

// These two hold nothing, at the top of the account root and of a mailbox.
constexpr bool isLockFileName(std::string_view name) { return name == "sync" || name == "editsync"; }

// Where the spool of accepted mail really lies, with its closing "\". It is in no pack: its mail would come twice.
std::string findSpool(MailServer& server);

// A failure at one of the files, which its cause names.
Status withFile(MessageId error, std::string_view file, platform::Cause cause);

// Makes the folder when it is missing, and holds its "sync".
Status lockFolder(LockFileGateway& lock, const std::string& folder);

// Changes a file that an archive brings, before it takes its place.
platform::Done rewrite(const std::string& extracted, std::string_view text);

// Not the empty path, the root, or one that begins like a network's.
bool isBackupablePath(std::string_view folder);

}  // namespace ovx
