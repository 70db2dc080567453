#include "smtp/antispam/anti_spam_stores.h"

#include <array>
#include <utility>

#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {

std::string counted(std::string_view what, std::size_t count) { return std::string(what) + "=" + uintToString(count); }

std::string actionName(AntiSpamStores::Origin origin, std::string_view action) {
    return (origin == AntiSpamStores::Origin::automatic ? "Auto-" : "") + std::string(action);
}

std::string asideOf(std::string_view file) { return std::string(file) + ".aside"; }
// Unless there is a new one.
void putBack(std::string_view file) {
    if (!platform::moveFile(asideOf(file), file)) (void)platform::removeFile(asideOf(file));
}

}  // namespace

void AntiSpamStores::applySettings(const SPAMSettings& settings) {
    bayes.setParameters({.expireDays = settings.bayesTokenExpireTime});
    greyList.setTimes(settings.greyListTempFailTimeMins, settings.greyListTempAllowTimeMins,
                      settings.greyListLifeTimeDays);
}

bool AntiSpamStores::loadBayes(const platform::WakeUp& stop, std::chrono::milliseconds pause) {
    constexpr std::string_view action = "Load Bayesian Database";
    constexpr MessageId error = MessageId::bayesianDatabaseNotLoaded;
    bool loaded = bayes.load();
    if (!loaded) {
        log_.logError(action, "", error);
        if (stop.wait(pause)) return false;
        loaded = bayes.load();
    }
    if (!loaded) {
        log_.logError(action, "Attempting database reset.", error);
        // Somebody may still save what is in it.
        const std::string aside = std::string(bayesPath) + "." + DateTime::now().toText() + ".damaged";
        if (platform::renameOver(bayesPath, aside)) loaded = bayes.load();
        if (!loaded) log_.logError(action, "Reset failed.", error);
    }
    if (loaded) log_.logResult(action, counted("Tokens", bayes.getTokenCount()), true);
    return loaded;
}

Status AntiSpamStores::load(const SMTPSettings& settings, const platform::WakeUp& stop,
                            std::chrono::milliseconds pause) {
    const Use use(settings);
    // The server may have ended in the middle of a restore.
    for (const std::string_view file : {bayesPath, greyListPath, std::string_view(settings.spam.spamTrapFilePath)})
        if (platform::fileExists(asideOf(file))) putBack(file);
    if (use.bayes && !bayes.isLoaded() && !loadBayes(stop, pause)) return MessageId::bayesianDatabaseNotLoaded;
    if (use.greyList && !greyList.isLoaded())
        if (const Status status = loadGreyList("Load"); !status) return status;
    if (use.spamTrap && !spamTrap.isLoaded())
        if (const Status status = loadSpamTrap("Load", settings); !status) return status;
    return {};
}

Status AntiSpamStores::loadGreyList(std::string_view verb) {
    const std::string action = std::string(verb) + " Grey Listing Database";
    const bool loaded = greyList.load();
    return logLoad(action, "Records", greyList.recordCount(), loaded, MessageId::greyListDatabaseNotLoaded);
}
Status AntiSpamStores::loadSpamTrap(std::string_view verb, const SMTPSettings& settings) {
    const std::string action = std::string(verb) + " SPAM Trap Database";
    const bool loaded = spamTrap.load(settings.spam.spamTrapFilePath);
    return logLoad(action, "Records", spamTrap.recordCount(), loaded, MessageId::spamTrapDatabaseNotLoaded);
}

// One that could not be saved stays as it is, for another try.
void AntiSpamStores::unload(const SMTPSettings& settings) {
    if (saveBayes(Origin::manual)) bayes.clear();
    if (saveGreyList(Origin::manual)) greyList.clear();
    if (saveSpamTrap(Origin::manual, settings)) spamTrap.clear();
}

void AntiSpamStores::setAside(const SMTPSettings& settings) {
    unload(settings);
    for (const std::string_view file : {bayesPath, greyListPath, std::string_view(settings.spam.spamTrapFilePath)})
        if (platform::renameOver(file, asideOf(file))) filesSetAside_.emplace_back(file);
}

void AntiSpamStores::reloadAll(const SMTPSettings& settings) {
    for (const std::string& file : std::exchange(filesSetAside_, {})) putBack(file);
    bayes.clear();
    const bool loaded = bayes.load();
    (void)logLoad("Reload Bayesian Database", "Tokens", bayes.getTokenCount(), loaded,
                  MessageId::bayesianDatabaseNotLoaded);
    (void)loadGreyList("Reload");
    (void)loadSpamTrap("Reload", settings);
}

bool AntiSpamStores::saveBayes(Origin origin) {
    const SaveOutcome outcome = bayes.save();
    return logSave(actionName(origin, "Save Bayesian Database"), "Tokens", bayes.getTokenCount(), outcome);
}
bool AntiSpamStores::saveGreyList(Origin origin) {
    const SaveOutcome outcome = greyList.save();
    return logSave(actionName(origin, "Save Grey Listing Database"), "Records", greyList.recordCount(), outcome);
}
bool AntiSpamStores::saveSpamTrap(Origin origin, const SMTPSettings& settings) {
    const SaveOutcome outcome = spamTrap.save(settings.spam.spamTrapFilePath);
    return logSave(actionName(origin, "Save SPAM Trap Database"), "Records", spamTrap.recordCount(), outcome);
}

bool AntiSpamStores::expireBayes(Origin origin) {
    const std::size_t removed = bayes.expireTokens();
    log_.logResult(actionName(origin, "Remove Expired Tokens"), "Removed " + uintToString(removed) + " old tokens.",
                   true);
    return removed > 0;
}
void AntiSpamStores::expireGreyList(Origin origin) {
    const std::size_t removed = greyList.removeExpired();
    log_.logResult(actionName(origin, "Remove Expired Records"), "Removed " + uintToString(removed) + " old records.",
                   true);
    if (removed > 0) saveGreyList(origin);
}

Status AntiSpamStores::logLoad(std::string_view action, std::string_view what, std::size_t count, bool loaded,
                               MessageId error) const {
    if (loaded) {
        log_.logResult(action, counted(what, count), true);
        return {};
    }
    log_.logError(action, "", error);
    return error;
}

bool AntiSpamStores::logSave(std::string_view action, std::string_view what, std::size_t count,
                             SaveOutcome outcome) const {
    if (outcome == SaveOutcome::failed) log_.logResult(action, "", false);
    if (outcome == SaveOutcome::written) log_.logResult(action, counted(what, count), true);
    return outcome != SaveOutcome::failed;
}

}  // namespace ovx
