#include "server/mail_server.h"

#include <algorithm>
#include <ranges>

#include "accounts/server_places.h"
#include "core/crypto/digests.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "service/service_listening.h"
namespace ovx {
namespace {

constexpr unsigned mostWorkers = 1000;
constexpr std::string_view accountFiles = "accounts";

}  // namespace

MailServer::MailServer(ThreadPool& pool)
    : systems_{.pool = pool,
               .messages = messages_,
               .general = general_,
               .dns = dns_,
               .antiHammering = antiHammering_,
               .connections = connections_,
               .sendUsage = sendUsage_,
               .automaticAnswers = automaticAnswers_} {
    systems_.loginPasswords = systems_.accounts = &accounts_;
    systems_.smtp = &services_.smtp;
    services_.smtp.setJunkFolder([this] {
        const auto webMail = getSettings<WebMailSettings>();
        return webMail->useJunkButton ? webMail->junkButtonToDir : std::string();
    });
    services_.sorter.setLog(log());
    accounts_.setPlacesInSettings([this] { return findPlacesInSettings(); });
    accounts_.setSettingsWithNames(*names_);
    antiHammering_.setAccounts(accounts_);
}
MailServer::~MailServer() { deinit(); }

PlacesInSettings MailServer::findPlacesInSettings() const {
    PlacesInSettings places;
    const auto webMail = getSettings<WebMailSettings>();
    places.mailPages.push_back(webMail->defaultTemplateDir);
    for (const WebMailDomainTemplate& entry : webMail->domainTemplates) places.mailPages.push_back(entry.dir);
    const auto ldap = getSettings<LDAPSettings>();
    for (const LDAPDatabaseSettings& database : ldap->databases) places.directories.push_back(database.filePath);
    places.spamTraps = getSettings<SPAMSettings>()->spamTrapFilePath;
    return places;
}

void MailServer::setRemoteAdmin(std::unique_ptr<Service> remoteAdmin) {
    if (remoteAdmin) remoteAdmin_ = &services_.adopt(std::move(remoteAdmin));
}

void MailServer::setBaseFolder(std::string_view configurationRoot) {
    folder_ = normalizeFolderPath(configurationRoot);
    foldersCreated_ = makeMissingFolders();
    log_.setBaseName(pathOf("logs\\server_"));
    messages_.setFolder(folder_);
    accounts_.setBaseFolder(folder_);
    automaticAnswers_.keepIn(pathOf("anti-hammering\\automatic-answers.txt"));
    for (const auto& service : services_.all()) service->setBaseFolder(folder_);
}

bool MailServer::makeMissingFolders() const {
    bool hasMade = false;
    for (const auto* name : {"logs", "outmail", "messages", "ldap", "anti-hammering"})
        hasMade |= !platform::folderExists(pathOf(name)) && createFolderPath(pathOf(name));
    return hasMade;
}

// The list takes the code alone, so the cause goes to the log from here, and is kept for who shows the list.
void MailServer::note(Errors& errors, std::string_view action, const Status& outcome) const {
    if (outcome) return;
    errors.push_back(outcome.error());
    {
        const std::scoped_lock hold(causesLock_);
        causes_[outcome.error()] = outcome.cause();
    }
    if (!outcome.cause().empty()) log().logError(action, {}, outcome);
}
std::string MailServer::describe(MessageId error) const {
    const std::scoped_lock hold(causesLock_);
    const auto known = causes_.find(error);
    return withCause(getMessage(error), known == causes_.end() ? "" : known->second);
}

// --- Loading ---

bool MailServer::load(Errors& errors) {
    const std::size_t before = errors.size();
    std::scoped_lock hold(operation_);
    readAll(errors);
    return errors.size() == before;
}
bool MailServer::loadAgain(Errors& errors) {
    const std::size_t before = errors.size();
    if (const auto hold = operation_.unlessStopping()) readAll(errors);
    return errors.size() == before;
}
bool MailServer::loadOwnSettings(Errors& errors) {
    const std::size_t before = errors.size();
    std::scoped_lock hold(operation_);
    readOwnSettings(errors);
    return errors.size() == before;
}

std::vector<MailServer::SettingsFile> MailServer::ownFiles() {
    const auto readGUI = [this] {
        return statusOf(gui_.loadIfChanged(pathOf("gui.ini")), MessageId::guiSettingsNotLoaded);
    };
    return {{"logging", [this] { return loadLogging(MessageId::loggingSettingsNotLoaded); }},
            {"gui", readGUI},
            {"mailserver", [this] { return loadGeneral(); }}};
}
std::vector<MailServer::SettingsFile> MailServer::serviceFiles() {
    std::vector<SettingsFile> files;
    for (const auto& service : services_.all())
        if (service->hasSettings())
            files.push_back({service->getName(), [&service = *service] { return service.loadSettings(); }});
    return files;
}

void MailServer::read(const std::vector<SettingsFile>& files, Errors& errors) {
    for (const SettingsFile& file : files) {
        const Status outcome = file.read();
        unread_.note(file.name, bool(outcome));
        note(errors, "Load", outcome);
    }
}
void MailServer::readAll(Errors& errors) {
    readOwnSettings(errors);
    loadAccounts(errors, RegistryLoad::changed);
    read(serviceFiles(), errors);
}
void MailServer::readOwnSettings(Errors& errors) {
    read(ownFiles(), errors);
    if (std::exchange(foldersCreated_, false)) log().logResult("Create Server Directories", {}, true);
    configureAntiHammering();
}

Status MailServer::loadLogging(MessageId failure) {
    Faults found;
    const auto read = logging_.loadIfChanged(pathOf("logging.ini"), [&](LoggingSettings&, const Faults& faults) {
        found = faults;
        return true;
    });
    applyLogSettings(false);  // first: until then nothing is written
    logFaults(log(), "Load", "logging.ini", found);
    return statusOf(read, failure);
}

Status MailServer::loadGeneral() {
    const bool wasLoaded = !general_.get()->accountPath.empty();
    if (wasLoaded && platform::fileIsAbsent(pathOf("mailserver.ini"))) return {};  // as with those of the services
    std::optional<Accounts::LoadHold> accountsRest;  // only for a file that has changed: it turns editors away
    bool refused = false;
    const auto accept = [&](MailServerSettings& next, Faults faults) {
        accountsRest.emplace(accounts_);
        if (next.accountPath.empty()) {  // that of a new server is in no file
            next.accountPath = wasLoaded ? general_.get()->accountPath : FolderPath(pathOf("accounts"));
            std::erase_if(faults,
                          [](const Fault& fault) { return fault.error == MessageId::accountDirectoryNotSpecified; });
        }
        logFaults(log(), "Load", "mailserver.ini", faults);
        refused = accounts_.isEditLockHeld() && next != *general_.get();
        return !refused;
    };
    if (const auto read = general_.loadIfChanged(pathOf("mailserver.ini"), accept); !read) {
        if (!wasLoaded) {  // whom the server may answer is not known: until it is, this machine alone
            MailServerSettings unknown;
            unknown.useBindIPs = true;
            unknown.bindIPs.add("127.0.0.1");
            general_.set(unknown);
        }
        return statusOf(read, MessageId::serverSettingsNotLoaded);
    }
    return refused ? Status(MessageId::serverSettingsNotLoadedAccountsEdited) : Status();
}

bool MailServer::loadAccounts(Errors& errors, RegistryLoad what) {
    const Accounts::LoadHold accountsRest(accounts_);
    if (accounts_.isEditLockHeld()) {
        errors.push_back(MessageId::accountsEditedByAnotherAdministrator);
        unread_.note(accountFiles, false);
        return false;
    }
    accountsLoadedWith_ = general_.get();
    const bool loaded = accounts_.load(errors, what) && !accounts_.lacksSomething();
    unread_.note(accountFiles, loaded);
    return loaded;
}

void MailServer::configureAntiHammering() {
    const auto general = general_.get();
    antiHammering_.applySettings({.maxFailedAttempts = general->antiHammerMaxFailedAttempts,
                                  .storeSeconds = general->antiHammerStoreFailedLoginTimeSecs,
                                  .blockSeconds = general->antiHammerBlockLoginTimeSecs,
                                  .useSafeIPs = general->useAntiHammerSafeIPs,
                                  .safeIPs = general->antiHammerSafeIPs});
    if (std::exchange(antiHammeringRestored_, true)) return;
    const std::string file = pathOf("anti-hammering\\anti-hammering.ini");
    const auto restored = antiHammering_.load(file);
    const bool readable = restored.error == AntiHammering::Loaded::none || restored.cause.isAbsent();
    log().logResult("Anti-Hammering Persistence",
                    readable
                        ? "Restored " + uintToString(restored.blocked) + " blocked and " +
                              uintToString(restored.failed) + " failed IP(s)."
                        : withCause("Could not read persisted blocked IPs (corrupt or wrong version); starting with an "
                                    "empty list.",
                                    restored.cause),
                    readable);
}

// --- Starting and stopping ---

bool MailServer::init(Errors& errors) {
    const std::size_t before = errors.size();
    std::scoped_lock hold(operation_);
    startServices(errors);
    return errors.size() == before;
}
bool MailServer::initAgain(Errors& errors) {
    const std::size_t before = errors.size();
    const auto hold = operation_.unlessStopping();
    if (hold && isInitialised()) startServices(errors);
    return errors.size() == before;
}
void MailServer::startServices(Errors& errors) {
    const auto general = general_.get();
    (void)systems_.pool.preGrow(std::min(general->threadPoolSize, mostWorkers));  // it grows with its jobs in any case
    dns_.setLookupMode(ipLookupModeFromSetting(general->ipLookupMode.value));
    applyLogSettings(true);
    followWebMailSettings();
    configureAntiHammering();
    if (accountsLoadedWith_ && !haveSameAccounts(*accountsLoadedWith_, *general))
        loadAccounts(errors, RegistryLoad::changed);
    systems_.running = true;
    for (const auto& service : services_.all())
        if (service.get() != remoteAdmin_) note(errors, "Init", start(*service));
}
Status MailServer::start(Service& service) {
    if (&service == &services_.outMail && outgoingRests_ > 0) return {};
    Status started = service.init();
    unstarted_.note(service.getName(), bool(started));
    return started;
}
bool MailServer::initRemoteAdmin(Errors& errors) {
    const auto hold = operation_.unlessStopping();
    const Status started = hold && remoteAdmin_ && isInitialised() ? start(*remoteAdmin_) : Status();
    note(errors, "Init", started);
    return bool(started);
}

void MailServer::deinit() {
    const OperationGate::Stopping hold(operation_);
    const bool wasRunning = systems_.running.exchange(false);
    for (const auto& service : std::views::reverse(services_.all())) service->requestStop();
    for (const auto& service : std::views::reverse(services_.all())) service->deinit();
    if (wasRunning) log().logResult("De-initialised", {}, true);
}

Status MailServer::initOutgoingOnly() {
    constexpr std::string_view what = "Outgoing Email Only";
    const auto hold = operation_.unlessStopping();
    if (--outgoingRests_ > 0 || !hold || !isInitialised()) return {};
    const Status started = services_.outMail.init();
    if (started)
        log().logResult("Init", what, true);
    else
        log().logError("Init", what, started);
    return started;
}
void MailServer::deinitOutgoingOnly() {
    ++outgoingRests_;
    const auto hold = operation_.unlessStopping();
    if (!hold) return;
    services_.outMail.deinit();
    if (isInitialised()) log().logResult("De-initialised", "Outgoing Email Only", true);
}

void MailServer::closeListeningPorts() {
    if (const auto hold = operation_.unlessStopping()) services_.eachListening(&ServiceListening::closeListeningPorts);
}
void MailServer::checkCertificates() { services_.eachListening(&ServiceListening::checkCertificate); }

// --- What has failed ---

bool MailServer::loadFailedAgain() {
    if (!unread_.isAnyDue()) return false;
    const auto hold = operation_.unlessStopping();
    if (!hold) return false;
    bool hasRead = false;
    const auto readDue = [&](const std::vector<SettingsFile>& files) {
        for (const SettingsFile& file : files) {
            if (!unread_.isDue(file.name)) continue;
            const bool read = bool(file.read());
            unread_.note(file.name, read);
            if (read) log().logResult("Auto Load", file.name, true);
            hasRead |= read;
        }
    };
    readDue(ownFiles());
    Errors told;
    if (unread_.isDue(accountFiles) && loadAccounts(told, RegistryLoad::missing))
        log().logResult("Auto Load", accountFiles, true);
    readDue(serviceFiles());
    return hasRead;
}

void MailServer::initFailedAgain() {
    if (!unstarted_.isAnyDue()) return;
    const auto hold = operation_.unlessStopping();
    if (!hold || !isInitialised()) return;
    for (const auto& service : services_.all())
        if (unstarted_.isDue(service->getName()) && start(*service))
            log().logResult("Init", service->getDisplayName(), true);
}

// --- Saving ---

bool MailServer::save(Errors& errors, Save which) {
    const std::size_t before = errors.size();
    std::scoped_lock operation(operation_);
    std::scoped_lock hold(updating_);
    const auto encrypt = [&] { return general_.get()->encryptPasswords; };
    // Whoever edited a file meanwhile finds it read, and not written over. A missing one gets what is in force.
    const auto renew = [&](bool exists, auto&& read, auto&& write, bool always = false) {
        if (exists && which == Save::onlyMissing && !always) return;
        const Status current = exists ? read() : Status();
        note(errors, "Save", current ? write() : current);
    };

    const std::string generalFile = pathOf("mailserver.ini");
    renew(
        !platform::fileIsAbsent(generalFile), [&] { return loadGeneral(); },
        [&] { return statusOf(general_.save(generalFile, encrypt()), MessageId::serverSettingsNotSaved); });

    const std::string loggingFile = pathOf("logging.ini");
    renew(
        !platform::fileIsAbsent(loggingFile), [&] { return loadLogging(MessageId::loggingSettingsNotSaved); },
        [&] {
            recordLogNumbers();
            return statusOf(logging_.save(loggingFile, encrypt()), MessageId::loggingSettingsNotSaved);
        },
        true);

    const std::string guiFile = pathOf("gui.ini");
    renew(
        !platform::fileIsAbsent(guiFile),
        [&] { return statusOf(gui_.loadIfChanged(guiFile), MessageId::guiSettingsNotSaved); },
        [&] { return statusOf(gui_.save(guiFile, encrypt()), MessageId::guiSettingsNotSaved); });

    for (const auto& service : services_.all())
        renew(
            service->settingsFileExists(), [&] { return service->loadSettings(); },
            [&] { return service->saveSettings(encrypt()); });

    if (accounts_.hasLostFiles() && loadAccounts(errors, RegistryLoad::missing)) (void)accounts_.saveLostFiles(errors);
    return errors.size() == before;
}

// --- Logs ---

void MailServer::applyLogSettings(bool toOpenAccounts) {
    const auto settings = logging_.get();
    accounts_.applyLogSettings(*settings, toOpenAccounts);
    if (const auto* own = settings->categories.find("mailsystem")) {
        if (log_.getFileNumber() < own->logNumber) log_.setFileNumber(own->logNumber);
        log_.setLevel(settings->levelOf(own->name));
        log_.setCacheKB(settings->cacheSizeKB);
        log_.setMaxSizeKB(settings->fileSizeKB);
    }
    for (const auto& service : services_.all())
        if (const auto* category = settings->categories.find(service->getName()))
            service->applyLogSettings(settings->cacheSizeKB, settings->fileSizeKB, settings->levelOf(category->name),
                                      category->logNumber);
    if (const auto* failures = settings->categories.find("outmailfail"))
        services_.outMail.applyFailureLogSettings(settings->cacheSizeKB, settings->fileSizeKB,
                                                  settings->levelOf(failures->name), failures->logNumber);
}

void MailServer::recordLogNumbers() {
    LoggingSettings settings = *logging_.get();
    const auto record = [&](std::string_view name, unsigned number) {
        if (auto* category = settings.categories.find(name)) category->logNumber = number;
    };
    record("accounts", accounts_.getLogFileNumber());
    record("mailsystem", log_.getFileNumber());
    record("outmailfail", services_.outMail.getFailureLogFileNumber());
    for (const auto& service : services_.all()) record(service->getName(), service->getLogFileNumber());
    logging_.set(std::move(settings));
}

// --- What administrators see ---

bool MailServer::checkAdminLogin(std::string_view user, std::string_view password) const {
    const auto general = general_.get();
    const bool allowed = !user.empty() && !password.empty() && equalsNoCase(user, general->adminUser) &&
                         equalSecrets(password, general->adminPass.text);
    log().forUser("administrator").logResult("Admin Login", user, allowed);  // who guesses has his share, and no more
    return allowed;
}

std::string MailServer::statusText() const {
    if (!isInitialised()) return "Offline.";
    Service::Traffic sum;
    for (const auto& service : services_.all()) {
        if (!service->hasTraffic()) continue;
        const auto traffic = service->getTraffic();
        sum.kbIn += traffic.kbIn;
        sum.kbOut += traffic.kbOut;
        sum.connections += traffic.connections;
    }
    return formatDurationSince(startTime_, DateTime::now()) + " - " + sum.text() + ".";
}

void MailServer::describeSettings(FileAccessTxt& report) const {
    const auto writeLines = [&](const std::vector<std::string>& lines) {
        for (const auto& line : lines) (void)report.writeLine(line);
        (void)report.write("\r\n\r\n");
    };
    const auto writePart = [&](std::string_view title, std::vector<std::string> lines) {
        lines.insert(lines.begin(), {std::string(title), std::string(title.size(), '*'), {}});
        writeLines(lines);
    };
    writePart("General", general_.get()->describe());
    writePart("Logging", logging_.get()->describe());
    accounts_.writeStatistics(report);
    writeLines({});
    for (const auto& service : services_.all())
        if (service->hasSettings()) writeLines(service->describeSettings());
}

}  // namespace ovx
