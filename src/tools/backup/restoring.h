#pragma once
#include <optional>

#include "accounts/state/places_note.h"
#include "core/files/file_pack.h"
#include "tools/backup/backup_packs.h"
#include "tools/backup_tool.h"
#include "tools/registry_held_alone.h"
namespace ovx {
class RestoredMailbox;

// One restore. An archive may come from anybody: where a pack's files may go is said by the server's settings and
// registry, as they are after the packs before it.
class MailServerBackupTool::Restoring {
public:
    Restoring(MailServerBackupTool& tool, bool overwrite, std::string restoreFolder);
    void run(const std::string& archivePath);

private:
    using Verdict = FilePack::Destination::Verdict;
    using Judge = std::function<Verdict(const std::string& path)>;

    bool restore(const BackupPack& pack, FilePack& files);  // false ends the run
    Status restoreElsewhere(FilePack& files);
    Status restoreSection(const BackupPack& pack, FilePack& files);
    void makePageFolders();
    platform::Done amend(const std::string& path, const std::string& extracted);
    platform::Done keepAccountRoot(const std::string& settings);
    std::string accountRoot() const;
    bool isAnyMailboxHere() const;
    void noteFormerRoot(const std::string& folder);
    std::string placeNow(const std::string& folder) const;
    FilePack::Destination anywhere();
    FilePack::Destination withAccounts();
    platform::Done keepMailboxes(const std::string& users);
    platform::Done keepFormerAddresses(const std::string& restored) const;
    void noteMailboxes();
    void bringMail();
    Status restoreAllowLists(FilePack& files);
    Status restoreAntiSpamData(const BackupPack& pack, FilePack& files);
    Status restoreMailbox(const EmailAddress& address, FilePack& files);
    Status restoreInto(RestoredMailbox& mailbox, const std::string& dir, FilePack& files,
                       const FilePack::Destination& to);
    Judge judgeOf(const BackupPack& pack, std::span<const ServerPlace> places) const;
    Status extract(FilePack& files, const Judge& judge, FilePack::Destination to);
    bool holdRegistry();
    void load();

    MailServerBackupTool& tool_;
    MailServer& server_;
    const bool overwrite_;
    const std::string restoreFolder_, spool_;
    const BackupSections sections_;
    PlacesNote note_;
    const std::shared_ptr<const Registry> registryBefore_;
    std::vector<PlacesNote::Mailbox> mailboxesBefore_;  // also those before a restore that was broken off
    bool isAllBrought_ = true;                          // that came to them
    std::optional<RegistryHeldAlone> registryHeld_;
    bool bringsPages_ = false, bringsAccounts_ = false;  // the archive does, and they are wanted
    ServerPlaces places_;                                // as settings and registry have them now
    Accounts::Errors loadErrors_;                        // of the last load
};

}  // namespace ovx
