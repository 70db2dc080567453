#include "server/nt_main_app.h"

#include <cstdlib>

#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/system.h"
#include "server/service_control.h"
#include "service/service_listening.h"
namespace ovx {
namespace {
using std::chrono::seconds;

// What the loader may ask whether the server still answers.
SignOfLife signOfLife(MailSystem& system) {
    SignOfLife sign;
    const ServiceTable& services = system.server().services();
    for (const Service* service :
         {static_cast<const Service*>(&services.smtp), static_cast<const Service*>(&services.imap4),
          static_cast<const Service*>(&services.pop3)}) {
        const auto* listening = dynamic_cast<const ServiceListening*>(service);
        const auto endpoint = listening ? listening->plainEndpoint() : std::nullopt;
        if (!endpoint || listening->isCrowded()) continue;  // or strangers could have it started anew
        sign.ports.push_back(
            {service->getName(), endpoint->address.empty() ? "localhost" : endpoint->address, endpoint->port});
    }
    return sign;
}

}  // namespace

NTMainApp::NTMainApp(std::string commandLine, Desktop& desktop, RemoteAdminFactory remoteAdmin)
    : commandLine_(std::move(commandLine)),
      desktop_(desktop),
      remoteAdmin_(std::move(remoteAdmin)),
      isService_(endsWith("-service")) {}

bool NTMainApp::endsWith(std::string_view option) const { return endsWithNoCase(commandLine_, option); }
std::string NTMainApp::linkName() const {
    std::string_view name;
    (void)extractBetween(commandLine_, '[', ']', name);
    return std::string(name);
}

int NTMainApp::runLifeCycle() {
    platform::ignoreStopRequests();  // the loader alone ends it
    platform::raiseDescriptorLimit();
    log_.write("Loaded");
    const bool done = endsWith("-uninstall")    ? uninstallService()
                      : endsWith("-install")    ? removeEarlierServices()
                      : endsWith("-preinstall") ? stopRunningService()
                                                : serve();
    log_.write("Unloaded");
    return done ? 0 : 1;
}

bool NTMainApp::refuse(std::string_view title, std::string_view reason) {
    desktop_.showWarning(title, reason);
    return false;
}

// --- The service that starts the loader with the machine ---

bool NTMainApp::uninstallService() {
    return stopAndRemoveService(serviceName) || refuse("Uninstall error", "Unable to stop and remove NT service.");
}
bool NTMainApp::removeEarlierServices() {
    for (std::size_t i = 0; i < earlierServiceNames.size(); ++i)
        if (!stopAndRemoveService(earlierServiceNames[i]))
            return refuse("Install error",
                          "Unable to stop and remove the version " + uintToString(i + 1) + " NT service.");
    return true;
}
bool NTMainApp::stopRunningService() {
    return !platform::isServiceRunning(serviceName) || platform::stopService(serviceName) ||
           refuse("Pre-install error", "Unable to stop the already running NT service.");
}

// --- The server ---

bool NTMainApp::serve() {
    if (const platform::Done locked = lock_.acquire(seconds(10)); !locked) {
        if (!locked.cause().isLocked()) {
            const std::string reason = withCause("Unable to lock " + std::string(mainProgramLock), locked.cause());
            log_.write("#ERROR - " + reason);
            return refuse("Load Error", reason);
        }
        log_.write("#ERROR - Unloading, previous instance found.");
        return refuse("Load Error", "Application is already running.");
    }
    recordVersion();
    initialise();
    run();
    exit();
    return true;
}

void NTMainApp::recordVersion() {
    isFirstRun_ = platform::fileIsAbsent(lastVersionFile);
    if (const auto written = platform::replaceFile(lastVersionFile, uintToString(productVersionNumber) + "\r\n");
        !written)
        log_.write(withCause("#ERROR - Unable to record the version", written.cause()));
}

void NTMainApp::initialise() {
    constexpr unsigned firstWorkers = 50;
    loader_ = std::make_unique<CFService>(linkName());
    (void)loader_->acquireIsAlive();
    pool_ = std::make_unique<ThreadPool>(
        [this](std::string_view reason) { log_.write("#ERROR - A job has failed: " + std::string(reason)); });
    (void)pool_->preGrow(firstWorkers);
    system_ = std::make_unique<MailSystem>(*pool_, remoteAdmin_,
                                           [this](MailSystem& system) { loader_->sign(signOfLife(system)); });
    system_->setBaseFolder("config\\");
    if (isService_) system_->waitForMachine(loader_->letGo());

    MailSystem::Errors errors;
    if (!system_->loadSettings(errors))
        showErrors("Load", errors);
    else if (isFirstRun_)
        (void)system_->save(errors);  // whoever edits the files finds every key in them
    if (const platform::Done made = createDataFolders(); !made)
        log_.write(withCause("#ERROR - Unable to create the data folders", made.cause()));
    const auto settings = system_->server().getSettings<MailServerSettings>();
    if (isService_ ? settings->startupNonServiceGUI : settings->startupAutoInit) initServer();
    if (isFirstRun_ && !isService_ && desktop_.hasWizard()) welcome();
}

void NTMainApp::initServer() {
    MailSystem::Errors errors;
    if (!system_->initServer(errors)) showErrors("Initialise", errors);
}

void NTMainApp::welcome() {
    MailSystem::Errors errors;
    Accounts& accounts = system_->server().getAccounts();
    EditHandle session = accounts.beginEdit(true, errors);
    if (!session) showErrors("Load Accounts", errors);
    desktop_.runWizard(*system_, session);
    errors.clear();
    if (session && !accounts.endEdit(session, errors)) {
        accounts.cancelEdit(session);
        showErrors("Save Accounts", errors);
    }
    if (system_->isInitialised()) initServer();
}

void NTMainApp::run() {
    if (loader_->isBeAliveFree()) return;
    if (!isService_) {
        const auto settings = system_->server().getSettings<MailServerSettings>();
        const bool shown = !settings->startupAutoHide && !settings->useRequiresAdminLogin;
        if (desktop_.runStatusWindow(*system_, shown, loader_->letGo()) && !loader_->requestClose()) return;
    }
    platform::waitForAny({&loader_->letGo()});
}

void NTMainApp::exit() {
    // The loader waits that long. If it is gone, the next one must not wait for ever.
    platform::endAtTheLatestIn(seconds(35));
    system_->shutDown();
    if (pool_->leftBehindCount() > 0) {  // jobs that never answered still use what would be destroyed here
        log_.write("Unloaded");
        std::_Exit(0);
    }
    system_.reset();
    pool_.reset();
    loader_->release();
}

void NTMainApp::showErrors(std::string_view title, const MailSystem::Errors& errors) {
    if (isService_) return;
    std::string text;
    for (const MessageId error : errors) text += system_->server().getMessage(error) + "\r\n";
    desktop_.showWarning(title, text);
}

}  // namespace ovx
