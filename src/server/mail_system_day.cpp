#include <algorithm>

#include "platform/system.h"
#include "server/mail_system.h"
namespace ovx {

// The engine's day: each task with its period, its condition and what it does. The periods begin when the server is
// initialised.
TaskTable MailSystem::makeDay() {
    using std::chrono::hours, std::chrono::minutes, std::chrono::seconds;
    using Time = TaskTable::Time;
    const auto every = [](Time period) { return [period] { return period; }; };
    const auto compilePeriod = [this]() -> Time {
        return minutes(std::max(server_.getSettings<LDAPSettings>()->autoCompileIntervalMins, 1));
    };
    // The directories are compiled from what has just been read.
    const auto reloadPeriod = [this, compilePeriod]() -> Time {
        const unsigned chosen = server_.getSettings<MailServerSettings>()->autoReloadAndInitTimeMins;
        return std::min<Time>(minutes(std::clamp(chosen, 1u, 120u)), compilePeriod());
    };
    const auto cleanUpPeriod = [this]() -> Time {
        return minutes(std::max(server_.getSettings<LoggingSettings>()->autoCleanupLogsTimeMins, 1u));
    };

    const auto always = [] { return true; };
    const auto mayChange = [this] { return this->mayChange(); };
    // A port that was taken is no matter of who edits settings, and a save puts no more than a difference into a file.
    const auto isAtWork = [this] { return server_.isInitialised() && !isEnding_; };
    const auto maySave = [this] { return this->mayChange() && server_.isLoaded(); };  // nothing half-read
    const auto compiles = [this] { return this->mayChange() && server_.getSettings<LDAPSettings>()->useAutoCompile; };
    const auto keepHouse = [this] {
        server_.getAccounts().closeIdleAccounts();
        for (const auto& service : server_.services().all()) {
            service->onTick();
            service->tellWhatLogLeftOut();
        }
        server_.log().tellWhatWasLeftOut();
        for (const MailLoopEvent& loop : server_.services().sorter.takeLoopEvents())
            server_.log().logError("Email Loop/Bounce Found", loop.details, loop.code);
    };

    return TaskTable({
        {every(hours(1)), mayChange, [this] { saveAntiHammering(); }},
        {cleanUpPeriod, mayChange, [this] { deleteOldLogs(); }},
        {reloadPeriod, mayChange,
         [this] {
             Errors told;
             reload(told);
         }},
        {compilePeriod, compiles, [this] { compileDirectories(); }},
        {every(seconds(1)), mayChange, [this] { makeMissingFolders(); }},
        {every(seconds(1)), isAtWork, [this] { tryFailedAgain(); }},
        {every(minutes(1)), mayChange, [this] { server_.checkCertificates(); }},
        {every(seconds(10)), always, [] { platform::giveBackFreeMemoryIfMuch(); }},
        {every(hours(2)), maySave, [this] { saveAll(MailServer::Save::all); }},
        {every(minutes(1)), always, [this] { savePasswords(); }},
        {every(seconds(0)), always, keepHouse},
    });
}

void MailSystem::deleteOldLogs() {
    const auto logging = server_.getSettings<LoggingSettings>();
    server_.log().deleteOldLogFiles(logging->useAutoDeleteAfterDays, logging->autoDeleteAfterDays,
                                    server_.getBaseFolder() + "logs\\");
}

// Somebody may have removed one.
void MailSystem::makeMissingFolders() {
    if (server_.makeMissingFolders()) server_.log().logResult("Create Server Directories", {}, true);
}

void MailSystem::reload(Errors& errors) {
    Errors found;
    server_.load(found);
    // What somebody has removed must not be missing after a crash.
    if (server_.isLoaded()) (void)server_.save(found, MailServer::Save::onlyMissing);
    report("Auto Load", found, errors);
    initAgain(errors);
}
void MailSystem::initAgain(Errors& errors) {
    Errors found;
    server_.initAgain(found);
    server_.initRemoteAdmin(found);
    report("Auto Re-Init", found, errors);
}

void MailSystem::tryFailedAgain() {
    Errors told;
    if (server_.loadFailedAgain()) initAgain(told);
    server_.initFailedAgain();
}

// A compile that takes longer than the period is left to finish.
void MailSystem::compileDirectories() {
    LDAPToolCompile& job = server_.getLDAPCompileJob();
    if (!job.isRunning()) (void)job.startAll(*server_.getSettings<LDAPSettings>());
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
}

void MailSystem::saveAntiHammering() {
    if (const platform::Done saved = server_.getContext().antiHammering.saveIfChanged(); !saved)
        server_.log().logResult("Anti-Hammering Persistence", "Could not save the blocked IPs.", saved);
}

}  // namespace ovx
