// Taking over an older installation, and moving users between their file and a database.
#include <QPushButton>

#include "gui/pickers/file_browse.h"
#include "gui/tools/reporting_dialog.h"
#include "gui/tools/tool_dialogs.h"
#include "platform/files.h"
#include "tools/odbc_transfer_tool.h"
#include "tools/transfer_tool.h"
namespace ovx {
namespace {
using namespace form;

// Window for taking over an older installation. One button starts and stops the job, and closing
// the window stops it as well.
class DlgOVXTransferTool : public ReportingDialog {
public:
    DlgOVXTransferTool(QWidget* owner, MailSystem& system)
        : ReportingDialog(owner, system, "Orvex Mail Server transfer tool",
                          "Tools#transfer-settings-from-previous-installation", Closing::stopsTheJob) {
        // Proposes an older installation if one is found. Otherwise the folder stays empty, and
        // Start is disabled until one is entered.
        if (const std::string found = findOlderInstallation(false); !found.empty())
            folder_ = platform::nativePath(found);
        start_ = addButton("Start", [this] { isBusy() ? stopJob() : start(); });
        start_->setDefault(true);
        // The inputs are locked while the job runs, so the window keeps showing what the job was
        // started with.
        setRows({text("&OVX directory", folder_)
                     .beside({button("&Browse", [this] { browseForFolder(this, folder_); })})
                     .when([this] { return !isBusy(); }),
                 check("&Take over its administrator's name and password", usesOlderLogin_).when([this] {
                     return !isBusy();
                 }),
                 progressRow(), failuresRow("Object")},
                48, 26);
    }

private:
    using Login = OVXTransferTool::AdminLogin;
    // Nothing happens unless the warning is answered with Yes. A start that fails is reported by
    // `follow` under the given caption.
    void start() {
        if (confirm(this, "Warning",
                    "This transfer tool is only intended to help with the transfer of settings and accounts from "
                    "previous installations to the latest version. Therefore, we strongly recommend checking all "
                    "settings after conversion to ensure that your server remains secure and will still function "
                    "correctly.\r\n\r\nAre you sure you want to continue?"))
            follow(*tool_, tool_->start(folder_, usesOlderLogin_ ? Login::isTheOlderOne : Login::staysAsItIs),
                   "Transfer failed");
    }
    void finish(bool wasStopped) override {
        inform(this, "Previous installation transfer tool", outcome("Transfer completed.", wasStopped));
    }
    void showButtons() override {
        start_->setText(isBusy() ? "Stop" : "Start");
        // While busy this is the Stop button and must stay usable; when idle it needs a folder.
        start_->setEnabled(isBusy() || !folder_.empty());
    }

    const PoolJob<OVXTransferTool> tool_ = makePoolJob<OVXTransferTool>(system_);
    std::string folder_;
    bool usesOlderLogin_ = false;
    QPushButton* start_;
};

// Shows a conversion that starts with the window, so there is no Start button. The rows read
// `status_`, `percent_` and `summary_`, which the methods below fill in.
class DlgODBCProgress : public JobDialog {
public:
    DlgODBCProgress(QWidget* owner, MailSystem& system, const MailServerSettings& settings, ODBCTransfer way)
        : JobDialog(owner, way == ODBCTransfer::fileToODBC ? "Convert File to ODBC" : "Convert ODBC to File",
                    "General#odbc"),
          system_(system),
          settings_(settings),
          way_(way) {
        addCancel();
        setRows({status([this] { return status_; }), progress([this] { return percent_; }),
                 shownLines("Progress", [this] { return summary_; })},
                32);
    }

private:
    static constexpr std::string_view caption = "ODBC transfer tool";

    // Starts the conversion that `way_` names; the flag for the way back to the file is true for
    // merging and false for replacing. If the start is refused there is no job to watch, so the
    // closing texts are set here. They are shown before the box, which blocks until it is
    // answered.
    void begin() override {
        const Status started = way_ == ODBCTransfer::fileToODBC
                                   ? tool_->startIniToODBC(settings_)
                                   : tool_->startODBCToIni(settings_, way_ == ODBCTransfer::mergeIntoFile);
        if (started) return watch(*tool_);
        status_ = "Completed.";
        summary_ = messageText(system_, started);
        showState();
        warn(this, caption, "Conversion failed.");
    }
    void showProgress() override {
        using std::to_string;
        const unsigned done = tool_->getDoneCount(), failed = tool_->getFailedCount();
        // The counters are read one after another from a running job, so the total may lag behind.
        // With total 0, done 3 and failed 1 it is raised to 4; otherwise the unsigned subtraction
        // for the remaining users would wrap round.
        const unsigned total = std::max(tool_->getTotalCount(), done + failed);
        // Failed users count as dealt with: 5 done and 1 failed of 8 give 75. The product is
        // formed in 64 bits because a count times 100 can overflow 32. Without any users the bar
        // stands at 0 during the run and at 100 after it.
        percent_ = total ? int(std::uint64_t(done + failed) * 100 / total) : tool_->isRunning() ? 0 : 100;
        summary_ = "Total Users:\t" + to_string(total);
        if (way_ == ODBCTransfer::fileToODBC) summary_ += "\r\nRemaining Users:\t" + to_string(total - done - failed);
        summary_ += "\r\nUsers Converted:\t" + to_string(done) + "\r\nUsers Failed:\t" + to_string(failed);
        for (const std::string& change : tool_->getChanges()) summary_ += "\r\n" + change;
    }
    void finish(bool wasStopped) override {
        const Status result = tool_->getResult();
        // A job can fail as a whole before any user has failed. The count is then raised from 0 to
        // 1, so that the status line doesn't report a clean completion.
        status_ = outcomeText("Completed.", wasStopped, std::max(tool_->getFailedCount(), result ? 0u : 1u));
        showState();
        if (result) return inform(this, caption, outcomeText("Conversion completed.", wasStopped, 0));
        // Passes the bare error rather than the whole Status, which would add the cause in
        // brackets; here the cause gets a line of its own.
        warn(this, "Conversion failed",
             messageText(system_, result.error()) + (result.cause().empty() ? "" : ":\r\n" + result.cause()));
    }

    // Must stay declared before `tool_`, whose initializer uses it.
    MailSystem& system_;
    // A reference, so the caller's settings must outlive the window. They do, because
    // `runODBCProgress` doesn't return before the window closes.
    const MailServerSettings& settings_;
    const ODBCTransfer way_;
    const PoolJob<AccountToolIniToODBC> tool_ = makePoolJob<AccountToolIniToODBC>(system_);
    std::string status_ = "Converting...", summary_;
    int percent_ = 0;
};

}  // namespace

void runOVXTransferTool(QWidget* owner, MailSystem& system) { DlgOVXTransferTool(owner, system).run(); }
void runODBCProgress(QWidget* owner, MailSystem& system, const MailServerSettings& settings, ODBCTransfer way) {
    DlgODBCProgress(owner, system, settings, way).run();
}

}  // namespace ovx
