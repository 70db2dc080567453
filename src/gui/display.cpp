#include "gui/display.h"

#include <QFile>
#include <QLibraryInfo>
#include <clocale>

#include "gui/icons.h"
namespace ovx {
namespace {

// Qt takes the first that works, and the last always does.
QByteArray platformList() {
    QByteArray list = qgetenv("QT_QPA_PLATFORM");
    if (list.isEmpty()) list = qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY") ? "xcb" : "wayland;xcb";
    return list + ";offscreen";
}

// Qt keeps what it is given for as long as the application lives.
struct Arguments {
    explicit Arguments(QByteArrayList all) : words(std::move(all)) {
        for (QByteArray& word : words) pointers.push_back(word.data());
        pointers.push_back(nullptr);
    }
    QByteArrayList words;
    std::vector<char*> pointers;
    int count = int(words.size());
};

bool isOnScreen() { return QGuiApplication::platformName() != "offscreen"; }

// A theme that the user names opens the display by itself, and ends the process when it cannot.
bool isSafeForTheme() {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORMTHEME")) return true;
    Arguments arguments({"ovxmain", "-platform", platformList(), "-platformtheme", "generic"});
    const QGuiApplication trial(arguments.count, arguments.pointers.data());
    return isOnScreen();
}

}  // namespace

std::unique_ptr<QApplication> openDisplay(std::string& whyNot) {
    if (!QFile::exists(QLibraryInfo::path(QLibraryInfo::PluginsPath) + "/platforms/libqoffscreen.so")) {
        whyNot = "Qt's platform plug-ins are not installed";
        return nullptr;
    }
    static Arguments arguments({"ovxmain", "-platform", platformList()});
    std::unique_ptr<QApplication> application;
    const auto former = qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
    if (isSafeForTheme()) application = std::make_unique<QApplication>(arguments.count, arguments.pointers.data());
    qInstallMessageHandler(former);
    std::setlocale(LC_ALL, "C");  // files and protocols do not speak the user's language

    if (!application || !isOnScreen()) {
        const QByteArray name = qgetenv(qEnvironmentVariableIsEmpty("DISPLAY") ? "WAYLAND_DISPLAY" : "DISPLAY");
        whyNot = "the display " + name.toStdString() + " cannot be opened";
        return nullptr;
    }
    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setWindowIcon(iconOf(Icon::program));
    return application;
}

}  // namespace ovx
