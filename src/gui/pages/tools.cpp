#include "gui/pages/nodes.h"
#include "gui/pages/settings_page.h"
#include "gui/tools/tool_dialogs.h"
#include "gui/wizard/wizard.h"
#include "server/mail_system.h"
namespace ovx {
namespace {
using namespace form;

// Starts the tools, and sees to what each needs before and after: nobody who edits accounts, the settings read anew,
// the server initialised.
class PageTools : public SettingsPage {
public:
    explicit PageTools(SettingsNode& node) : SettingsPage(node, "Tools") {
        longestAlignedLabel = 10;  // "Run" and "View" stay beside their buttons
        std::vector<QWidget*> checks, transfers;
        // clang-format off
        setRows({
            group("Lookup utilities", {
                paragraphs("&Hosts / domains", hosts_),
                across({}, {
                    lookup("&A lookup",   BasicToolMode::lookupA),
                    lookup("&MX lookup",  BasicToolMode::lookupMX),
                    lookup("TXT loo&kup", BasicToolMode::lookupTXT),
                    lookup("&PTR lookup", BasicToolMode::lookupPTR),
                    lookup("&What SMTP?", BasicToolMode::testSMTPGreeting),
                    lookup("&Test DNS",   BasicToolMode::testListedDNSServers),
                    lookup("DNS &list",   BasicToolMode::detectDNSServers),
                }),
            }),
            group("Setup health check", {
                across("Run", {
                    button("Configuration &report", [this] { showReport(); }).alike(checks),
                    button("&Diagnostics report", [this] { diagnose(); }),
                }),
                across("View", {
                    tool("Logged-in users", showLoggedInUsers).alike(checks),
                    tool("Blocked anti-hammering IP addresses", showBlockedAntiHammeringIPs),
                }),
            }),
            group("Export / import settings", {
                across("Transfer settings and accounts from a previous installation", {
                    button("Transfer", [this] { replaceSettings(runOVXTransferTool); }).alike(transfers),
                }),
                across("Backup and restore settings and accounts", {
                    tool("&Backup", runBackupTool).alike(transfers),
                    button("&Restore", [this] { replaceSettings(runRestoreTool); }).alike(transfers),
                }),
                across("Import and export users from CSV files", {
                    tool("E&xport CSV", runUserExportTool).alike(transfers),
                    button("Imp&ort CSV", [this] { importUsers(); }).alike(transfers),
                }),
            }),
            columns({group("File / folder cleanup", {tool("&Clean up unused directories / files", runCleanupTool)})},
                    {group("Setup wizard", {button("Run setup wi&zard", [this] { setUp(); })})}),
        });
        // clang-format on
    }

private:
    using Tool = void (*)(QWidget* owner, MailSystem& system);

    Row tool(const QString& text, Tool run) {
        return button(text, [this, run] { run(this, node.system()); });
    }
    Row lookup(const QString& text, BasicToolMode mode) {
        return button(text, [this, mode] { runBasicTool(this, node.system(), mode, hosts_); });
    }

    void showReport() {
        constexpr std::string_view file = "report.txt";
        bool written = false;
        runBeside([&] { written = node.system().writeSetupReport(file); });
        written ? openFile(file) : warn(this, "Setup report failed", "Unable to create setup report.");
    }
    void diagnose() {
        if (confirmToContinue(this, "Perform system diagnostics",
                              "Warning, performing the system diagnostics will test all systems of " +
                                  std::string(productName) +
                                  " as well as possibly connecting to various remote locations to test settings. This "
                                  "may consequently take several minutes to process."))
            runDiagnostics(this, node.system());
    }

    // Such a tool takes the accounts for itself, so nobody may be editing them.
    void replaceSettings(Tool run) {
        if (accountsOf(node).isEditLockHeld())
            return sheet_.showMessageCode(MessageId::accountsEditedByAnotherAdministrator, "Import settings");
        run(this, node.system());
        sheet_.reloadSettings();
        startAnew();
    }
    void importUsers() {
        runUserImportTool(this, node.system());
        startAnew();
    }
    void setUp() {
        runWizard(this, node.system(), {.page = WizardPage::general});
        startAnew();
    }
    void startAnew() {
        sheet_.reinitialiseIfRequired();
        sheet_.restartSheet();
    }

    DlgSettings& sheet_ = node.sheet();
    std::string hosts_;
};

class NodeTools : public SettingsNode {
public:
    explicit NodeTools(DlgSettings& sheet) : SettingsNode(sheet, "Tools", Icon::tools) {}
    std::string helpTopic() const override { return "Tools"; }

private:
    bool createPages() override {
        addPage<PageTools>(*this);
        return true;
    }
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeTools(DlgSettings& sheet) { return std::make_unique<NodeTools>(sheet); }

}  // namespace ovx
