#pragma once
#include "core/files/file_pack.h"
#include "server/mail_server.h"
#include "tools/backup/backup_packs.h"
#include "tools/backup/restored_accounts.h"
#include "tools/backup_tool.h"
namespace ovx {

// One restore, in the order of the archive: settings, registry, what these two name, and mailboxes last. Each of the
// two is in force before the next pack comes, for it says where that goes. The archive itself does not: it may come
// from anybody.
class MailServerBackupTool::Restoring {
public:
    Restoring(MailServerBackupTool& tool, FilePack& archive, bool overwrite, std::string restoreFolder);
    void run();

private:
    using Verdict = FilePack::Destination::Verdict;
    using Judge = std::function<Verdict(const std::string& path)>;

    void nameOwnerless();
    bool brings(BackupSections::Index section) const;
    void restore(const BackupPack& pack, FilePack& files);
    Status restoreElsewhere(FilePack& files);
    Status restoreSection(const BackupPack& pack, FilePack& files);
    void putInForce();
    void load();
    void makePageFolders();
    Status restoreRegistry(const BackupPack& pack, FilePack& files);
    Status restoreAntiSpamData(const BackupPack& pack, FilePack& files);
    Status restoreMailbox(const EmailAddress& address, FilePack& files);
    Judge judgeOf(const BackupPack& pack, std::span<const ServerPlace> places) const;
    Status extract(const BackupPack& pack, FilePack& files, Judge judge);
    Status extract(FilePack& files, FilePack::Destination to);

    MailServerBackupTool& tool_;
    MailServer& server_;
    FilePack& archive_;
    const bool overwrite_;
    const std::string restoreFolder_, spool_;
    const BackupSections sections_;
    RestoredAccounts accounts_;
    ServerPlaces places_;          // as settings and registry have them now
    Accounts::Errors loadErrors_;  // of the last load
};

}  // namespace ovx
