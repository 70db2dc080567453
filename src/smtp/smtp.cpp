#include "smtp/smtp.h"

#include "core/text/strings.h"
#include "message/spam_findings.h"
#include "service/mail_send_usage.h"
#include "smtp/antispam/bayes_learning.h"
#include "smtp/antispam/smtp_maintenance.h"
namespace ovx {
namespace {

constexpr std::chrono::minutes longestWork{1};  // of the maintenance job until it answers a stop: one big save

AntiHammerLimits blockFor(unsigned minutes, unsigned afterFailures = 1) {
    return {.maxFailedAttempts = afterFailures, .storeSeconds = minutes * 60, .blockSeconds = minutes * 60};
}

}  // namespace

SMTP::SMTP(GenSystems& systems, MessageIntake& intake, RecipientInquiry& inquiry)
    : WithSettings({"smtp", "SMTP", MessageId::smtpSettingsNotLoaded, MessageId::smtpSettingsNotSaved}, systems,
                   MessageId::smtpPortNotOpened),
      shared_{{AntiHammer(systems.dns, {}), AntiHammer(systems.dns, {}), AntiHammer(systems.dns, {}),
               AntiSpamStores(log())},
              intake,
              inquiry,
              POPBeforeSMTP(settings())},
      maintenance_(makePoolJob<SMTPMaintenance>(systems, settings(), shared_.stores, log())) {
    const auto wake = [&all = systems.connections](const IPAddress& address) { all.wake(address); };
    shared_.hostNames.setOnBlocked(wake);  // its other connections end too
    shared_.blackLists.setOnBlocked(wake);
    applyGuardLimits();
}

SMTP::~SMTP() { SMTP::deinit(); }

void SMTP::applyGuardLimits() {
    const auto now = settings().get();
    const SPAMSettings& spam = now->spam;
    shared_.tarpitting.applySettings(blockFor(spam.tarpittingBlockTimeMins, spam.tarpittingTriggerCount));
    shared_.hostNames.applySettings(blockFor(spam.hostBlockTimeMins));
    shared_.blackLists.applySettings(blockFor(spam.spamRBLBlockTimeMins));
}

Status SMTP::init() {
    const auto now = settings().get();
    shared_.stores.applySettings(now->spam);
    (void)shared_.stores.load(*now);  // the maintenance job tries again

    Status status = ServiceListening::init();
    if (!AntiSpamStores::Use(*now).any()) {
        maintenance_->stop(longestWork);
        shared_.stores.unload(*now);
    } else if ((status || isInitialised()) && !maintenance_->ensureRunning()) {
        status = MessageId::notEnoughResources;
    }
    if (!status && !isInitialised()) {  // else some ports are open, and need all of this
        maintenance_->stop(longestWork);
        shared_.stores.unload(*now);
    }
    return status;
}

void SMTP::requestStop() {
    maintenance_->requestStop();
    ServiceListening::requestStop();
}

void SMTP::deinit() {
    maintenance_->stop(longestWork);
    ServiceListening::deinit();
    shared_.stores.unload(*settings().get());
}

void SMTP::settingsChanged() {
    ServiceListening::settingsChanged();
    applyGuardLimits();
    maintenance_->settingsChanged();
    systems().sendUsage.applySettings(settings().get()->getSendLimits());
}

void SMTP::registerPOPBeforeSMTP(const IPAddress& client, const SaslLogin& login) {
    shared_.popBeforeSMTP.add(client, login);
}

// --- The Bayesian filter

void SMTP::setJunkFolder(std::function<std::string()> find) { maintenance_->setJunkFolder(std::move(find)); }
Status SMTP::canQueueBayesAction() const { return maintenance_->canQueue(); }
Result<SMTP::BayesRequest> SMTP::queueBayesAction(const BayesLearnSource& source,
                                                  std::shared_ptr<BayesFailures> failures) {
    return maintenance_->queue(source, std::move(failures));
}
void SMTP::cancelBayesAction(BayesRequest request) { maintenance_->cancel(request); }
bool SMTP::isBayesianBusy() const { return maintenance_->isBusy(); }

std::optional<std::string> SMTP::currentActionText() const {
    const std::string action = maintenance_->actionText();
    if (action.empty()) return {};
    return action;
}

std::string SMTP::statusText() const {
    std::string text = ServiceListening::statusText();
    using Kind = AntiSpamStores::Kind;
    for (const Kind kind : {Kind::bayes, Kind::greyList, Kind::spamTrap})
        if (const std::string trouble = shared_.stores.troubleText(kind); !trouble.empty()) text += " " + trouble;
    return text;
}

std::string SMTP::bayesStatusText() const {
    if (const auto action = currentActionText()) return *action;
    const auto now = settings().get();
    const BayesianFilter& filter = shared_.stores.bayes;
    if (!filter.isLoaded()) {
        if (now->spam.useBayes && !now->enabled) return "Not Loaded (SMTP Not Enabled)";
        if (now->spam.useBayes && !isInitialised()) return "Not Loaded (SMTP Not Initialised)";
        const std::string trouble = shared_.stores.troubleText(AntiSpamStores::Kind::bayes);
        return "Not Loaded" + (trouble.empty() ? "" : ". " + trouble);
    }
    const auto [tokens, spam, good] = filter.getStatus();
    std::string learned = uintToString(spam) + " SPAM and " + uintToString(good) + " non-SPAM.";
    constexpr unsigned least = BayesianFilter::minimumLearned;
    const bool canScore = spam >= least && good >= least;
    if (!canScore) learned += " Learning required, minimum " + uintToString(least) + " of each.";
    const std::string size = uintToString(tokens) + " tokens - ";
    if (tokens < now->spam.bayesMaxTokens) return canScore ? size + learned : learned;
    return size + "Database full! Increase maximum tokens or reduce expire time." + (canScore ? "" : " " + learned);
}

BayesianCheck SMTP::checkBayesian(const EmailAddress& sender, Email& mail) {
    const auto now = settings().get();
    const SPAMSettings& spam = now->spam;
    BayesianFilter& filter = shared_.stores.bayes;
    BayesianCheck check;
    if (!filter.isLoaded() || !spam.useSpam || !spam.useBayes) {
        check.text = "Bayesian filter disabled.";
        return check;
    }
    const auto score = filter.score(mail.getReader());
    if (!score) {
        check.text = score.failureText();
        return check;
    }
    check.checked = true;
    check.score = score.value;
    mail.setBayesianScore(float(score.value));

    check.detected = score.value >= spam.bayesSpamDetectedScore;
    if (!check.detected) return check;
    const SpamActions& actions = spam.bayesSpamDetectedActions;
    if (actions.refuse) {
        check.refuse = true;
        check.text = fillRefuseText(actions.refuseText, mail, sender);
    }
    if (actions.setSpamFlag) mail.setSpamFlag(true);
    if (actions.event.add) mail.addCustomEvent(actions.event.text);
    return check;
}

void SMTP::learnFrom(Email& mail) {
    const auto result = bayesLearnByScore(mail, shared_.stores.bayes, settings().get()->spam);
    if (result) log().logResult("Bayesian Auto-Learn (POP3 Retrievals)", result->details, result->isLearned);
}

// --- Restoring the server's files

void SMTP::suspendAntiSpamDatabases() {
    maintenance_->suspend();
    shared_.stores.setAside(*settings().get());
}

void SMTP::reloadAntiSpamDatabases() {
    shared_.stores.putFilesBack();
    if (maintenance_->isRunning()) shared_.stores.reloadAll(*settings().get());
    maintenance_->resume();
}

}  // namespace ovx
