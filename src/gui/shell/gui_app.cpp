// What the module hands to the main program.
#include <QLibrary>
#include <QSocketNotifier>
#include <cstdlib>

#include "gui/dialogs.h"
#include "gui/display.h"
#include "gui/shell/dlg_gui.h"
#include "gui/wizard/wizard.h"
#include "server/desktop.h"
namespace ovx {
namespace {

// When its display dies Qt calls `exit`, from amid whatever windows are open. That destroys what belongs to the calling
// thread first: unlike a function given to `atexit`, this comes while all statics of the running engine still stand.
thread_local struct ExitWatch {
    ~ExitWatch() {
        if (!host) return;
        for (QWidget* window = QApplication::activeModalWidget(); window; window = window->parentWidget())
            if (auto* dialog = dynamic_cast<CTreeDialogBasic*>(window)) dialog->secureWork();
        host->onDisplayLost();
    }
    const DesktopHost* host = nullptr;
} exitWatch;

// A GTK theme has a connection of its own with the display, and when that breaks would leave without `exit`.
void exitWhenXlibFails() {
    using Handler = int (*)(void*);
    const auto set = reinterpret_cast<Handler (*)(Handler)>(QLibrary::resolve("X11", 6, "XSetIOErrorHandler"));
    if (set) set([](void*) -> int { std::exit(1); });
}

class CGUIApp : public Desktop {
public:
    CGUIApp(const DesktopHost& host, std::unique_ptr<QApplication> application)
        : host_(host), application_(std::move(application)), end_(host.end.descriptor(), QSocketNotifier::Read) {
        QObject::connect(&end_, &QSocketNotifier::activated, [this] {
            end_.setEnabled(false);
            QCoreApplication::exit();
        });
        exitWatch.host = &host_;
        exitWhenXlibFails();
    }
    ~CGUIApp() override { exitWatch.host = nullptr; }

    void showWarning(std::string_view title, std::string_view text) override { warn(nullptr, title, text); }
    bool hasWizard() const override { return true; }
    void runWizard(MailSystem& system) override { ovx::runWizard(nullptr, system); }
    bool runStatusWindow(MailSystem& system) override { return DlgGUI(system).run(); }

private:
    const DesktopHost host_;
    const std::unique_ptr<QApplication> application_;
    QSocketNotifier end_;
};

}  // namespace

void ovxOpenDesktop(const DesktopHost& host, std::unique_ptr<Desktop>& desktop, std::string& whyNot) {
    if (auto application = openDisplay(whyNot)) desktop = std::make_unique<CGUIApp>(host, std::move(application));
}

}  // namespace ovx
