#include "server/nt_main_app.h"

#include <cstdlib>

#include "core/crypto/certificate_files.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/joint_replacement.h"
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
        if (!endpoint) continue;
        sign.ports.push_back(
            {service->getName(), endpoint->address.empty() ? "localhost" : endpoint->address, endpoint->port});
    }
    return sign;
}

}  // namespace

NTMainApp::NTMainApp(std::string commandLine, RemoteAdminFactory remoteAdmin)
    : commandLine_(std::move(commandLine)), remoteAdmin_(std::move(remoteAdmin)), isService_(endsWith("-service")) {}

bool NTMainApp::endsWith(std::string_view option) const { return endsWithNoCase(commandLine_, option); }
std::string NTMainApp::linkName() const {
    std::string_view name;
    (void)extractBetween(commandLine_, '[', ']', name);
    return std::string(name);
}

int NTMainApp::runLifeCycle() {
    platform::ignoreStopRequests();  // the loader alone ends it, and hands on who wants the settings read anew
    platform::raiseDescriptorLimit();
    platform::keepLittleFreeMemory();
    log_.write("Loaded");
    const bool done = endsWith("-uninstall")    ? uninstallService()
                      : endsWith("-install")    ? removeEarlierServices()
                      : endsWith("-preinstall") ? stopRunningService()
                                                : serve();
    log_.write("Unloaded");
    return done ? 0 : 1;
}

bool NTMainApp::refuse(std::string_view title, std::string_view reason) {
    desktop().showWarning(title, reason);
    return false;
}

Desktop& NTMainApp::desktop() {
    if (desktop_) return *desktop_;
    std::string whyNot;
    if (!isService_) {
        const platform::WakeUp& end = loader_ && !linkName().empty() ? loader_->letGo() : platform::stopRequests();
        desktop_ = loadDesktop({end, [this] { loseDisplay(); }}, whyNot);
    }
    if (!whyNot.empty()) log_.write("Running without a desktop: " + whyNot);
    if (!desktop_) desktop_ = std::make_unique<HeadlessDesktop>();
    return *desktop_;
}

// The loader then starts a server that does without.
void NTMainApp::loseDisplay() {
    log_.write("#ERROR - The display is gone.");
    if (system_) stopEngine();
    log_.write("Unloaded");
    std::_Exit(1);
}

// --- The service that starts the loader with the machine ---

bool NTMainApp::uninstallService() {
    return stopAndRemoveService(serviceName) ||
           refuse("Uninstall error", "Unable to stop and remove the system service.");
}
bool NTMainApp::removeEarlierServices() {
    for (std::size_t i = 0; i < earlierServiceNames.size(); ++i)
        if (!stopAndRemoveService(earlierServiceNames[i]))
            return refuse("Install error",
                          "Unable to stop and remove the version " + uintToString(i + 1) + " system service.");
    return true;
}
bool NTMainApp::stopRunningService() {
    return !platform::isServiceRunning(serviceName) || platform::stopService(serviceName) ||
           refuse("Pre-install error", "Unable to stop the already running system service.");
}

// --- The server ---

bool NTMainApp::serve() {
    loader_ = std::make_unique<CFService>(linkName());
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
    hasRunSinceBoot_ = platform::lastWriteTime(lastVersionFile).value_or(0) > platform::machineStart();
    hasNeverRun_ = readLastVersion().value_or(productVersionNumber) == 0;
    if (const auto written = platform::replaceFile(lastVersionFile, uintToString(productVersionNumber) + "\r\n");
        !written)
        log_.write(withCause("#ERROR - Unable to record the version", written.cause()));
}

void NTMainApp::initialise() {
    constexpr unsigned firstWorkers = 50;
    (void)loader_->acquireIsAlive();
    const bool hasWizard = desktop().hasWizard();  // before the engine's threads begin
    pool_ = std::make_unique<ThreadPool>(
        [this](std::string_view reason) { log_.write("#ERROR - A job has failed: " + std::string(reason)); });
    (void)pool_->preGrow(firstWorkers);
    system_ = std::make_unique<MailSystem>(*pool_, remoteAdmin_, [this](MailSystem& system) {
        loader_->sign(signOfLife(system));
        if (platform::WakeUp& request = platform::reloadRequests(); request.isSet() && system.mayChange()) {
            request.clear();
            MailSystem::Errors errors;
            system.reload(errors);
            // Whoever has asked for it reads the journal, or sits at the terminal.
            if (!errors.empty()) warnPerson("Reload", describe(system, errors));
        }
        (void)createDataFolders();  // somebody may have removed one
    });
    system_->setBaseFolder("config\\");
    if (isService_ && !hasRunSinceBoot_) system_->waitForMachine(loader_->letGo());

    MailSystem::Errors unread, unopened, unsaved;
    if (system_->loadSettings(unread) && hasNeverRun_)
        (void)system_->save(unsaved);  // whoever edits the files finds every key in them
    if (const platform::Done made = createDataFolders(); !made)
        log_.write(withCause("#ERROR - Unable to create the data folders", made.cause()));
    // So that each key has its certificate. Later it would take the files from whoever is just writing some.
    (void)platform::JointReplacement::finish(certificateFolder);
    const auto settings = system_->server().getSettings<MailServerSettings>();
    const bool starts = isService_ ? settings->startupNonServiceGUI : settings->startupAutoInit;
    if (starts) (void)system_->initServer(unopened);  // first: a message waits until somebody reads it
    showErrors("Load", unread);
    showErrors("Initialise", unopened);
    if (isFirstRun_ && hasWizard) welcome();
}

void NTMainApp::welcome() {
    desktop().runWizard(*system_);
    MailSystem::Errors errors;
    if (system_->isInitialised() && !system_->initServer(errors)) showErrors("Initialise", errors);
}

void NTMainApp::run() {
    if (loader_->isBeAliveFree()) return;
    if (desktop().runStatusWindow(*system_) && !loader_->requestClose()) return;
    platform::waitForAny({&loader_->letGo()});
}

void NTMainApp::stopEngine() {
    // The loader waits that long. If it is gone, the next one must not wait for ever.
    platform::endAtTheLatestIn(seconds(35));
    system_->shutDown();
}

void NTMainApp::exit() {
    desktop_.reset();  // a display that dies now is no matter
    stopEngine();
    if (pool_->leftBehindCount() > 0) {  // jobs that never answered still use what would be destroyed here
        log_.write("Unloaded");
        std::_Exit(0);
    }
    system_.reset();
    pool_.reset();
    loader_->release();
}

std::string NTMainApp::describe(MailSystem& system, const MailSystem::Errors& errors) {
    std::string text;
    for (const MessageId error : errors) text += system.server().describe(error) + "\r\n";
    return text;
}
void NTMainApp::showErrors(std::string_view title, const MailSystem::Errors& errors) {
    if (!errors.empty()) desktop().showWarning(title, describe(*system_, errors));
}

}  // namespace ovx
