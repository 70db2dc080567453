#pragma once
#include <map>
#include <optional>

#include "core/files/file_pack.h"
#include "core/files/lock_file.h"
#include "tools/backup/backup_packs.h"
#include "tools/backup_tool.h"
namespace ovx {

// One walk over the selected sections, which counts their files or writes them into an archive.
class MailServerBackupTool::Packing {
public:
    explicit Packing(MailServerBackupTool& tool);
    void estimate();
    void backUp(const std::string& archivePath, bool overwrite);

private:
    Status checkTarget(const std::string& archivePath, bool overwrite) const;
    bool goesOn() const { return !tool_.shouldStop() && (!archive_ || archive_->isBuilding()); }
    void takeSections();
    void takePack(const BackupPack& pack);
    void listMailboxes();
    void takeMailboxes(const BackupPack& pack);
    void takeMailbox(const std::string& address, const std::string& folder, const std::string& rowText);
    Status takePlace(const PlaceOnDisk& place, bool hasLockFiles);
    Status takeMailboxFiles(const std::string& folder, LockFileGateway& lock);
    bool isSpool(const std::string& path) const;
    bool isTaken(const std::string& file) const;
    platform::Done takeFile(const std::string& path);  // one that has gone meanwhile is absent
    void tell(const BackupPack& pack, std::string_view item = {}, std::size_t number = 0, std::size_t total = 0);
    // Around the files of one pack.
    void beginPart(std::string_view title, std::string_view lockFile);
    void endPart(const std::string& rowText, MessageId failure);

    MailServerBackupTool& tool_;
    MailServer& server_;
    const std::string spool_;
    const ServerPlaces places_;
    BackupSections sections_;
    // By address, as the archive's records say: meanwhile accounts get other names, come and go.
    std::optional<std::map<std::string, std::string, LessNoCase>> mailboxes_;
    std::optional<FilePack> archive_;  // none in an estimate
    platform::Cause archiveFailure_;
    std::uint64_t bytes_ = 0;  // these two of what is rounded together
    std::uint32_t files_ = 0;
};

}  // namespace ovx
