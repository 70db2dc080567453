#include "tools/backup_tool.h"

#include "server/mail_system.h"
#include "tools/backup/packing.h"
#include "tools/backup/restoring.h"
namespace ovx {

bool isBackupArchive(std::string_view path) { return FilePack().open(path); }

MailServerBackupTool::MailServerBackupTool(MailSystem& system)
    : ToolJobWithLines(system.server().getThreadPool()), system_(system) {}

Status MailServerBackupTool::startEstimate(const BackupSections& sections) {
    return begin(sections, [this] { Packing(*this).estimate(); });
}
Status MailServerBackupTool::startBackup(const BackupSections& sections, std::string_view archivePath, bool overwrite) {
    return begin(sections, [=, this, path = std::string(archivePath)] { Packing(*this).backUp(path, overwrite); });
}
Status MailServerBackupTool::startReadArchive(std::string_view archivePath) {
    return begin({}, [this, path = std::string(archivePath)] { readArchive(path); });
}
Status MailServerBackupTool::startRestore(const BackupSections& sections, std::string_view archivePath, bool overwrite,
                                          std::string_view restoreFolder) {
    return begin(sections, [=, this, path = std::string(archivePath), folder = std::string(restoreFolder)] {
        setStatusText("Extracting file contents...");
        FilePack archive;
        if (!archive.open(path)) return report("All", MessageId::backupFileNotOpened);
        Restoring(*this, archive, overwrite, folder).run();
    });
}

Status MailServerBackupTool::begin(const BackupSections& sections, std::function<void()> work) {
    endFormerRun();
    change([&] { sections_ = sections; });
    const MailServer& server = system_.server();
    if (server.getBaseFolder().empty() || server.getSettings<MailServerSettings>()->accountPath.empty())
        return MessageId::accessFailed;
    return launch([this, work = std::move(work)] {
        setStatusText(initialising);
        work();
        setStatusText(completed);
    });
}

void MailServerBackupTool::report(std::string text, const Status& failure) {
    if (!shouldStop()) addLine(ToolLogLine::of(std::move(text), failure));
}

void MailServerBackupTool::whileOutgoingRests(const std::function<void()>& work) {
    MailServer& server = system_.server();
    if (server.isInitialised()) setStatusText("De-initialising Outgoing Email...");
    server.deinitOutgoingOnly();
    try {
        work();
    } catch (...) {
        (void)server.initOutgoingOnly();  // or no mail would ever leave again
        throw;
    }
    if (server.isInitialised()) setStatusText("Reinitialising Outgoing Email...");
    if (const Status started = server.initOutgoingOnly(); !started) report("Outgoing Email Queue", started);
}

void MailServerBackupTool::readArchive(const std::string& path) {
    setStatusText("Reading file contents...");
    FilePack archive;
    if (!archive.open(path)) return report("All", MessageId::backupFileNotOpened);
    BackupSections found;
    std::uint64_t mailBytes = 0;  // rounded together, all other packs each by itself
    for (std::uint32_t i = 0; i < archive.getPartCount() && !shouldStop(); ++i) {
        const auto files = archive.openPart(i);
        const auto bytes = archive.getPartLength(i);
        if (!files || !bytes) return report("All", MessageId::backupSectionNotRead);
        const BackupPack* pack = findBackupPack(files->getTitle());
        if (!pack) continue;
        BackupSections::Entry& entry = found[pack->section];
        entry.selected = true;
        entry.files += files->getFileCount();
        if (pack->section == BackupSections::mails)
            entry.sizeKB = std::uint32_t(((mailBytes += *bytes) + 512) / 1024);
        else
            entry.sizeKB += std::uint32_t((std::uint64_t(*bytes) + 512) / 1024);
    }
    change([&] { sections_ = found; });
}

}  // namespace ovx
