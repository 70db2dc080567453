#include <algorithm>

#include "accounts/server_places.h"
#include "records/retrieval/download_histories.h"
#include "server/mail_server.h"
#include "smtp/antispam/anti_spam_stores.h"
#include "webmail/front_end_files.h"
namespace ovx {
namespace {

// These judge places that are chosen now. What was chosen before stays, whatever it is.

// The database is written over what is there.
Status checkTrapFile(const SPAMSettings& before, const SPAMSettings& now, const ServerPlaces& places) {
    const std::string& file = now.spamTrapFilePath;
    if (file.empty() || file == before.spamTrapFilePath) return {};
    const auto isDatabase = [&](std::string_view other) { return equalsNoCase(realPathOf(file), realPathOf(other)); };
    return isDatabase(AntiSpamStores::bayesPath) || isDatabase(AntiSpamStores::greyListPath) ||
                   places.include(file, ServerPlace::antiSpamData)
               ? MessageId::noSpamTrapFile
               : Status();
}

// Everybody can read what lies in a folder of pages.
Status checkPageFolders(const WebMailSettings& before, const WebMailSettings& now, const ServerPlaces& places) {
    const auto isOthers = [&](const std::string& folder) { return places.include(folder, ServerPlace::mailPages); };
    if (now.defaultTemplateDir != before.defaultTemplateDir && isOthers(now.defaultTemplateDir))
        return MessageId::invalidDefaultTemplateDirectory;
    for (const WebMailDomainTemplate& entry : now.domainTemplates)
        if (std::ranges::count(before.domainTemplates, entry.dir, &WebMailDomainTemplate::dir) == 0 &&
            isOthers(entry.dir))
            return MessageId::invalidDomainTemplateDirectory;
    return {};
}

// Accounts may lie around the server's own files, not among them.
Status checkAccountRoot(const MailServerSettings& before, const MailServerSettings& now, const ServerPlaces& places) {
    const std::string folder = now.accountPath.str();
    return folder == before.accountPath.str() || places.isAround(folder) ||
                   places.kindOf(folder, ServerPlace::registry) != ServerPlaces::Kind::own
               ? Status()
               : MessageId::invalidAccountDirectory;
}

}  // namespace

Status MailServer::logUpdate(std::string_view what, Status outcome) const {
    if (outcome)
        log().logResult("Update Settings", what, true);
    else
        log().logError("Update Settings", what, outcome);
    return outcome;
}

template <>
Status MailServer::loadChangedSettings<MailServerSettings>() {
    std::scoped_lock hold(updating_);
    return loadGeneral();
}
template <>
Status MailServer::loadChangedSettings<LoggingSettings>() {
    std::scoped_lock hold(updating_);
    return loadLogging(MessageId::loggingSettingsNotLoaded);
}

Status MailServer::updateSettings(const SMTPSettings& settings) {
    std::scoped_lock hold(updating_);
    const auto before = getSettings<SMTPSettings>();
    SMTPSettings others = settings;
    others.spam = before->spam;
    const bool isSpamNew = settings.spam != before->spam, isSpamAlone = isSpamNew && others == *before;
    Status valid = isSpamAlone ? Status() : settings.validateSMTP();
    if (valid && isSpamNew) valid = settings.spam.validate();
    if (valid) valid = checkTrapFile(before->spam, settings.spam, accounts_.getServerPlaces());
    return update(settings, valid, isSpamAlone ? " (SPAM)" : "");
}

bool MailServer::haveSameAccounts(const MailServerSettings& a, const MailServerSettings& b) {
    const auto place = [](const MailServerSettings& s) {
        return std::tie(s.accountPath, s.useODBC, s.odbcConnectString, s.odbcTable, s.odbcDomainField, s.odbcUserField,
                        s.odbcPassField, s.odbcInGroupField, s.odbcEnabledField, s.odbcDirField);
    };
    return place(a) == place(b);
}

Status MailServer::updateSettings(const WebMailSettings& settings) {
    std::scoped_lock hold(updating_);
    Status valid = settings.validate();
    if (valid) valid = checkPageFolders(*getSettings<WebMailSettings>(), settings, accounts_.getServerPlaces());
    const Status updated = update(settings, valid);
    followWebMailSettings();
    return updated;
}
void MailServer::followWebMailSettings() {
    const auto settings = getSettings<WebMailSettings>();
    writeFrontEndFiles(*settings);
    accounts_.setDefaultLanguage(settings->defaultLanguage);
}

Status MailServer::applyGeneral(const MailServerSettings& settings, Status valid) {
    if (valid) {
        const auto before = general_.get();
        general_.set(settings);
        valid = statusOf(general_.save(pathOf("mailserver.ini"), settings.encryptPasswords),
                         MessageId::serverSettingsNotSaved);
        if (!valid) general_.set(*before);
    }
    return logUpdate("Email Server", valid);
}
Status MailServer::updateSettings(const MailServerSettings& settings) {
    std::scoped_lock hold(updating_);
    const Accounts::LoadHold accountsRest(accounts_);
    if (accounts_.isEditLockHeld()) return MessageId::generalSettingsNotUpdatedAccountsEdited;
    Status valid = settings.validate();
    if (valid) valid = checkAccountRoot(*general_.get(), settings, accounts_.getServerPlaces());
    // Once it is stored, the next start finds nobody there.
    if (valid && settings.accountPath != general_.get()->accountPath)
        valid = accounts_.checkRoot(settings.accountPath.str());
    return applyGeneral(settings, valid);
}
Status MailServer::updateServerSettingsFromWizard(const MailServerSettings& settings) {
    std::scoped_lock hold(updating_);
    Status valid = settings.validate();
    // Somebody may have the accounts open.
    if (valid && !haveSameAccounts(settings, *general_.get())) valid = MessageId::fileAccessError;
    return applyGeneral(settings, valid);
}

Status MailServer::updateSettings(const LoggingSettings& settings) {
    std::scoped_lock hold(updating_);
    Status outcome = settings.validate();
    if (outcome) {
        logging_.set(settings);
        recordLogNumbers();  // the logs have gone on since the editor took his copy
        outcome = statusOf(logging_.save(pathOf("logging.ini"), true), MessageId::loggingSettingsNotSaved);
    }
    return logUpdate("Logging", outcome);
}
Status MailServer::updateSettings(const GUISettings& settings) {
    std::scoped_lock hold(updating_);
    gui_.set(settings);
    return logUpdate("GUI", statusOf(gui_.save(pathOf("gui.ini"), true), MessageId::guiSettingsNotSaved));
}
Status MailServer::updateMessages(const MessageStore& workingCopy) {
    return logUpdate("Messages", statusOf(messages_.copyFrom(workingCopy), MessageId::messagesNotSaved));
}

Status MailServer::updateSettings(const POP3RetrSettings& settings) {
    std::scoped_lock hold(updating_);
    const auto mailboxesOf = [](const POP3RetrSettings& s) {
        std::vector<POP3RetrConnection> all;
        for (const POP3RetrAuto& retrieval : s.retrievals) all.push_back(retrieval.connection);
        return all;
    };
    const std::vector<POP3RetrConnection> before = mailboxesOf(*getSettings<POP3RetrSettings>());
    const Status updated = update(settings, settings.validate());
    if (updated) followRetrievals(pathOf("pop3retr\\"), before, mailboxesOf(settings));
    return updated;
}

MailServer::LogSizeSettings MailServer::getLogSizeSettings() const {
    const auto settings = logging_.get();
    return {settings->enabled, settings->cacheSizeKB, settings->fileSizeKB};
}

std::optional<MessageId> MailServer::hasSMTPSettingsWarning(const SMTPSettings& settings) const {
    const bool hasMethod = settings.useSmtpAuthLogin || settings.useSmtpAuthPopBefore;
    if (settings.enabled && settings.useSmtpAuth && !hasMethod) return MessageId::noSmtpAuthMethod;
    return {};
}
std::optional<MessageId> MailServer::hasPOP3RetrSettingsWarning(const POP3RetrSettings& settings) const {
    const auto smtp = getSettings<SMTPSettings>();
    const bool usesBayes = settings.enabled && (settings.useBayesForAutos || settings.useBayesForUsers);
    if (usesBayes && !(smtp->enabled && smtp->spam.useBayes)) return MessageId::bayesianFilterDisabled;
    return {};
}
std::optional<MessageId> MailServer::hasWebMailSettingsWarning(const WebMailSettings& settings) const {
    const bool clones = settings.enabled && settings.enableAutoSignups && settings.useCloneUser;
    if (clones && !accounts_.userExists(settings.cloneUser.getLocalPart(), settings.cloneUser.getDomain()))
        return MessageId::cloneUserDoesNotExist;
    return {};
}
std::optional<MessageId> MailServer::hasRemoteAdminSettingsWarning(const ServiceSettings& settings) const {
    const auto general = general_.get();
    if (settings.enabled && (general->adminUser.empty() || general->adminPass.text.empty()))
        return MessageId::noAdminLogin;
    return {};
}

}  // namespace ovx
