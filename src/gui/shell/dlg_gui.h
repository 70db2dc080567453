#pragma once
#include <QEventLoop>
#include <QPointer>
#include <QSystemTrayIcon>
#include <QTimer>
#include <QWidget>
#include <functional>
#include <memory>
#include <vector>

#include "gui/icons.h"
class QLabel;
class QPushButton;
namespace ovx {
class DlgAdminLogin;
class MailSystem;

// The status window: a line for each service, the commands that start, stop and set up the server, and an icon in the
// tray. It hides there, or where there is none is minimised; when a login is required, nobody gets it back without.
// What is open in front of it hides and returns with it.
class DlgGUI : public QWidget {
public:
    explicit DlgGUI(MailSystem& system, std::function<bool()> hasTray = QSystemTrayIcon::isSystemTrayAvailable);
    ~DlgGUI() override;

    // True when the person has ended the program; the server is de-initialised then. It starts hidden where the
    // settings ask for that or for a login.
    bool run();

private:
    using Command = std::function<void()>;
    void layOut();
    void addMenus();
    void addTrayIcon();

    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override;
    void changeEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void refreshStatus();
    void whileBusy(const Command& command);

    void initialise();
    void deinitialise();
    void openSettings();
    void switchToService();
    void quit();
    void closeWindow();

    void hideWindow();
    void hideAll();
    void showWindow();
    bool requiresLogin() const;
    void standInForLogin();
    void fromTray(const Command& command);

    MailSystem& system_;
    const std::function<bool()> hasTray_;
    QEventLoop loop_;
    QTimer timer_;  // runs while there is something to see
    bool isBusy_ = false, isClosed_ = false;
    unsigned loginFailures_ = 0;
    std::unique_ptr<DlgAdminLogin> standIn_;
    std::vector<QPointer<QWidget>> hiddenDialogs_;  // the last one stood in front

    struct Line {
        QLabel *icon, *text;
    };
    std::vector<Line> lines_;
    QPushButton *initialiseButton_, *deinitialiseButton_;
    QAction *initialiseItem_, *deinitialiseItem_;
    QSystemTrayIcon* tray_;
    std::vector<QAction*> trayCommands_;  // grey while it is busy
};

}  // namespace ovx
