/*
 * Scans for directories and files to delete, lets the user choose among them and deletes the
 * chosen ones, all in one window. stage_ leads through it: a scan that finds something ends in
 * results, where the ticks can be set, and a deletion ends in finish() as well, which loads both
 * lists from the tool again. Rows and entries of the tool are matched by index, so the lists must
 * keep the order in which finish() filled them until startDelete() has read them.
 */
#include <QPushButton>
#include <algorithm>

#include "gui/dialogs.h"
#include "gui/tools/tool_dialogs.h"
#include "platform/native_paths.h"
#include "tools/cleanup_tool.h"
namespace ovx {
namespace {
using namespace form;

// Makes one row for each entry in the same order, which startDelete() counts on, and takes over
// the tick the tool proposes.
ListItems itemsOf(const std::vector<CleanupEntry>& entries) {
    ListItems items;
    items.reserve(entries.size());
    for (const CleanupEntry& entry : entries) items.push_back({{platform::nativePath(entry.path)}, entry.selected});
    return items;
}
bool hasChecked(const ListCtrlEx& list) {
    return std::any_of(list.items().begin(), list.items().end(), [](const ListItem& item) { return item.enabled; });
}

class DlgCleanupTool : public JobDialog {
public:
    DlgCleanupTool(QWidget* owner, MailSystem& system)
        : JobDialog(owner, "Directory / file cleanup tool", "Tools#clean-up-unused-directories-files"),
          system_(system) {
        scan_ = addButton("Scan", [this] { isBusy() ? stopJob() : startScan(); });
        delete_ = addButton("Delete", [this] { isBusy() ? stopJob() : startDelete(); });
        scan_->setDefault(true);
        // The pointer is taken by reference, so that making the list also sets dirs_ or files_ for
        // the other methods.
        const auto found = [](const QString& title, ListCtrlEx*& made) {
            return list({}, {.columns = {{title, 100}}, .checkBoxes = true}, made,
                        {{"Select all", ListCommand::always, [](ListCtrlEx& all) { all.checkAll(true); }},
                         {"Clear all", ListCommand::always, [](ListCtrlEx& all) { all.checkAll(false); }}})
                .named(title);
        };
        setRows({shown("Progress", [this] { return progress_; }),
                 shownLines(
                     "Summary", [this] { return summary_; }, Height::fixed),
                 group("Directories / files for deletion",
                       {found("Directories for deletion", dirs_), found("Files for deletion", files_)})
                     .when([this] { return stage_ == Stage::results || stage_ == Stage::deleting; })},
                50, 40);
    }

private:
    // The lists can be used in results and deleting. An idle window has nothing to delete and
    // needs a scan first.
    enum class Stage { idle, scanning, results, deleting };

    void startScan() {
        std::vector<MessageId> errors;
        // A scan that cannot start leaves stage_ alone, so earlier results stay usable.
        if (!tool_->startScan(false, errors)) return warn(this, "Scan failed", messageText(system_, errors));
        stage_ = Stage::scanning;
        watch(*tool_);
    }
    void startDelete() {
        // Cleared ticks are handed over as well as set ones, because the tool holds its own mark
        // for each entry and would otherwise keep the old one.
        for (std::size_t i = 0; i < dirs_->items().size(); ++i) tool_->setDirSelected(i, dirs_->items()[i].enabled);
        for (std::size_t i = 0; i < files_->items().size(); ++i) tool_->setFileSelected(i, files_->items()[i].enabled);
        if (const Status started = tool_->startDelete(); !started)
            return warn(this, "Delete failed", messageText(system_, started));
        // Set before watch(), since showProgress() and the buttons choose their wording by it.
        stage_ = Stage::deleting;
        watch(*tool_);
    }

    void showProgress() override {
        using std::to_string;
        const std::string dirs = to_string(tool_->getFoundDirCount()), files = to_string(tool_->getFoundFileCount());
        progress_ = stage_ == Stage::scanning ? "Scanning..." : "Deleting...";
        summary_ = "Total directories scanned:\t" + to_string(tool_->getScannedDirCount());
        if (stage_ == Stage::scanning)
            summary_ += "\r\nDirectories for deletion:\t" + dirs + "\r\nFiles for deletion:\t" + files;
        else
            summary_ += "\r\nDirectories deleted:\t" + to_string(tool_->getDeletedDirCount()) + " of " + dirs +
                        "\r\nFiles deleted:\t" + to_string(tool_->getDeletedFileCount()) + " of " + files;
    }
    void finish(bool wasStopped) override {
        progress_ = outcomeText("Completed.", wasStopped, 0);
        // Both lists are filled before stage_ is decided, as that depends on whether they are
        // empty.
        dirs_->setItems(itemsOf(tool_->getDirEntries()));
        files_->setItems(itemsOf(tool_->getFileEntries()));
        // A stopped run goes back to idle, even if the lists have rows, and asks for a new scan. A
        // deletion that ran through but left, say, two files returns to results, where it can be
        // tried again.
        stage_ = wasStopped || (dirs_->items().empty() && files_->items().empty()) ? Stage::idle : Stage::results;
    }
    void showButtons() override {
        scan_->setText(stage_ == Stage::scanning ? "Stop" : "Scan");
        delete_->setText(stage_ == Stage::deleting ? "Stop" : "Delete");
        scan_->setEnabled(stage_ != Stage::deleting);
        // One tick in either list is enough; during a scan the button is off, whatever the lists
        // still hold.
        delete_->setEnabled(stage_ == Stage::deleting ||
                            (stage_ == Stage::results && (hasChecked(*dirs_) || hasChecked(*files_))));
    }

    MailSystem& system_;
    // Must stay below system_: members are initialised in the order of their declaration, and this
    // one uses it.
    const PoolJob<AccountToolCleanup> tool_ = makePoolJob<AccountToolCleanup>(system_);
    Stage stage_ = Stage::idle;
    std::string progress_, summary_;
    QPushButton *scan_, *delete_;
    ListCtrlEx *dirs_ = nullptr, *files_ = nullptr;
};

}  // namespace

void runCleanupTool(QWidget* owner, MailSystem& system) { DlgCleanupTool(owner, system).run(); }

}  // namespace ovx
