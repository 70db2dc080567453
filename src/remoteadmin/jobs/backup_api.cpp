#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "remoteadmin/jobs/job_start.h"
#include "tools/backup_tool.h"
namespace ovx {
namespace {

constexpr std::string_view backupFailed = "errorBackupExportFailed", restoreFailed = "errorBackupRestoreFailed";
constexpr auto backupSlot = &RASessionState::toolsSlot;
constexpr JobKind estimating{backupSlot, "backup-estimate", "Backup Estimate", backupFailed};
constexpr JobKind backingUp{backupSlot, "backup-export", "Backup Export", backupFailed};
constexpr JobKind reading{backupSlot, "backup-read", "Backup Read", restoreFailed};
constexpr JobKind restoring{.slot = backupSlot,
                            .name = "backup-restore",
                            .logAction = "Backup Restore",
                            .error = restoreFailed,
                            .keepsSession = true};

// By their names in forms and summaries, in the order of a summary.
constexpr std::pair<std::string_view, BackupSections::Index> sectionNames[] = {
    {"config", BackupSections::config},   {"accounts", BackupSections::accounts},
    {"mails", BackupSections::mails},     {"templates", BackupSections::templates},
    {"certs", BackupSections::certs},     {"dkim", BackupSections::dkim},
    {"ldap", BackupSections::ldap},       {"logs", BackupSections::logs},
    {"outmail", BackupSections::outMail}, {"bayes", BackupSections::bayes},
};

BackupSections postedSections(const POSTReader& form) {
    BackupSections sections;
    for (const auto& [name, index] : sectionNames) sections[index].selected = form.isFieldTrue(name);
    return sections;
}

std::vector<JobSummaryRow> summaryOf(const BackupSections& sections) {
    std::vector<JobSummaryRow> rows;
    JobSummaryRow total{"total"};
    for (const auto& [name, index] : sectionNames) {
        const BackupSections::Entry& section = sections[index];
        if (!section.selected) continue;
        rows.push_back({std::string(name), section.sizeKB, section.files});
        total.sizeKB += section.sizeKB;
        total.files += section.files;
    }
    rows.push_back(total);
    return rows;
}

enum class Summary { none, whenDone };

template <class Start>
BaseVM startBackupTool(RAApi& api, const JobKind& kind, const std::string& path, Summary summary, Start&& start) {
    const auto fill = [&server = api.server(), summary](const MailServerBackupTool& tool, JobStatusRecord& status) {
        addFailureRows(server, tool.getLines(), status);
        if (status.done && summary == Summary::whenDone) status.summary = summaryOf(tool.getSections());
    };
    return startTool<MailServerBackupTool>(api, kind, path, fill, start);
}

template <class Start>
BaseVM startOnArchive(RAApi& api, const JobKind& kind, Summary summary, Start&& start) {
    const std::string path = api.form().getField("path");
    if (path.empty()) return makeErrorResponse("errorBackupRestoreInvalidPath");
    if (!platform::fileExists(path)) return makeErrorResponse("errorBackupRestoreFileNotFound");
    return startBackupTool(api, kind, path, summary, [&](auto& tool) { return start(tool, path); });
}

}  // namespace

BaseVM postBackupEstimate(RAApi& api) {
    return startBackupTool(api, estimating, api.form().getField("path"), Summary::whenDone,
                           [&](auto& tool) { return tool.startEstimate(postedSections(api.form())); });
}

BaseVM postBackupExport(RAApi& api) {
    const std::string path = api.form().getField("path");
    if (path.empty()) return makeErrorResponse("errorBackupExportInvalidPath");
    return startBackupTool(api, backingUp, path, Summary::none, [&](auto& tool) {
        if (platform::fileIsAbsent(path) && liesInTempFolder(path))
            api.session().files.add({}, path, HandedFiles::Life::session);
        return tool.startBackup(postedSections(api.form()), path, true);
    });
}

// Having been named in a start counts for nothing: the tool may have refused the path.
FileAnswer getBackupDownload(RAApi& api) {
    const std::string path = api.query("path");
    if (path.empty()) return {};
    return platform::fileExists(path) && isBackupArchive(path) ? api.sendFile(path) : api.sendNotFound();
}

// An archive is too large for anything but the browser's own downloads.
BaseVM getBackupLink(RAApi& api) {
    return makeResponseOf("link", api.links().make("/api/backupexport/download", {{"path", api.query("path")}}));
}

std::uint64_t getLargestBackupUpload() { return platform::freeSpace(httpTempFolder).value_or(0); }
BaseVM getBackupUpload(RAApi&) { return makeResponseOf("mostBytes", getLargestBackupUpload()); }

BaseVM postBackupUpload(RAApi& api) {
    const HTTPBody& body = api.form().body();
    const auto upload = body.findUpload("file");
    const std::string fileName = upload ? body.getUpload(*upload).fileName : "";
    if (!equalsNoCase(getFileExtension(fileName), "ovx")) return makeErrorResponse(restoreFailed);

    HandedFiles& files = api.session().files;
    const auto path = files.create({}, HandedFiles::Life::session);
    if (!path || !body.saveUpload(*upload, *path)) {
        if (path) files.drop(*path);
        return makeErrorResponse(restoreFailed);
    }
    api.log().logResult("Backup Upload", fileName, true);
    return makeResponseOf("path", *path);
}

BaseVM postBackupRead(RAApi& api) {
    return startOnArchive(api, reading, Summary::whenDone,
                          [](auto& tool, const std::string& path) { return tool.startReadArchive(path); });
}

BaseVM postBackupRestore(RAApi& api) {
    return startOnArchive(api, restoring, Summary::none, [](auto& tool, const std::string& path) {
        return tool.startRestore(BackupSections::all(), path, true, {});
    });
}

}  // namespace ovx
