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

}  // namespace

void AntiSpamStores::applySettings(const SPAMSettings& settings) {
    bayes.setParameters({.expireDays = settings.bayesTokenExpireTime});
    greyList.setTimes(settings.greyListTempFailTimeMins, settings.greyListTempAllowTimeMins,
                      settings.greyListLifeTimeDays);
}

// What was set aside for a restore, unless there is a new one.
platform::Done AntiSpamStores::putBack(std::string_view file) const {
    platform::Done done = platform::moveFile(asideOf(file), file);
    if (done.cause().isTaken()) done = platform::removeFile(asideOf(file));
    if (done || done.isAbsent()) return {};
    log_.logResult("Put Database Back", asideOf(file), done);
    return done;
}

Status AntiSpamStores::loadBayes(const platform::WakeUp& stop, std::chrono::milliseconds pause) {
    constexpr std::string_view action = "Load Bayesian Database";
    constexpr MessageId error = MessageId::bayesianDatabaseNotLoaded;
    platform::Done loaded = bayes.load();
    if (!loaded) {
        log_.logError(action, "", statusOf(loaded, error));
        if (stop.wait(pause)) return statusOf(loaded, error);
        loaded = bayes.load();
    }
    if (loaded.cause() != platform::Cause::malformed())
        return logLoad(action, "Tokens", bayes.getTokenCount(), loaded, error);

    log_.logError(action, "Attempting database reset.", error);
    // Somebody may still save what is in it.
    loaded = platform::renameOver(bayesPath, std::string(bayesPath) + "." + DateTime::now().toText() + ".damaged");
    if (loaded) loaded = bayes.load();
    if (loaded) return logLoad(action, "Tokens", bayes.getTokenCount(), loaded, error);
    log_.logError(action, "Reset failed.", statusOf(loaded, error));
    return statusOf(loaded, error);
}

Status AntiSpamStores::load(const SMTPSettings& settings, const platform::WakeUp& stop,
                            std::chrono::milliseconds pause) {
    const Use use(settings);
    // The server may have ended in the middle of a restore. A database that is still aside is not an empty one.
    const platform::Done bayesBack = putBack(bayesPath), greyListBack = putBack(greyListPath),
                         spamTrapBack = putBack(settings.spam.spamTrapFilePath);
    Status status;
    if (use.bayes && !bayes.isLoaded())
        status = bayesBack ? loadBayes(stop, pause) : statusOf(bayesBack, MessageId::bayesianDatabaseNotLoaded);
    if (status && use.greyList && !greyList.isLoaded())
        status = greyListBack ? loadGreyList("Load") : statusOf(greyListBack, MessageId::greyListDatabaseNotLoaded);
    if (status && use.spamTrap && !spamTrap.isLoaded())
        status = spamTrapBack ? loadSpamTrap("Load", settings)
                              : statusOf(spamTrapBack, MessageId::spamTrapDatabaseNotLoaded);
    return status;
}

Status AntiSpamStores::loadGreyList(std::string_view verb) {
    const std::string action = std::string(verb) + " Grey Listing Database";
    const platform::Done loaded = greyList.load();
    return logLoad(action, "Records", greyList.recordCount(), loaded, MessageId::greyListDatabaseNotLoaded);
}
Status AntiSpamStores::loadSpamTrap(std::string_view verb, const SMTPSettings& settings) {
    const std::string action = std::string(verb) + " SPAM Trap Database";
    const platform::Done loaded = spamTrap.load(settings.spam.spamTrapFilePath);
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

void AntiSpamStores::putFilesBack() {
    for (const std::string& file : std::exchange(filesSetAside_, {})) (void)putBack(file);
}
void AntiSpamStores::reloadAll(const SMTPSettings& settings) {
    // One that is still aside stays unloaded, or an empty one would be saved in its place.
    const auto isBack = [](std::string_view file) { return platform::fileIsAbsent(asideOf(file)); };
    bayes.clear();
    if (isBack(bayesPath)) {
        const platform::Done loaded = bayes.load();
        (void)logLoad("Reload Bayesian Database", "Tokens", bayes.getTokenCount(), loaded,
                      MessageId::bayesianDatabaseNotLoaded);
    }
    if (isBack(greyListPath)) (void)loadGreyList("Reload");
    if (isBack(settings.spam.spamTrapFilePath)) (void)loadSpamTrap("Reload", settings);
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

Status AntiSpamStores::logLoad(std::string_view action, std::string_view what, std::size_t count, platform::Done loaded,
                               MessageId error) const {
    if (loaded) {
        log_.logResult(action, counted(what, count), true);
        return {};
    }
    log_.logError(action, "", statusOf(loaded, error));
    return statusOf(loaded, error);
}

bool AntiSpamStores::logSave(std::string_view action, std::string_view what, std::size_t count,
                             SaveOutcome outcome) const {
    if (!outcome) log_.logResult(action, outcome.cause().text(), false);
    if (outcome == Saved::written) log_.logResult(action, counted(what, count), true);
    return bool(outcome);
}

}  // namespace ovx
