/*
 * Runs a backup or a restore, with one dialog class for both and isBackup_ to tell them apart. The
 * first button looks at what there is, and finish() keeps the result in known_; the second does
 * the work, once isReady() finds that this result still fits the form. A changed selection or path
 * makes it stale and hands the turn back to the first button. Both steps share the job tool_, and
 * isLooking_ tells which of them ran last.
 */
#include <QPushButton>
#include <optional>

#include "core/time/mail_dates.h"
#include "gui/pickers/file_browse.h"
#include "gui/tools/reporting_dialog.h"
#include "gui/tools/tool_dialogs.h"
#include "platform/files.h"
#include "tools/backup_tool.h"
namespace ovx {
namespace {
using namespace form;
using S = BackupSections;

// clang-format off
constexpr const char* sectionTexts[S::count] = {
    "Configuration", "&Users, domains, groups, mailing lists and shared address books", "User emails and account data",
    "Logs", "Outgoing email queue", "LDAP compiled databases", "SSL certificates", "DKIM keys", "Webmail templates",
    "SPAM filtering data",
};
// The summary has an order of its own, so each row names its section. sectionTexts is read with
// the same index as the selection instead and must keep the order of the sections.
constexpr std::pair<S::Index, const char*> summaryRows[] = {
    {S::config,    "Configuration"},
    {S::accounts,  "Users, Domains, Groups, Mailing Lists and Shared Address Books"},
    {S::mails,     "User Emails and Account Data"},
    {S::templates, "WebMail Templates"},
    {S::certs,     "SSL Certificates"},
    {S::dkim,      "DKIM Keys"},
    {S::ldap,      "LDAP Compiled Databases"},
    {S::logs,      "Logs"},
    {S::outMail,   "Outgoing Email Queue"},
    {S::bayes,     "SPAM Filtering Data"},
};
// clang-format on

S selectionOf(S sections) {
    // Works on a copy. An estimate carries sizes and file counts that the selection on the form
    // lacks, so without this the two would not compare equal.
    sections.clearCounts();
    return sections;
}

// Lists the selected sections and adds them up: 300 KB in 20 files and 50 KB in 4 files give a
// total of 350 and 24. The total row is there even when nothing is selected, with zeros.
ListItems summaryOf(const S& sections) {
    ListItems rows;
    std::uint64_t sizeKB = 0, files = 0;
    for (const auto& [index, text] : summaryRows) {
        const S::Entry& entry = sections[index];
        if (!entry.selected) continue;
        rows.push_back({{text, std::to_string(entry.sizeKB), std::to_string(entry.files)}});
        sizeKB += entry.sizeKB;
        files += entry.files;
    }
    rows.push_back({{"Total", std::to_string(sizeKB), std::to_string(files)}});
    return rows;
}

// Both directions take two steps: first it is known what there is (an estimate of just this selection, or the content
// of just this archive), then the work can begin.
class DlgBackupTool : public ReportingDialog {
public:
    DlgBackupTool(QWidget* owner, MailSystem& system, bool isBackup)
        : ReportingDialog(owner, system, "Orvex Mail Server backup tool", isBackup ? "Tools#backup" : "Tools#restore",
                          Closing::afterTheJob),
          isBackup_(isBackup) {
        // The captions are empty here because showButtons() sets them to suit the state. During a
        // run the button of the running step serves to stop it.
        look_ = addButton({}, [this] { isBusy() ? stopJob() : startLooking(); });
        work_ = addButton({}, [this] { isBusy() ? stopJob() : isBackup_ ? startBackup() : startRestore(); });
        setRows(rows(), 54, 46);
        // Has to follow setRows(), as it refreshes the form made there.
        reset();
    }

private:
    Rows rows() {
        Rows left, right;
        // Of ten sections, 0 to 4 go to the left column and 5 to 9 to the right.
        for (std::size_t i = 0; i < S::count; ++i)
            (i < S::count / 2 ? left : right).push_back(check(sectionTexts[i], selection_[i].selected).when([this, i] {
                return isOffered(i);
            }));
        const Text path{[this] { return path_; }, [this](const std::string& typed) { setPath(typed); }};
        // Path and options are locked during a run. finish() relies on this when it stores path_
        // as the path that was read.
        const Rule isIdle = [this] { return !isBusy(); };
        // clang-format off
        return {
            text("&File path", path).beside({button("&Browse", [this] { browse(); })}).when(isIdle),
            group("Options", {
                columns(left, right),
                across({}, {button("S&elect all", [this] { selectAll(); }),
                            button("Clea&r all",  [this] { selection_.reset(false); })}),
            }).when([this] { return !isBusy() && (isBackup_ || isReady()); }),
            progressRow(),
            list("Summary", {{{"Subset", 66}, {"File size (KB)", 18, Qt::AlignRight}, {"Total files", 16, Qt::AlignRight}}},
                 summary_),
            failuresRow("Subset"),
        };
        // clang-format on
    }

    // For a backup the estimate must cover exactly the present selection: ticking one more section
    // makes it stale, unticking it again makes it good. For a restore the path must be the one
    // that was read.
    bool isReady() const { return known_ && (isBackup_ ? selectionOf(*known_) == selection_ : path_ == knownPath_); }
    // A restore offers just the sections the archive holds. isReady() is tested first because it
    // also ensures that known_ has a value.
    bool isOffered(std::size_t section) const { return isBackup_ || (isReady() && (*known_)[section].selected); }
    void selectAll() {
        for (std::size_t i = 0; i < S::count; ++i) selection_[i].selected = isOffered(i);
    }
    void setPath(const std::string& path) {
        // path_ is exchanged before selectAll() runs, so isReady() already judges the new path.
        // Another archive thus clears every tick, and going back to the one that was read selects
        // its sections again.
        if (std::exchange(path_, path) != path && !isBackup_) selectAll(), form().refresh();
    }
    void browse() {
        const FileBrowseFilters archives{{"Backup File", "ovx"}};
        std::string path;
        if (isBackup_ ? browseToSave(this, path, archives, "ovx") : browseToOpen(this, path, archives, "ovx"))
            setPath(path);
    }
    void reset() {
        // Forgets the first step, so that it must be taken again. A backup gets a new file name
        // with the present time and keeps its selection; a restore keeps its path and loses the
        // selection.
        known_.reset();
        if (isBackup_)
            path_ = platform::nativePath("backup\\" + currentTimeStamp() + ".ovx");
        else
            selection_.reset(false);
        form().refresh();
    }

    void showButtons() override {
        const bool hasSelection = selection_ != S();
        look_->setText(isBusy() && isLooking_ ? "Stop" : isBackup_ ? "Estimate" : "Read");
        work_->setText(isBusy() && !isLooking_ ? "Stop" : isBackup_ ? "Backup" : "Restore");
        // At most one of the two buttons is enabled: during a run that of the running step,
        // otherwise looking while nothing fitting is known and working once it is.
        look_->setEnabled(isBusy() ? isLooking_ : !isReady() && (isBackup_ ? hasSelection : !path_.empty()));
        work_->setEnabled(isBusy() ? !isLooking_ : isReady() && hasSelection);
        (isReady() ? work_ : look_)->setDefault(true);
        // While looking, the counts come from the tool as they grow. During the work the locked
        // form keeps isReady() true, so the known figures stay in view.
        summary_->setItems(isBusy() && isLooking_ ? summaryOf(tool_->getSections())
                           : isReady()            ? summaryOf(*known_)
                                                  : ListItems());
    }

    bool hasArchive() {
        if (platform::fileExists(path_)) return true;
        warn(this, "Invalid file path specified", "Please enter a valid file path to import from.");
        return false;
    }
    void startLooking() {
        if (!isBackup_ && !hasArchive()) return;
        // Set before follow(), since the buttons and finish() go by it as soon as the run is
        // watched.
        isLooking_ = true;
        follow(*tool_, isBackup_ ? tool_->startEstimate(selection_) : tool_->startReadArchive(path_),
               "Estimate failed");
    }
    void startBackup() {
        if (path_.empty()) return warn(this, "No file path specified", "Please enter a valid file path to export to.");
        // The question comes before the start, so declining it leaves the existing file and the
        // estimate as they are.
        if (platform::fileExists(path_) &&
            !confirm(this, "Overwrite file",
                     "Output file already exists.\r\n\r\nAre you sure you want to overwrite this file?"))
            return;
        isLooking_ = false;
        follow(*tool_, tool_->startBackup(selection_, path_, true), "Export failed");
    }
    void startRestore() {
        // The file is looked for again, as it may have gone since it was read.
        if (!hasArchive() ||
            !confirm(
                this, "Warning",
                "Importing will attempt to load settings from the specified file which may consequently alter or "
                "overwrite existing settings. Users, domains and groups become those of the file: users who were "
                "added since cannot log in any more, and all passwords, the administrator's too, are the old ones. "
                "Email from the outgoing queue is sent again. Therefore, we strongly recommend checking all settings "
                "after "
                "importing to ensure that your server remains secure and will still function correctly.\r\n\r\n"
                "Are you sure you want to continue?"))
            return;
        isLooking_ = false;
        follow(*tool_, tool_->startRestore(selection_, path_, true, {}), "Import failed");
    }

    void finish(bool wasStopped) override {
        if (isLooking_ && !wasStopped) {
            // known_ and knownPath_ come before selectAll(), which asks isReady() and would
            // otherwise find nothing on offer in a restore.
            known_ = tool_->getSections();
            knownPath_ = path_;
            if (!isBackup_) selectAll();
            form().refresh();
            // The work button must be enabled before it gets the focus, because Qt gives none to a
            // disabled widget.
            showState();
            return work_->setFocus();
        }
        reset();
        // Needed after a stopped look too, since outcome() also writes the progress line. The box
        // is kept for the end of a backup or restore.
        const std::string text = outcome(isBackup_ ? "Export complete." : "Import complete.", wasStopped);
        if (!isLooking_) inform(this, "Backup tool", text);
    }

    const bool isBackup_;
    // Can use system_ here because that belongs to the base class, which is constructed first.
    const PoolJob<MailServerBackupTool> tool_ = makePoolJob<MailServerBackupTool>(system_);
    std::string path_, knownPath_;
    S selection_;
    std::optional<S> known_;
    bool isLooking_ = false;  // the last run was the first step
    QPushButton *look_, *work_;
    ListCtrlEx* summary_ = nullptr;
};

}  // namespace

void runBackupTool(QWidget* owner, MailSystem& system) { DlgBackupTool(owner, system, true).run(); }
void runRestoreTool(QWidget* owner, MailSystem& system) { DlgBackupTool(owner, system, false).run(); }

}  // namespace ovx
