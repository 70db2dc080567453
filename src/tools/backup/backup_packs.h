#pragma once
#include <chrono>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tools/backup_sections.h"
namespace ovx {

class MailServer;

// Where files of a pack lie: a backup takes them from there, and a restore writes nowhere else.
struct BackupPlace {
    enum Reach { file, folder, tree };  // folder: without its sub-folders
    std::string path;
    Reach reach = folder;
    std::string item = {};  // what rows and progress name in brackets
    bool mayBeAbsent = false;
};
using BackupPlaces = std::vector<BackupPlace>;

// One kind of pack of an archive.
struct BackupPack {
    BackupSections::Index section;
    std::string_view name, progressName;
    BackupPlaces (*findPlaces)(MailServer& server);  // as settings and registry have them now; null for mailboxes
    bool isNamedFreely = false;                      // its places stand in settings, and may be anywhere
    bool isSequel = false;                           // of the one before it, which says where its places are
};
std::span<const BackupPack> backupPacks();                 // in the order of an archive
const BackupPack* findBackupPack(std::string_view title);  // null for one of no section

constexpr std::string_view mailboxPackPrefix = ">>ACT<< ", registryPackName = "Accounts";
constexpr std::chrono::seconds packLockLimit{5};

// These two hold nothing, at the top of the account root and of a mailbox.
constexpr bool isLockFileName(std::string_view name) { return name == "sync" || name == "editsync"; }

// Where the spool of accepted mail really lies, with its closing "\". It is in no pack: its mail would come twice.
std::string findSpool(MailServer& server);

// Not the empty path, the root, or one that begins like a network's.
bool isBackupablePath(std::string_view folder);

}  // namespace ovx
