#include "gui/shell/shell_dialogs.h"

#include <QApplication>
#include <QBoxLayout>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>

#include "gui/banner.h"
#include "platform/native_paths.h"
#include "server/mail_system.h"
#include "tools/app_update.h"
namespace ovx {
using namespace form;

// --- Login ---

DlgAdminLogin::DlgAdminLogin(QWidget* owner, MailSystem& system, unsigned& failures, Cancel cancel)
    : CTreeDialog(owner, "Orvex Mail Server admin login"), system_(system), failures_(failures), cancel_(cancel) {
    if (cancel == Cancel::minimises) setWindowFlags(Qt::Window);  // a dialog has no place in the task bar
    setRows({note("To access the administration interface please log in..."), text("&User", user_),
             password("&Password", password_)});
    addOkCancel([this] { return logIn(); });
}

bool DlgAdminLogin::logIn() {
    constexpr unsigned failuresWithoutDelay = 5;
    if (system_.server().checkAdminLogin(user_, password_)) {
        failures_ = 0;
        return true;
    }
    if (++failures_ <= failuresWithoutDelay) {
        refuse();
        return false;
    }
    QWidget* focused = focusWidget();
    setEnabled(false);
    QTimer::singleShot(std::chrono::seconds(failures_ - failuresWithoutDelay), Qt::PreciseTimer, this, [=, this] {
        setEnabled(true);
        if (focused) focused->setFocus();
        refuse();
    });
    return false;
}
void DlgAdminLogin::refuse() { warn(this, "Login failed", "Invalid login details, please try again."); }

void DlgAdminLogin::reject() {
    if (!isEnabled()) return;  // or a new dialog would be the way around the delay
    cancel_ == Cancel::minimises ? showMinimized() : CTreeDialog::reject();
}

bool leavesLoginPossible(QWidget* owner, const MailServerSettings& s, std::string_view caption) {
    if (!s.useRequiresAdminLogin || (!s.adminUser.empty() && !s.adminPass.text.empty())) return true;
    warn(owner, caption, "A required login needs an admin username and password.");
    return false;
}

namespace {

// --- About ---

class DlgHelp : public CTreeDialogBasic {
public:
    explicit DlgHelp(QWidget* owner) : CTreeDialogBasic(owner, toQt(productName)) {
        const int line = fontMetrics().height();
        auto* description = new QLabel(
            "Orvex Mail Server is an advanced, secure and high performing email server. Featuring SMTP, POP3, IMAP4, "
            "Webmail, Remote Admin, LDAP, SSL, SPAM Filtering, Content Filtering, Antivirus Filtering, ODBC and much "
            "more.\n",
            this);
        description->setWordWrap(true);

        auto* facts = new QFormLayout;
        facts->setContentsMargins(line, line, line, 0);
        facts->setHorizontalSpacing(line * 2);
        facts->setVerticalSpacing(line / 3);
        facts->addRow(description);
        for (const auto& [label, fact] :
             {std::pair("Company", productMaker), {"Product", productName}, {"Version", productVersion}}) {
            auto* shown = new QLabel(toQt(fact), this);
            shown->setTextInteractionFlags(Qt::TextSelectableByMouse);
            facts->addRow(label, shown);
        }

        auto* buttons = new QDialogButtonBox(this);
        buttons->setContentsMargins(line, line, line, line);
        buttons->addButton(" &Close", QDialogButtonBox::RejectRole)->setIcon(iconOf(Icon::close));
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins({});
        layout->setSpacing(0);
        layout->addWidget(new Banner(Qt::Horizontal, this));
        layout->addLayout(facts, 1);
        layout->addWidget(buttons);
        resize(line * 34, heightForWidth(line * 34));
    }
};

// --- Updates ---

class DlgAutoUpdate : public CTreeDialog {
public:
    DlgAutoUpdate(QWidget* owner, MailSystem& system, const UpdateServer& server)
        : CTreeDialog(owner, "Update wizard"),
          update_(makePoolJob<AppUpdate>(
              system.server().getThreadPool(),
              ipLookupModeFromSetting(system.server().getSettings<MailServerSettings>()->ipLookupMode.value))) {
        action_ = addButton(
            "&Next", [this] { proceed(); }, QDialogButtonBox::AcceptRole);
        cancel_ = addButton(
            "&Cancel", [this] { reject(); }, QDialogButtonBox::RejectRole);
        action_->setDefault(true);
        setRows({status([this] { return look_.text; }), progress([this] { return look_.percent; })}, 34, 8);
        timer_.setInterval(100);
        connect(&timer_, &QTimer::timeout, this, &DlgAutoUpdate::showState);

        const std::string_view makersHost = productSite.substr(productSite.find("//") + 2);
        follow(update_->startCheck(productVersionNumber, productName, server.host.empty() ? makersHost : server.host,
                                   server.port, "/updates/ovx7.txt"));
    }

private:
    enum class Step { wait, download, finish, giveUp };
    struct Look {
        Step step;
        std::string text;
        int percent = 100;
    };

    Look currentLook() const {
        using std::to_string;
        if (!hasStarted_) return {Step::giveUp, "Not enough resources to perform update."};
        const unsigned received = update_->getReceivedKB(), total = update_->getTotalKB();
        switch (update_->getState()) {
            case AppUpdateState::checking: return {Step::wait, "Looking for updates...", 50};
            case AppUpdateState::upToDate: return {Step::finish, "Completed, no update required."};
            case AppUpdateState::updateAvailable:
                return {Step::download,
                        "New update found (" + update_->getNewVersionText() + "), click Next to download..."};
            case AppUpdateState::downloading:
                return {Step::wait,
                        "Downloading update (" + to_string(received) + " KB of " + to_string(total) + " KB)...",
                        total ? int(std::uint64_t(received) * 100 / total) : 0};
            case AppUpdateState::downloaded:
                return {Step::finish, "Download complete: " +
                                          platform::nativePath(platform::absolutePath(update_->getDownloadedFile()))};
            default: return {Step::giveUp, "Error, unable to retrieve update."};
        }
    }
    void follow(bool hasStarted) {
        hasStarted_ = hasStarted;
        timer_.start();
        showState();
    }
    void showState() {
        look_ = currentLook();
        form().applyRules();
        action_->setText(look_.step == Step::wait || look_.step == Step::download ? "&Next" : "&Finish");
        action_->setEnabled(look_.step != Step::wait);
        cancel_->setEnabled(look_.step != Step::giveUp);
        if (look_.step == Step::wait) return;
        timer_.stop();
        action_->setFocus();
    }

    void proceed() { look_.step == Step::download ? follow(update_->startDownload()) : reject(); }
    void reject() override {
        timer_.stop();
        runBeside([this] { update_->stop(std::chrono::seconds(30)); });
        CTreeDialog::reject();
    }

    const PoolJob<AppUpdate> update_;
    bool hasStarted_ = false;
    Look look_{};
    QPushButton *action_, *cancel_;
    QTimer timer_;
};

}  // namespace

void showAbout(QWidget* owner) { DlgHelp(owner).run(); }
void runUpdateWizard(QWidget* owner, MailSystem& system, const UpdateServer& server) {
    DlgAutoUpdate(owner, system, server).run();
}

}  // namespace ovx
