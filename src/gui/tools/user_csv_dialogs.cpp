/*
 * Moves users between the server and CSV files. One window serves both directions: it asks for a
 * file and a field map, hands them to a pool job and reports the counts at the end. The map
 * windows edit the settings object of their caller directly, and the job starts after the map has
 * been accepted. Columns of an import are named by title or, if the file has no titles, by number;
 * this must be settled before the map window is built.
 */
#include <QPushButton>

#include "core/files/csv_file.h"
#include "gui/pickers/file_browse.h"
#include "gui/tools/reporting_dialog.h"
#include "gui/tools/tool_dialogs.h"
#include "server/mail_system.h"
#include "tools/user_csv_tool.h"
namespace ovx {
namespace {
using namespace form;
using Texts = std::vector<std::string>;

constexpr const char *importTitle = "Import users from CSV", *exportTitle = "Export users to CSV";

// Used as the check behind OK: a false result keeps the map window open, so the fields can be
// corrected.
bool requireWholeMap(bool isWhole, QWidget* owner, std::string_view caption) {
    if (!isWhole) warn(owner, caption, "Incomplete map, please ensure you select the appropriate fields.");
    return isWhole;
}

// The first offer is none, and so is a setting that names no other.
Row oneOf(const QString& label, std::string& setting, Texts names) {
    // The comparison ignores case, so "EXAMPLE.ORG" is kept when the list has "example.org". A
    // name that isn't in the list is cleared in the caller's settings as soon as the row is built.
    if (std::none_of(names.begin(), names.end(), [&](const auto& name) { return equalsNoCase(name, setting); }))
        setting.clear();
    names.insert(names.begin(), "");
    return choice(label, setting, names);
}

// Lets the user correct the proposed map. For domain, group, directory and enabled state a radio
// button decides between a CSV column and another source; user and password have to come from
// columns.
class DlgImportUsersCSV : public CTreeDialog {
public:
    // `csv_` and `byNumber_` are set before the rows are built, because `column` reads both. A
    // later change of `m.indexes` would not reach the window.
    DlgImportUsersCSV(QWidget* owner, const Accounts& accounts, UserCSVImportSettings& m, const SettingsFileCSV& csv)
        : CTreeDialog(owner, importTitle, "Tools#import-csv"), csv_(csv), byNumber_(m.indexes) {
        const QString use = "Use CSV column";
        // clang-format off
        setRows({
            note("Please verify the field name map. Any incorrect mappings should be adjusted to the correct field name."),
            columns({
                group("Domain", {
                    radio(use,      m.useDomain, true) .beside({column({}, m.domainField)}),
                    radio("Set to", m.useDomain, false).beside({oneOf({}, m.domainSet, accounts.getDomainNames())}),
                }),
                group("In group", {
                    radio(use,      m.useGroup, true) .beside({column({}, m.groupField)}),
                    radio("Set to", m.useGroup, false).beside({oneOf({}, m.groupSet, accounts.getGroupNames())}),
                }),
                group("User",     {column(use, m.userField)}),
                group("Password", {column(use, m.passField)}),
            }, {
                group("Account directory", {
                    radio(use,                      m.useDir, true).beside({column({}, m.dirField)}),
                    radio("Automatically generate", m.useDir, false),
                }),
                group("Enabled state", {
                    radio(use, m.useEnabled, true).beside({column({}, m.enabledField)}).under({
                        text("Enabled if",  m.enabledTrue),
                        text("Disabled if", m.enabledFalse),
                    }),
                    radio("Set to", m.useEnabled, false).beside({check("Enabled", m.enabledSet)}),
                }),
            }),
        }, 56);
        // clang-format on
        addOkCancel([this, &m] { return requireWholeMap(m.isValid(), this, importTitle); });
    }

private:
    // Builds the choice of a CSV column for one field. With titles the setting holds the title
    // itself; by number it holds the index from 0 as text, while the label counts from 1. In a
    // file that begins with "cy,one" the first offer after the empty one reads [Field 1] (Eg.
    // "cy").
    Row column(const QString& label, std::string& reference) const {
        Texts names;
        for (std::size_t i = 0; i < csv_.getColumnCount(); ++i)
            names.push_back(byNumber_ ? "[Field " + std::to_string(i + 1) + "] (Eg. \"" + csv_.getColumnName(i) + "\")"
                                      : csv_.getColumnName(i));
        if (!byNumber_) return oneOf(label, reference, names);
        // An index beyond the last column is dropped: with two columns "1" stays and "2" becomes
        // empty.
        if (toQt(reference).toUInt() >= names.size()) reference.clear();
        names.insert(names.begin(), "");
        // The empty offer at the top shifts positions by one: setting "0" is position 1, and
        // position 0 stores an empty setting. The lambdas refer to the caller's string, not to
        // this method's parameter, so they remain valid after the return.
        return choiceAt(label,
                        {[&reference] { return reference.empty() ? 0 : toQt(reference).toUInt() + 1; },
                         [&reference](std::int64_t at) { reference = at ? std::to_string(at - 1) : ""; }},
                        names);
    }

    // The caller must keep the CSV data alive while the window is open; `startImport` holds it in
    // a shared pointer.
    const SettingsFileCSV& csv_;
    const bool byNumber_;
};

// Pairs the fields to export with the titles they get in the file. OK is refused while the map is
// incomplete, for instance when a chosen field has an empty title.
class DlgExportUsersCSV : public CTreeDialog {
public:
    DlgExportUsersCSV(QWidget* owner, UserCSVExportSettings& m) : CTreeDialog(owner, exportTitle, "Tools#export-csv") {
        // clang-format off
        setRows({
            note("Please select which fields you would like to export and the appropriate names for those fields."),
            group("Export field map", {
                check("&Domain",            m.useDomain)      .beside({text({}, m.domainField)}),
                check("&Group",             m.useGroup)       .beside({text({}, m.groupField)}),
                check("&User",              m.useUser)        .beside({text({}, m.userField)}),
                check("&Password",          m.usePassword)    .beside({text({}, m.passwordField)}),
                check("E&mail address",     m.useEmailAddress).beside({text({}, m.emailAddressField)}),
                check("&Account directory", m.useDir)         .beside({text({}, m.dirField)}),
                check("&Enabled",           m.useEnabled)     .beside({text({}, m.enabledField)}).under({
                    text("E&nabled text",  m.enabledTrue),
                    text("Di&sabled text", m.enabledFalse),
                }),
            }),
        }, 30);
        // clang-format on
        addOkCancel([this, &m] { return requireWholeMap(m.isValid(), this, "Export users"); });
    }
};

// `isImport_` decides the captions, the help topic, what the button starts and how the end is
// reported.
class DlgUserImportExportTool : public ReportingDialog {
public:
    DlgUserImportExportTool(QWidget* owner, MailSystem& system, bool isImport)
        : ReportingDialog(owner, system, isImport ? importTitle : exportTitle,
                          isImport ? "Tools#import-csv" : "Tools#export-csv", Closing::stopsTheJob),
          isImport_(isImport) {
        // Created without a text because `showButtons` names it by state. The same button stops a
        // running job.
        start_ = addButton({}, [this] { isBusy() ? stopJob() : isImport_ ? startImport() : startExport(); });
        start_->setDefault(true);
        setRows({progressRow(), failuresRow("Action")}, 48, 24);
    }

private:
    // Asks its questions in order: file, titles, map, directories, existing users. Leaving at any
    // of them returns before the job is started, so no user has been changed.
    void startImport() {
        std::string path;
        if (!browseToOpen(this, path, files_, "csv")) return;
        // Shared with the tool, whose job goes on reading after this method has returned.
        const auto csv = std::make_shared<SettingsFileCSV>();
        auto map = mapUserCSVColumns(path, *csv);
        if (!map) return warn(this, importTitle, messageText(system_, map.status()));
        // Asks when neither a user nor a password title was recognized. The quoted first field
        // helps to decide: for "cy" the answer is No, which switches to numbers and imports that
        // line as a record.
        if (!map->indexes && map->userField.empty() && map->passField.empty())
            map->indexes = !confirm(this, "Titles",
                                    "The first line begins with \"" + csv->getColumnName(0) +
                                        "\".\r\n\r\nDoes it hold the titles of the columns? If not, it is imported "
                                        "like the others.",
                                    BoxSign::question);
        // Comes after the question about titles, since the window fixes its way of naming columns
        // when it is built.
        if (!DlgImportUsersCSV(this, system_.server().getAccounts(), *map, *csv).run()) return;
        // Needed just for directories read from the file; generated ones can't point at an
        // existing account by way of a record.
        if (map->useDir &&
            !confirm(this, "Potential account directory problem",
                     "You have chosen to load the account directory directly from the CSV file. If the account "
                     "directory path provided by the CSV record already exists, this will cause an overwrite of any "
                     "current settings contained within the account directory. Any stored emails or email directories "
                     "will not be affected.\r\n\r\nAre you sure you want to continue?"))
            return;
        // Yes and No both start the import and differ in the flag for updating; Cancel starts
        // nothing.
        const BoxAnswer update =
            messageBox(this, "Update existing users",
                       "Do you want to update any existing users that have the same user and domain name?\r\n\r\n"
                       " 1) Select Yes to update.\r\n 2) Select No to not update and ignore.\r\n 3) Select Cancel to "
                       "abort importing.",
                       BoxSign::warning, BoxButtons::yesNoCancel);
        if (update != BoxAnswer::cancel)
            follow(*tool_, tool_->startImport(csv, *map, update == BoxAnswer::yes), "Import failed");
    }
    // The map comes before the file. If it is cancelled, the file picker isn't opened.
    void startExport() {
        UserCSVExportSettings selection;
        std::string path;
        if (DlgExportUsersCSV(this, selection).run() && browseToSave(this, path, files_, "csv"))
            follow(*tool_, tool_->startExport(path, selection), "Export failed");
    }

    void finish(bool wasStopped) override {
        using std::to_string;
        if (!isImport_) return inform(this, "Export users", outcome("Export completed successfully.", wasStopped));
        // Bad records are those that failed; ignored ones were skipped, as existing users are when
        // they aren't to be updated. The tabs line nothing up here: the message box replaces them
        // with blanks.
        inform(this, importTitle,
               outcome("Importing of the CSV file completed successfully...", wasStopped) + "\n\nImported records:\t" +
                   to_string(tool_->getImportedCount()) + "\nBad records:\t" + to_string(tool_->getFailedCount()) +
                   "\nIgnored records:\t" + to_string(tool_->getSkippedCount()));
    }
    void showButtons() override { start_->setText(isBusy() ? "Stop" : isImport_ ? "Start Import" : "Start Export"); }

    const bool isImport_;
    const FileBrowseFilters files_{{"Comma Separated", "csv"}};
    // One tool does both directions in spite of its name, so the window needs a single job to
    // watch and stop.
    const PoolJob<ImportUserCSVTool> tool_ = makePoolJob<ImportUserCSVTool>(system_);
    QPushButton* start_;
};

}  // namespace

void runUserExportTool(QWidget* owner, MailSystem& system) { DlgUserImportExportTool(owner, system, false).run(); }
void runUserImportTool(QWidget* owner, MailSystem& system) { DlgUserImportExportTool(owner, system, true).run(); }

}  // namespace ovx
