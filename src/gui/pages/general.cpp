#include "core/catalogue/message_store.h"
#include "gui/pages/address_list.h"
#include "gui/pages/general_odbc.h"
#include "gui/pages/ip_gate_list.h"
#include "gui/pages/nodes.h"
#include "gui/pages/record_node.h"
#include "gui/shell/shell_dialogs.h"
#include "platform/system.h"
#include "server/service_control.h"
namespace ovx {
namespace {
using namespace form;

// clang-format off
struct PageGeneral : SettingsPage {
    PageGeneral(SettingsNode& node, MailServerSettings& s, bool& runsAsService) : SettingsPage(node, "General") {
        const bool canRegister = platform::canRegisterServices();
        setRows({
            group("Server", {
                text("&Primary domain",      s.primaryDomain),
                text("&Admin email address", s.adminEmail),
            }),
            group("Limits", {
                number("&Maximum email size (KB)",   s.maxMailSizeKB),
                number("Maximum account &size (KB)", s.maxAccountSizeKB),
                check("Maximum simultaneous connections per IP address", s.useMaxConnectionsPerIP)
                    .beside({number({}, s.maxConnectionsPerIP)}),
            }),
            columns({
                group("Bind to IP address", {
                    radio("&Bind to all available IP addresses", s.useBindIPs, false),
                    radio("&Listen only on IP addresses",        s.useBindIPs, true).under({
                        lines({}, s.bindIPs),
                    }),
                }),
            }, {
                group("Start-up", {
                    check("Initialise on l&oad", s.startupAutoInit),
                    check("&Hide on load",       s.startupAutoHide),
                    check("&Run as a system service (load automatically)", runsAsService).under({
                        number("Start &delay (seconds)", s.serviceStartDelaySecs),
                    }).when([=] { return canRegister; }),
                    hint(canRegister ? "This needs root, and gives the program folder to the service's user."
                                     : "A system service needs systemd."),
                }),
            }),
        });
    }
};

struct PageGeneralAdmin : SettingsPage {
    PageGeneralAdmin(SettingsNode& node, MailServerSettings& s) : SettingsPage(node, "Admin", "admin") {
        setRows({
            group("Admin login", {
                text("&Username",     s.adminUser),
                password("&Password", s.adminPass),
                check("&Login required to access dialog interface", s.useRequiresAdminLogin),
            }),
            group("Skeleton password", {
                check("Enable &skeleton password", s.useSkeletonPass).beside({password({}, s.skeletonPass)}),
            }),
        });
    }
};

struct PageGeneralAntiHammering : SettingsPage {
    PageGeneralAntiHammering(SettingsNode& node, MailServerSettings& s)
        : SettingsPage(node, "Anti-hammering", "anti-hammering") {
        setRows({
            group("Limits", {
                number("&Maximum failed login attempts",    s.antiHammerMaxFailedAttempts),
                number("Stored &failure timeout (seconds)", s.antiHammerStoreFailedLoginTimeSecs),
                number("Block time (seconds)",              s.antiHammerBlockLoginTimeSecs),
            }),
            group("Safe IP addresses", {
                check("Enable anti-hammering &safe IP addresses", s.useAntiHammerSafeIPs).under({
                    ipGateList(this, node, s.antiHammerSafeIPs, IPListKind::safe),
                }),
            }),
        });
    }
};

struct PageGeneralLoopProtection : SettingsPage {
    PageGeneralLoopProtection(SettingsNode& node, MailServerSettings& s)
        : SettingsPage(node, "Loop protection", "loop-protection") {
        const auto isOn = [&s] { return s.useMailLoopProtection; };
        setRows({
            check("Enable email &loops / infinite bounce protection", s.useMailLoopProtection),
            group("Limits", {
                number("Maximum &similar emails per day",                     s.maxSimilarMails),
                number("Maximum emails per sender / &recipient pair per day", s.maxMailsPerPair),
            }).when(isOn),
            group("When the maximum is reached", {
                radio("Silently &delete email",                                s.useMailLoopFailure, false),
                radio("Delete email and insert a failure notice if &possible", s.useMailLoopFailure, true),
                check("I&nsert first failed email into account", s.useInsertCopyOfLoopedMailsInto).under({
                    noticeAddressList(this, node, s.insertCopyOfLoopedMailsInto,
                                      MessageId::invalidLoopProtectionAddress, "Add admin"),
                }),
            }).when(isOn),
        });
    }
};

class PageGeneralAdvanced : public SettingsPage {
public:
    PageGeneralAdvanced(SettingsNode& node, MailServerSettings& s) : SettingsPage(node, "Advanced", "advanced") {
        setRows({
            group("Server", {
                folderRow(this, "Accounts &directory",             s.accountPath),
                number("Settings auto-reload &interval (minutes)", s.autoReloadAndInitTimeMins),
                number("Thread &pool size",                        s.threadPoolSize),
                check("&Encrypt passwords when saving to file or ODBC", s.encryptPasswords),
            }),
            group(loginRuleCaption, {
                loginRule("Either the '&user' or email address (recommended)", s.useOnlyEmailLogin, false,
                          "the same user and password pairs can only exist once. If any of your current accounts share "
                          "the same user and password, all but one of those will be disabled."),
                loginRule("&Only the email address (allow same user and password pairs to be created)",
                          s.useOnlyEmailLogin, true,
                          "users will only be able to access their accounts when they use the email address as the "
                          "username. This will cause disruption to users who access their accounts with a username of "
                          "'user'."),
            }),
            group("Content / Antivirus Filtering Order", {
                radio("Perform &content filtering first (recommended)", s.performAntivirusFilterFirst, false),
                radio("Perform &antivirus filtering first",             s.performAntivirusFilterFirst, true),
            }),
            group("IP address mode", {
                radio("IPv4 only",                      s.ipLookupMode.value, 0),
                radio("IPv6 only",                      s.ipLookupMode.value, 1),
                radio("IPv4 and IPv6 (IPv4 preferred)", s.ipLookupMode.value, 2),
                radio("IPv4 and IPv6 (IPv6 preferred)", s.ipLookupMode.value, 3),
            }),
        });
    }
    // clang-format on

private:
    static constexpr const char* loginRuleCaption = "Permitted usernames during login";

    // Leaving the rule that is in force changes who can log in, so it asks first.
    Row loginRule(const QString& text, bool& setting, bool meaning, const std::string& consequence) {
        const auto choose = [=, this, &setting, inForce = setting] {
            const std::string question = "Changing the permitted usernames for login to this mode means that " +
                                         consequence + "\n\nAre you sure you want to continue?";
            if (meaning == inForce ||
                messageBox(this, loginRuleCaption, question, BoxSign::warning, BoxButtons::okCancel) == BoxAnswer::yes)
                setting = meaning;
            refresh();
        };
        return radio(
            text, &setting, [=, &setting] { return setting == meaning; }, choose);
    }
};

// Beside the general settings it has one choice that no file holds: whether the machine starts the server.
class NodeGeneral : public RecordNode<MailServerSettings> {
public:
    explicit NodeGeneral(DlgSettings& sheet) : RecordNode(sheet, "General", Icon::general, "General") {}

private:
    void addPages(MailServerSettings& s) override {
        runsAsService_ = isServiceInstalled_ = platform::isServiceInstalled(serviceName);
        addPage<PageGeneral>(*this, s, runsAsService_);
        addPage<PageGeneralAdmin>(*this, s);
        addPage<PageGeneralAntiHammering>(*this, s);
        addPage<PageGeneralLoopProtection>(*this, s);
        addPage<PageGeneralAdvanced>(*this, s);
        addPage<PageGeneralODBC>(*this, s);
    }
    bool isUnchanged() const override { return runsAsService_ == isServiceInstalled_ && RecordNode::isUnchanged(); }

    bool apply() override {
        if (!leavesLoginPossible(&sheet(), working(), "Save settings")) return false;
        if (!save()) return false;
        if (runsAsService_ != isServiceInstalled_) changeService();
        sheet().reloadSettings();
        sheet().reinitialiseIfRequired();
        sheet().restartSheet();
        return true;
    }

    void changeService() {
        const platform::ServiceRegistration service{.name = std::string(serviceName),
                                                    .displayName = std::string(serviceDisplayName),
                                                    .description = std::string(serviceDescription),
                                                    .program = platform::programFolder() + "ovxloader",
                                                    .arguments = "-service"};
        const bool installs = isServiceInstalled_ = runsAsService_;
        bool done = false;
        std::string whyNot;
        runBeside([&] {
            if (installs) whyNot = platform::installService(service);
            done = installs ? whyNot.empty() : platform::deleteService(serviceName);
        });
        if (done) return;
        const std::string failed = std::string("System service ") + (installs ? "creation" : "removal") + " failed";
        warn(&sheet(), installs ? "Create system service failed" : "Remove system service failed",
             platform::isAdministrator() ? withCause(failed, whyNot)
                                         : failed + ", please ensure you are running " + std::string(productName) +
                                               " with administrator permissions.");
    }

    bool isServiceInstalled_ = false, runsAsService_ = false;
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeGeneral(DlgSettings& sheet) { return std::make_unique<NodeGeneral>(sheet); }

}  // namespace ovx
