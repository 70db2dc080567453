#include "smtp/antispam/anti_spam_stores.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {
namespace {

std::string actionName(AntiSpamStores::Origin origin, std::string_view action) {
    return (origin == AntiSpamStores::Origin::automatic ? "Auto-" : "") + std::string(action);
}
std::string asideOf(std::string_view file) { return std::string(file) + ".aside"; }

// What was set aside for a restore, unless there is a new one. The server may have ended in the middle of it, and a
// database that is still aside is not an empty one.
platform::Done putBack(std::string_view file) {
    platform::Done done = platform::moveFile(asideOf(file), file);
    if (done.cause().isTaken()) done = platform::removeFile(asideOf(file));
    return done.isAbsent() ? platform::Done() : done;
}

// What people read of each, in the order of their kinds.
struct Texts {
    std::string_view name, counted, check;
    MessageId notLoaded;
    std::string details(std::size_t count) const { return std::string(counted) + "=" + uintToString(count); }
};
constexpr Texts texts[] = {{"Bayesian Database", "Tokens", "The Bayesian filter", MessageId::bayesianDatabaseNotLoaded},
                           {"Grey Listing Database", "Records", "Grey listing", MessageId::greyListDatabaseNotLoaded},
                           {"SPAM Trap Database", "Records", "The SPAM trap", MessageId::spamTrapDatabaseNotLoaded}};

// Perhaps somebody copies it there this very moment.
bool isJustWritten(std::string_view path) {
    const auto time = platform::lastWriteTime(path);
    constexpr platform::FileTime writing = 10'000'000'000;  // 10 seconds
    return !time || std::abs(platform::now() - *time) < writing;
}

std::size_t countIn(const BayesianFilter& filter) { return filter.getTokenCount(); }
template <class List>
std::size_t countIn(const List& list) {
    return list.recordCount();
}

}  // namespace

void AntiSpamStores::applySettings(const SPAMSettings& settings) {
    bayes.setParameters({.expireDays = settings.bayesTokenExpireTime});
    greyList.setTimes(settings.greyListTempFailTimeMins, settings.greyListTempAllowTimeMins,
                      settings.greyListLifeTimeDays);
}

bool AntiSpamStores::load(const SMTPSettings& settings) {
    std::scoped_lock hold(loading_);
    return filesSetAside_ || loadOnes(Use(settings), settings, "Load ");
}
bool AntiSpamStores::loadOnes(const Use& use, const SMTPSettings& settings, std::string_view verb) {
    const std::string& trapPath = settings.spam.spamTrapFilePath;
    const bool areLoaded[] = {loadOne(Kind::bayes, use.bayes, bayes, bayesPath, verb),
                              loadOne(Kind::greyList, use.greyList, greyList, greyListPath, verb),
                              loadOne(Kind::spamTrap, use.spamTrap, spamTrap, trapPath, verb, trapPath)};
    return std::ranges::count(areLoaded, false) == 0;
}

template <class Store, class... Path>
bool AntiSpamStores::loadOne(Kind kind, bool isUsed, Store& store, std::string_view path, std::string_view verb,
                             const Path&... ownPath) {
    if (!isUsed || store.isLoaded()) {
        setTrouble(kind, "");
        return true;
    }
    const Texts& text = texts[std::size_t(kind)];
    const std::string action = std::string(verb).append(text.name);
    platform::Done loaded = putBack(path);
    if (loaded) loaded = store.load(ownPath...);
    if (loaded) {
        setTrouble(kind, "");
        log_.logResult(action, text.details(countIn(store)), true);
        return true;
    }
    const std::string trouble = std::string(text.check) + " is off, since " + std::string(getFileNamePart(path)) +
                                " cannot be read: " + loaded.cause().text() + ".";
    if (setTrouble(kind, trouble) != trouble)  // the log tells it once, though it may last for days
        log_.logError(action, path, statusOf(loaded, text.notLoaded));
    if (loaded.cause() != platform::Cause::malformed() || isJustWritten(path)) return false;
    log_.logError(action, "Attempting database reset.", text.notLoaded);
    // Somebody may still save what is in it.
    const std::string damaged = std::string(path) + "." + DateTime::now().toText() + ".damaged";
    return platform::renameOver(path, damaged) && loadOne(kind, isUsed, store, path, verb, ownPath...);
}

std::string AntiSpamStores::setTrouble(Kind kind, std::string text) {
    std::scoped_lock hold(lock_);
    return std::exchange(troubles_[std::size_t(kind)], std::move(text));
}
std::string AntiSpamStores::troubleText(Kind kind) const {
    std::scoped_lock hold(lock_);
    return troubles_[std::size_t(kind)];
}

// One that could not be saved stays as it is, for another try.
void AntiSpamStores::unload(const SMTPSettings& settings) {
    if (saveBayes(Origin::manual)) bayes.clear();
    if (saveGreyList(Origin::manual)) greyList.clear();
    if (saveSpamTrap(Origin::manual, settings)) spamTrap.clear();
    std::scoped_lock hold(lock_);
    troubles_ = {};
}

void AntiSpamStores::setAside(const SMTPSettings& settings) {
    std::scoped_lock hold(loading_);
    unload(settings);
    filesSetAside_.emplace();
    for (const std::string_view file : {bayesPath, greyListPath, std::string_view(settings.spam.spamTrapFilePath)})
        if (platform::renameOver(file, asideOf(file))) filesSetAside_->emplace_back(file);
}

void AntiSpamStores::putFilesBack() {
    std::scoped_lock hold(loading_);
    if (filesSetAside_)
        for (const std::string& file : *filesSetAside_) (void)putBack(file);
    filesSetAside_.reset();
}
void AntiSpamStores::reloadAll(const SMTPSettings& settings) {
    std::scoped_lock hold(loading_);
    bayes.clear();
    greyList.clear();
    spamTrap.clear();
    Use all(settings);
    all.bayes = all.greyList = all.spamTrap = true;
    (void)loadOnes(all, settings, "Reload ");
}

bool AntiSpamStores::saveBayes(Origin origin) {
    const SaveOutcome outcome = bayes.save();
    return logSave(Kind::bayes, origin, bayes.getTokenCount(), outcome);
}
bool AntiSpamStores::saveGreyList(Origin origin) {
    const SaveOutcome outcome = greyList.save();
    return logSave(Kind::greyList, origin, greyList.recordCount(), outcome);
}
bool AntiSpamStores::saveSpamTrap(Origin origin, const SMTPSettings& settings) {
    const SaveOutcome outcome = spamTrap.save(settings.spam.spamTrapFilePath);
    return logSave(Kind::spamTrap, origin, spamTrap.recordCount(), outcome);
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

bool AntiSpamStores::logSave(Kind kind, Origin origin, std::size_t count, SaveOutcome outcome) const {
    const std::string action = actionName(origin, "Save " + std::string(texts[std::size_t(kind)].name));
    if (!outcome) log_.logResult(action, outcome.cause().text(), false);
    if (outcome == Saved::written) log_.logResult(action, texts[std::size_t(kind)].details(count), true);
    return bool(outcome);
}

}  // namespace ovx
