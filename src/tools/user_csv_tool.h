#pragma once
#include <memory>
#include <string_view>

#include "tools/tool_job.h"
#include "tools/user_csv_settings.h"
namespace ovx {

class EditSession;
class MailSystem;

// Moves users between the registry and CSV files. A row is a failure, and every run ends with "Completed.".
class ImportUserCSVTool : public ToolJobWithLines<ToolLogLine> {
public:
    explicit ImportUserCSVTool(MailSystem& system);

    // Every user with his password in plain text. What lay at the path stays unless the export comes to its end without
    // a row. One of the server's own files is refused: row ("Create File", `csvFileNotOpened`).
    Status startExport(std::string_view path, const UserCSVExportSettings& settings);
    // `csv` is open and nobody else reads it meanwhile. A bad record fails alone. What the run has made is saved before
    // it ends, also when it is stopped; if that fails, nothing of it stays.
    Status startImport(std::shared_ptr<SettingsFileCSV> csv, const UserCSVImportSettings& settings,
                       bool updateExisting);
    // The same in a `session` that stays open until the run has ended; the caller then saves or cancels it.
    Status startImport(EditSession& session, std::shared_ptr<SettingsFileCSV> csv,
                       const UserCSVImportSettings& settings, bool updateExisting);

    unsigned getImportedCount() const { return read(counts_).imported; }
    unsigned getFailedCount() const { return read(counts_).failed; }
    unsigned getSkippedCount() const { return read(counts_).skipped; }

private:
    class Import;
    void importAndSave(SettingsFileCSV& csv, const UserCSVImportSettings& settings, bool updateExisting);
    Status launchImport(const std::shared_ptr<SettingsFileCSV>& csv, const UserCSVImportSettings& settings,
                        const std::function<void()>& import);
    void exportUsers(const std::string& path, const UserCSVExportSettings& settings);
    bool writeUsers(SettingsFileCSV& csv, const UserCSVExportSettings& settings);
    void forgetRun() override;

    MailSystem& system_;
    struct Counts {
        unsigned imported = 0, failed = 0, skipped = 0;
    } counts_;
};

}  // namespace ovx
