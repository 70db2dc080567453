#include "gui/shell/dlg_gui.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCloseEvent>
#include <QLabel>
#include <QMenuBar>
#include <QPushButton>

#include "gui/banner.h"
#include "gui/sheet/dlg_settings.h"
#include "gui/shell/shell_dialogs.h"
#include "server/mail_system.h"
#include "server/service_control.h"
namespace ovx {
namespace {

// clang-format off
constexpr struct {
    const char* label;
    Icon icon;
    std::string StatusLines::*text;
} statusLines[] = {
    {"General status",  Icon::general,     &StatusLines::summary},
    {"SMTP",            Icon::smtp,        &StatusLines::smtp},
    {"POP3",            Icon::pop3,        &StatusLines::pop3},
    {"IMAP4",           Icon::imap4,       &StatusLines::imap4},
    {"Webmail",         Icon::webMail,     &StatusLines::webMail},
    {"LDAP",            Icon::ldap,        &StatusLines::ldap},
    {"Remote admin",    Icon::remoteAdmin, &StatusLines::remoteAdmin},
    {"Outgoing email",  Icon::outMail,     &StatusLines::outMail},
    {"POP3 retrievals", Icon::pop3Retr,    &StatusLines::pop3Retr},
};
// clang-format on

constexpr const char* hasEnded = "hasEnded";  // of a dialog, while it was hidden

void openHelp() { openHelpTopic("AdminInterface"); }

}  // namespace

DlgGUI::DlgGUI(MailSystem& system, std::function<bool()> hasTray) : system_(system), hasTray_(std::move(hasTray)) {
    setWindowTitle(toQt(productName) + " " + toQt(productVersion));
    layOut();
    addMenus();
    addTrayIcon();
    timer_.setInterval(1000);
    connect(&timer_, &QTimer::timeout, this, &DlgGUI::refreshStatus);
    refreshStatus();
}
DlgGUI::~DlgGUI() = default;

bool DlgGUI::run() {
    const bool startsHidden = system_.server().getSettings<MailServerSettings>()->startupAutoHide;
    startsHidden || requiresLogin() ? hideWindow() : show();
    if (standIn_ && !startsHidden) standIn_->showNormal();
    loop_.exec();
    return isClosed_;
}

// --- What there is to see ---

void DlgGUI::layOut() {
    const int line = fontMetrics().height();
    auto* table = new QGridLayout;
    table->setContentsMargins(line, line, line, 0);
    table->setHorizontalSpacing(line * 2 / 3);
    table->setVerticalSpacing(line * 3 / 5);
    for (int row = 0; const auto& each : statusLines) {
        auto* icon = new QLabel(this);
        auto* label = new QLabel(each.label, this);
        auto* text = new QLabel(this);
        lines_.push_back({icon, text});
        icon->setPixmap(iconOf(each.icon).pixmap(line + line / 4 * 2));
        QFont bold = label->font();
        bold.setWeight(QFont::DemiBold);
        label->setFont(bold);
        label->setContentsMargins(0, 0, line, 0);
        label->setBuddy(text);
        text->setTextFormat(Qt::PlainText);
        text->setTextInteractionFlags(Qt::TextSelectableByMouse);
        text->setWordWrap(true);
        text->setMinimumWidth(line * 24);
        table->addWidget(icon, row, 0);
        table->addWidget(label, row, 1);
        table->addWidget(text, row++, 2);
    }
    table->setColumnStretch(2, 1);

    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(line, line * 3 / 2, line, line);
    buttons->setSpacing(line / 2);
    const auto addButton = [&](const QString& text, Icon icon, void (DlgGUI::*command)()) {
        auto* button = new QPushButton(iconOf(icon), " " + text, this);
        button->setAutoDefault(true);
        button->setMinimumSize(line * 8, line * 9 / 4);
        connect(button, &QPushButton::clicked, this, command);
        buttons->addWidget(button);
        return button;
    };
    initialiseButton_ = addButton("&Initialise", Icon::start, &DlgGUI::initialise);
    deinitialiseButton_ = addButton("&De-initialise", Icon::stop, &DlgGUI::deinitialise);
    buttons->addStretch();
    addButton("&Settings", Icon::general, &DlgGUI::openSettings)->setFocus();
    addButton("Hid&e", Icon::hide, &DlgGUI::hideWindow);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(new Banner(Qt::Horizontal, this));
    layout->addLayout(table);
    layout->addStretch();
    layout->addLayout(buttons);
    resizeInLines(*this, 52, 30);
}

void DlgGUI::addMenus() {
    auto* bar = new QMenuBar(this);
    layout()->setMenuBar(bar);

    QMenu* file = bar->addMenu("&File");
    initialiseItem_ = file->addAction("Initialise", [this] { initialise(); });
    deinitialiseItem_ = file->addAction("De-initialise", [this] { deinitialise(); });
    QAction* switchItem = file->addAction("S&witch to System Service", [this] { switchToService(); });
    const auto updateSwitchMenu = [switchItem] { switchItem->setEnabled(platform::isServiceInstalled(serviceName)); };
    updateSwitchMenu();
    connect(file, &QMenu::aboutToShow, this, updateSwitchMenu);
    file->addSeparator();
    file->addAction("Settings", [this] { openSettings(); });
    file->addSeparator();
    file->addAction("Exit", [this] { quit(); });

    QMenu* view = bar->addMenu("&View");
    view->addAction("Open logs", [] { openFile("config\\logs\\"); });
    view->addAction("Hide in tray", [this] { hideWindow(); });

    QMenu* help = bar->addMenu("&Help");
    help->addAction("Help", openHelp);
    help->addAction("Contact support", [] { openOnDesktop(std::string(productSite) + "/contact"); });
    help->addAction("Visit " + toQt(productMaker), [] { openOnDesktop(productSite); });
    help->addSeparator();
    help->addAction("Check for updates", [this] { runUpdateWizard(this, system_); });
    help->addSeparator();
    help->addAction("About", [this] { whileBusy([this] { showAbout(this); }); });
}

// Qt brings the icon back when the tray comes later, or anew.
void DlgGUI::addTrayIcon() {
    const auto open = [this] { fromTray([this] { showWindow(); }); };
    auto* menu = new QMenu(this);
    menu->setDefaultAction(menu->addAction("&Open " + toQt(productName), open));
    menu->addSeparator();
    trayCommands_.push_back(
        menu->addAction("&Settings", [this] { fromTray([this] { showWindow(), openSettings(); }); }));
    trayCommands_.push_back(menu->addAction("&Help", openHelp));
    menu->addSeparator();
    trayCommands_.push_back(menu->addAction("&Exit", [this] { fromTray([this] { quit(); }); }));

    tray_ = new QSystemTrayIcon(iconOf(Icon::program), this);
    tray_->setToolTip(toQt(productName));
    tray_->setContextMenu(menu);
    connect(tray_, &QSystemTrayIcon::activated, this, [open](QSystemTrayIcon::ActivationReason reason) {
        if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick)
            open();  // many know no double
    });
    tray_->show();
}

void DlgGUI::showEvent(QShowEvent*) {
    refreshStatus();
    if (!isBusy_) timer_.start();
}
void DlgGUI::hideEvent(QHideEvent*) { timer_.stop(); }  // also when it is minimised
// The desktop has a button for that as well, and gives a minimised window back to anybody.
void DlgGUI::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::WindowStateChange && isMinimized() && isVisible() && requiresLogin())
        QMetaObject::invokeMethod(this, &DlgGUI::hideWindow, Qt::QueuedConnection);
}
void DlgGUI::closeEvent(QCloseEvent* event) {
    event->ignore();
    runBetweenCommands(this, [this] { quit(); });
}
void DlgGUI::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_F1) return openHelp();
    event->key() == Qt::Key_Escape ? quit() : QWidget::keyPressEvent(event);
}

// A label that gets the text which it has does nothing.
void DlgGUI::refreshStatus() {
    const StatusLines status = system_.status().getAll();
    for (std::size_t i = 0; i < lines_.size(); ++i) {
        const std::string& text = status.*statusLines[i].text;
        lines_[i].text->setText(isBusy_ ? "Status updates temporarily paused." : toQt(text));
        lines_[i].icon->setEnabled(!text.starts_with("Offline"));
    }
    const bool runs = system_.isInitialised();
    initialiseButton_->setEnabled(!runs);
    initialiseItem_->setEnabled(!runs);
    deinitialiseButton_->setEnabled(runs);
    deinitialiseItem_->setEnabled(runs);
    for (QAction* command : trayCommands_) command->setEnabled(!isBusy_);
}

void DlgGUI::whileBusy(const Command& command) {
    isBusy_ = true;
    timer_.stop();
    refreshStatus();
    command();
    isBusy_ = false;
    refreshStatus();
    if (!isMinimized()) timer_.start();
}

// --- Commands ---

void DlgGUI::initialise() {
    MailSystem::Errors errors;
    bool succeeded = false;
    runBeside([&] { succeeded = system_.loadSettings(errors); });
    if (!succeeded) {
        warn(this, "Load Error", messageText(system_, std::exchange(errors, {})));
        if (!confirm(this, "Initialise error", "Are you sure you want to continue and initialise the mail server?",
                     BoxSign::question))
            return;
    }
    runBeside([&] { succeeded = system_.initServer(errors); });
    if (!succeeded) warn(this, "Initialise Error", messageText(system_, errors));
    refreshStatus();
    if (deinitialiseButton_->isEnabled()) deinitialiseButton_->setFocus();
}

void DlgGUI::deinitialise() {
    if (!confirm(this, "De-initialise mail server", "Are you sure you want to continue?", BoxSign::question)) return;
    runBeside([this] { system_.deinit(); });
    refreshStatus();
    initialiseButton_->setFocus();
}

void DlgGUI::openSettings() {
    whileBusy([this] { runSettings(this, system_); });
}

void DlgGUI::switchToService() {
    if (messageBox(this, "Switch mode",
                   "This action will cause the current instance of Orvex Mail Server to close and re-open in the new "
                   "mode. All current connections will be disconnected.\r\n\r\nAre you sure you want to continue?",
                   BoxSign::warning, BoxButtons::okCancel) != BoxAnswer::yes)
        return;
    std::string whyNot;
    runBeside([&] { whyNot = platform::whyServiceCannotStart(); });
    if (whyNot.empty() && ovx::switchToService(serviceName, "sync")) return closeWindow();
    warn(this, "Error", withCause("Unable to switch to system service mode", whyNot));
}

void DlgGUI::quit() {
    if (confirm(this, "Quit", "Are you sure you want to quit?", BoxSign::question)) closeWindow();
}

void DlgGUI::closeWindow() {
    runBeside([this] { system_.deinit(); });
    isClosed_ = true;
    tray_->hide();
    hide();
    loop_.quit();
}

// --- Out of sight, and back ---

bool DlgGUI::requiresLogin() const { return system_.server().getSettings<MailServerSettings>()->useRequiresAdminLogin; }

void DlgGUI::hideWindow() {
    if (hasTray_()) return hideAll();
    requiresLogin() ? standInForLogin() : showMinimized();
}

// A dialog that is hidden as dialogs are has been cancelled: these go on, and block no login meanwhile. What follows
// one that ends until then waits for the login as well.
void DlgGUI::hideAll() {
    while (QWidget* dialog = QApplication::activeModalWidget()) {
        hiddenDialogs_.insert(hiddenDialogs_.begin(), dialog);
        dialog->QWidget::setVisible(false);
        if (auto* ending = qobject_cast<QDialog*>(dialog))
            connect(ending, &QDialog::finished, ending, [ending] { ending->setProperty(hasEnded, true); });
    }
    hide();
}

// Whoever clicks a minimised window has it: so it is the login that is minimised.
void DlgGUI::standInForLogin() {
    hideAll();
    standIn_ = std::make_unique<DlgAdminLogin>(nullptr, system_, loginFailures_, DlgAdminLogin::Cancel::minimises);
    connect(standIn_.get(), &QDialog::accepted, this, &DlgGUI::showWindow);
    standIn_->showMinimized();
}

void DlgGUI::showWindow() {
    if (standIn_) standIn_->hide();
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
    for (const QPointer<QWidget>& dialog : std::exchange(hiddenDialogs_, {})) {
        if (!dialog) continue;
        dialog->QWidget::setVisible(true);
        if (dialog->property(hasEnded).toBool()) dialog->hide();
    }
}

// The tray's menu belongs to the desktop: no open question keeps it away.
void DlgGUI::fromTray(const Command& command) {
    if (QWidget* question = QApplication::activeModalWidget()) return question->activateWindow();
    if (QApplication::overrideCursor()) return;
    if (!isVisible() && requiresLogin() && !DlgAdminLogin(this, system_, loginFailures_).run()) return;
    hiddenDialogs_.empty() ? command() : showWindow();  // they wait for an answer first
}

}  // namespace ovx
