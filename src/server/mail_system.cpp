#include "server/mail_system.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {
using std::chrono::hours, std::chrono::milliseconds, std::chrono::minutes, std::chrono::seconds;

constexpr unsigned mostStartDelaySecs = 300;

milliseconds reloadPeriod(const MailServerSettings& settings) {
    return minutes(std::clamp(settings.autoReloadAndInitTimeMins, 1u, 120u));
}
milliseconds compilePeriod(const LDAPSettings& settings) {
    return minutes(std::max(settings.autoCompileIntervalMins, 1));
}
milliseconds cleanUpPeriod(const LoggingSettings& settings) {
    return minutes(std::max(settings.autoCleanupLogsTimeMins, 1u));
}

}  // namespace

class MailSystem::Heartbeat : public SingleThreadByPool {
public:
    Heartbeat(ThreadPool& pool, MailSystem& system) : SingleThreadByPool(pool), system_(system) {}

private:
    void run() override {
        const platform::WakeUp& request = system_.control_.posted();
        for (unsigned halfSeconds = 0; !shouldStop(); ++halfSeconds) {
            if (halfSeconds % 2 == 0 || request.isSet()) system_.tick();
            system_.refreshStatus();
            platform::waitForAny({&stopSignal(), &request}, milliseconds(500));
        }
    }
    MailSystem& system_;
};

MailSystem::MailSystem(ThreadPool& pool, const RemoteAdminFactory& remoteAdmin, std::function<void(MailSystem&)> onBeat)
    : server_(pool), onBeat_(std::move(onBeat)) {
    if (remoteAdmin) server_.setRemoteAdmin(remoteAdmin(*this));
    heartbeat_ = makePoolJob<Heartbeat>(pool, *this);
    isBeating_ = heartbeat_->start();
}
MailSystem::~MailSystem() { shutDown(); }

void MailSystem::shutDown() {
    if (!std::exchange(isBeating_, false)) return;
    auto* toolOwner = dynamic_cast<ToolOwner*>(server_.getRemoteAdmin());
    if (toolOwner) toolOwner->requestToolsStop();
    heartbeat_->stop(hours(1));
    server_.getLDAPCompileJob().stop(seconds(20));
    savePasswords();
    saveAll(MailServer::Save::onlyMissing);
    saveAntiHammering();
    isEnding_ = true;
    answerRequests();
    deinit();
    if (toolOwner) toolOwner->stopTools();
    savePasswords();  // somebody may have changed his until the services had stopped
}

// --- What is asked for ---

// Adds what was found to the caller's errors, after a line for each in the log.
bool MailSystem::report(std::string_view action, const Errors& found, Errors& all) const {
    for (const MessageId error : found) server_.log().logError(action, {}, error);
    if (found.empty()) server_.log().logResult(action, {}, true);
    all.insert(all.end(), found.begin(), found.end());
    return found.empty();
}

void MailSystem::waitForMachine(const platform::WakeUp& stop) {
    Errors toldWhenLoaded;
    (void)server_.loadOwnSettings(toldWhenLoaded);
    const unsigned delay =
        std::min(server_.getSettings<MailServerSettings>()->serviceStartDelaySecs, mostStartDelaySecs);
    if (delay > 0 && !stop.wait(seconds(delay)))
        server_.log().logResult("NT Service Start Delay", uintToString(delay) + " seconds.", true);
}

bool MailSystem::loadSettings(Errors& errors) {
    Errors found;
    loaded_ = server_.load(found);
    return report("Load", found, errors);
}

bool MailSystem::initServer(Errors& errors) {
    Errors found;
    if (isBeating_) {
        const bool ranBefore = server_.isInitialised();
        server_.init(found);
        startSchedule(ranBefore);
        server_.initRemoteAdmin(found);
    } else {
        found.push_back(MessageId::notEnoughResources);
    }
    refreshStatus();
    return report("Init", found, errors);
}
void MailSystem::startSchedule(bool ranBefore) {
    // A file that could not be read is soon tried again: mail may be waiting for it.
    const milliseconds reload = loaded_ ? reloadPeriod(*server_.getSettings<MailServerSettings>()) : minutes(1);
    const auto compile = compilePeriod(*server_.getSettings<LDAPSettings>());
    const auto cleanUp = cleanUpPeriod(*server_.getSettings<LoggingSettings>());
    std::scoped_lock hold(lock_);
    if (!ranBefore) schedule_ = {.cleanUpLogs = TimedEvent(cleanUp)};
    schedule_.reload = TimedEvent(reload);
    schedule_.compileLDAP = TimedEvent(compile);
}

void MailSystem::deinit() {
    server_.deinit();
    refreshStatus();
}
bool MailSystem::isInitialised() const {
    const Service* remoteAdmin = server_.getRemoteAdmin();
    return server_.isInitialised() || (remoteAdmin && remoteAdmin->isInitialised());
}

bool MailSystem::save(Errors& errors) {
    Errors found;
    server_.save(found);
    return report("Save", found, errors);
}

bool MailSystem::writeSetupReport(std::string_view path) const {
    constexpr std::string_view introduction =
        "This report is intended only to provide a minimal outline of the email servers settings. Therefore, most of "
        "the settings are not shown.";
    const std::string title = "* " + std::string(productName) + " Setup Report *", line(title.size(), '*');
    FileAccessTxt report;
    if (!report.open(path, FileOpen::createEmpty)) return false;
    for (const std::string_view text :
         std::initializer_list<std::string_view>{line, title, line, "", introduction, "", ""})
        (void)report.writeLine(text);
    server_.describeSettings(report);
    return report.close();
}

// --- What is due ---

bool MailSystem::mayChange() const { return server_.isInitialised() && !server_.isSettingsEditing() && !isEnding_; }

void MailSystem::tick() {
    if (mayChange()) doWhatIsDue();
    Accounts& accounts = server_.getAccounts();
    // Whoever edits accounts saves the passwords with them.
    if (accounts.hasChangedPasswords() && !accounts.isEditLockHeld() && passwordRetry_.isExpired()) savePasswords();
    accounts.closeIdleAccounts();
    for (const auto& service : server_.services().all()) service->onTick();
    for (const MailLoopEvent& loop : server_.services().sorter.takeLoopEvents())
        server_.log().logError("Email Loop/Bounce Found", loop.details, loop.code);
    answerRequests();
    if (onBeat_) onBeat_(*this);
}

void MailSystem::doWhatIsDue() {
    const auto general = server_.getSettings<MailServerSettings>();
    const auto logging = server_.getSettings<LoggingSettings>();
    const auto isDue = [&](TimedEvent& event, milliseconds next) {
        std::scoped_lock hold(lock_);
        if (!event.isExpired()) return false;
        event = TimedEvent(next);
        return true;
    };
    if (isDue(schedule_.saveAntiHammering, hours(1))) saveAntiHammering();
    if (isDue(schedule_.cleanUpLogs, cleanUpPeriod(*logging)))
        server_.log().deleteOldLogFiles(logging->useAutoDeleteAfterDays, logging->autoDeleteAfterDays,
                                        server_.getBaseFolder() + "logs\\");
    const bool compiles = isDue(schedule_.compileLDAP, compilePeriod(*server_.getSettings<LDAPSettings>()));
    if (isDue(schedule_.reload, reloadPeriod(*general)) || compiles) loadAndInit();
    if (compiles) compileDirectories();
    if (accountsRetry_.isExpired() && server_.getAccounts().lacksSomething()) loadMissingAccounts();
    if (isDue(schedule_.save, hours(2)) && loaded_) saveAll(MailServer::Save::all);
}

void MailSystem::loadAndInit() {
    Errors loading, starting, told;
    loaded_ = server_.load(loading);
    if (!loaded_) startSchedule(true);
    report("Auto Load", loading, told);
    server_.initAgain(starting);
    server_.initRemoteAdmin(starting);
    report("Auto Re-Init", starting, told);
}

// A compile that takes longer than the period is left to finish.
void MailSystem::compileDirectories() {
    const auto settings = server_.getSettings<LDAPSettings>();
    LDAPToolCompile& job = server_.getLDAPCompileJob();
    if (settings->useAutoCompile && !job.isRunning()) (void)job.startAll(*settings);
}

// Mail and logins wait for them. Why they do stands in the log since the first try.
void MailSystem::loadMissingAccounts() {
    Errors found, told;
    server_.loadAccountsAgain(found);
    if (!server_.getAccounts().lacksSomething()) report("Auto Load", found, told);
    accountsRetry_.set();
}

void MailSystem::saveAll(MailServer::Save which) {
    Errors found, told;
    server_.save(found, which);
    report("Auto Save", found, told);
}

void MailSystem::savePasswords() {
    Accounts& accounts = server_.getAccounts();
    if (!accounts.hasChangedPasswords()) return;
    Errors found, told;
    (void)accounts.saveChangedPasswords(found);
    report("Auto Save Passwords", found, told);
    if (accounts.hasChangedPasswords()) passwordRetry_.set();
}

void MailSystem::saveAntiHammering() {
    if (const platform::Done saved = server_.getContext().antiHammering.saveIfChanged(); !saved)
        server_.log().logResult("Anti-Hammering Persistence", "Could not save the blocked IPs.", saved);
}

void MailSystem::answerRequests() {
    while (const auto request = control_.takeNext()) {
        if (!mayChange()) {
            control_.complete(*request, {false, {MessageId::settingsEditedByAnotherAdministrator}});
            continue;
        }
        Errors found, told;
        server_.initAgain(found);
        startSchedule(true);
        // Remote administration that was switched off closes its connections, and on one of them somebody waits for
        // this answer.
        const Service* remoteAdmin = server_.getRemoteAdmin();
        const bool answerFirst = remoteAdmin && !remoteAdmin->isEnabled();
        if (!answerFirst) server_.initRemoteAdmin(found);
        const bool succeeded = report("Init", found, told);
        refreshStatus();  // whoever asked looks at it next
        control_.complete(*request, {succeeded, found});
        if (answerFirst) server_.initRemoteAdmin(found);
    }
}

void MailSystem::refreshStatus() {
    const ServiceTable& all = server_.services();
    const Service* remoteAdmin = server_.getRemoteAdmin();
    status_.setAll({.summary = server_.statusText(),
                    .smtp = all.smtp.statusText(),
                    .pop3 = all.pop3.statusText(),
                    .imap4 = all.imap4.statusText(),
                    .webMail = all.webMail.statusText(),
                    .ldap = all.ldap.statusText(),
                    .outMail = all.outMail.statusText(),
                    .pop3Retr = all.pop3Retr.statusText(),
                    .remoteAdmin = remoteAdmin ? remoteAdmin->statusText() : "Offline."});
}

}  // namespace ovx
