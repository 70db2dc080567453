#pragma once
#include <string>
#include <string_view>

#include "tools/backup_sections.h"
#include "tools/tool_job.h"
namespace ovx {

class MailSystem;

// Packs the data of a running server into one archive, and brings them back. A row is a failure; the run goes on with
// what is left, and every run ends with "Completed.". After a stop no row is added.
//
// A start answers `accessFailed` while the server does not know where its settings or accounts lie.
class MailServerBackupTool : public ToolJobWithLines<ToolLogLine> {
public:
    explicit MailServerBackupTool(MailSystem& system);

    Status startEstimate(const BackupSections& sections);
    // What lay at the path stays until the archive is whole. Unless the run was stopped, the archive was written when
    // there is no row ("All", `noBackupSectionsAdded`). One of the server's own files is refused that way.
    Status startBackup(const BackupSections& sections, std::string_view archivePath, bool overwrite);
    // Afterwards those sections are selected that the archive holds.
    Status startReadArchive(std::string_view archivePath);
    // Deletes nothing. With a `restoreFolder` every file goes below that, and the server is left alone. Otherwise
    // settings and accounts are in force at once (ports follow at the next initialisation); these two sections need all
    // edits of accounts to be closed, or else nothing is written: row ("All", `accountsDirectoryLocked`).
    Status startRestore(const BackupSections& sections, std::string_view archivePath, bool overwrite,
                        std::string_view restoreFolder);

    // With sizes and counts once an estimate has ended or an archive was read.
    BackupSections getSections() const { return read(sections_); }

private:
    class Packing;
    class Restoring;
    Status begin(const BackupSections& sections, std::function<void()> work);
    void readArchive(const std::string& path);
    void report(std::string text, const Status& failure);
    // Nothing is sent meanwhile, and afterwards the queue is read anew.
    void whileOutgoingRests(const std::function<void()>& work);

    MailSystem& system_;
    BackupSections sections_;
};

// Whether the file begins as an archive does.
bool isBackupArchive(std::string_view path);

}  // namespace ovx
