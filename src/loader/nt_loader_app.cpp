#include "loader/nt_loader_app.h"

#include "core/catalogue/message_store.h"
#include "core/logs/logging.h"
#include "core/text/strings.h"
#include "loader/ovx_loader.h"
#include "platform/files.h"
#include "platform/system.h"
namespace ovx {
namespace {

constexpr std::string_view mainProgram = "ovxmain";

}  // namespace

NTLoaderApp::NTLoaderApp(std::string_view commandLine) : isService_(containsTextNoCase(commandLine, "-service")) {}

int NTLoaderApp::runLifeCycle() {
    log_.write("Loaded");
    const bool ready = checkSingleInstance() && checkVersion() && prepareRun();
    const int exitCode = ready ? run() : 1;
    log_.write("Unloaded");
    return exitCode;
}

bool NTLoaderApp::refuse(std::string_view reason) {
    log_.write(reason);
    warnPerson("Load Error", reason);
    return false;
}

bool NTLoaderApp::checkSingleInstance() {
    const platform::Done locked = lock_.acquire(std::chrono::seconds(1));
    if (locked.cause().isLocked()) return refuse("#ERROR - Unloading, previous instance found.");
    return locked || refuse(withCause("#ERROR - Unloading, unable to lock the program folder.", locked.cause()));
}

bool NTLoaderApp::checkVersion() {
    constexpr std::string_view question =
        "This version of the application is older than the previously ran version. Execution of this version may "
        "result in damage to your settings.\r\nAre you sure you want to continue and execute this application?";
    const auto last = readLastVersion();
    if (!last) return refuse(withCause("#ERROR - Unloading, unable to read which version ran last.", last.cause()));
    if (productVersionNumber >= *last) return true;
    if (!isService_ && askPerson("Older Version Found", question)) return true;
    return refuse("#ERROR - Unloading, older version found.");
}

bool NTLoaderApp::prepareRun() {
    // An update left its files beside those that were in use.
    for (const std::string name : {"update.dat", "update.exe", "version.ini"})
        if (platform::fileExists(name + "_rename")) (void)platform::renameOver(name + "_rename", name);
    const platform::Done made = createDataFolders();
    return made || refuse(withCause("#ERROR - Unloading, unable to create the data folders.", made.cause()));
}

int NTLoaderApp::run() {
    if (const auto found = platform::getFileSize(mainProgram); !found) {
        refuse(
            withCause("Unable to locate: " + std::string(mainProgram), found.isAbsent() ? "" : found.cause().text()));
        return 1;
    }
    OVXLoader(std::string(mainProgram), isService_, log_).run(platform::stopRequests(), platform::reloadRequests());
    return 0;
}

}  // namespace ovx
