#include "accounts/accounts.h"

#include <algorithm>

#include "accounts/accounts_state.h"
#include "accounts/lists/mailing_list.h"
#include "core/catalogue/message_store.h"
#include "core/files/paths.h"
#include "records/server/logging_settings.h"
#include "store/hurry.h"
#include "store/mailbox_files.h"

namespace ovx {

Accounts::State::State(Accounts& accounts, GenSystems& genSystems)
    : systems(genSystems),
      log(logFile, systems.messages),
      openAccounts(
          [this] { return get(); },
          {.general = systems.general,
           .texts = systems.messages,
           .automaticAnswers = systems.automaticAnswers,
           .sendUsage = systems.sendUsage,
           .mergeSharedAddressBooks =
               [&accounts](std::string_view group, AddressBook& book) {
                   (void)accounts.mergeGroupSharedAddressBooks(group, book);
               },
           .getOnwardAddresses = [this](const EmailAddress& address) { return getOnwardAddresses(address); },
           .isLocal = [&accounts](const EmailAddress& address) { return accounts.belongsHere(address); },
           .provideMailbox = [this](const std::string& folder) { return accountRoot.provideMailbox(folder); }}),
      userSource(registry, systems.general, log),
      writer(registry, openAccounts, systems.general, systems.sendUsage, accountRoot, newPasswords, log),
      namesElsewhere(listTurns, openAccounts, log) {
    logFile.setLevel(LogFile::Level::nothing);
}

AccountChange Accounts::State::report(std::string_view action, std::string_view details, AccountChange change) const {
    if (change)
        log.logResult(action, details, true);
    else
        log.logError(action, details, change.status);
    return change;
}
AccountChange Accounts::State::reportSave(std::string_view kind, const std::string& oldName, const std::string& name,
                                          AccountChange change) const {
    const bool isRenamed = !oldName.empty() && !equalsNoCase(oldName, name);
    return report((oldName.empty() ? "Create " : "Update ") + std::string(kind),
                  isRenamed ? "From=" + oldName + ", To=" + name : name, std::move(change));
}
platform::Done Accounts::State::loadMembers(MailingList& list) const {
    const std::string& file = list.settings.file;
    return !file.empty() && accountRoot.isMissing(file) ? platform::Cause::absent() : list.loadState();
}
void Accounts::State::noteFormerMailbox(const std::string& folder) {
    const std::uint32_t highest = highestMailUid(folder);
    std::uint32_t known = formerMailUids;
    while (known < highest && !formerMailUids.compare_exchange_weak(known, highest)) continue;
}

std::vector<EmailAddress> Accounts::State::getOnwardAddresses(const EmailAddress& address) {
    const auto now = get();
    const auto account = openAccounts.open(now->resolveRecipient(address.getLocalPart(), address.getDomain()));
    Hurry hurry;
    return account ? account->getOnwardAddresses(&hurry) : std::vector<EmailAddress>();
}

Accounts::Accounts(GenSystems& systems) : state_(std::make_unique<State>(*this, systems)) {}
Accounts::~Accounts() = default;

void Accounts::setSettingsWithNames(SettingsWithNames& settings) { state_->namesElsewhere.settings = &settings; }
void Accounts::setBaseFolder(std::string_view path) {
    const std::string folder = ensureTrailingBackslash(path);
    state_->logFile.setBaseName(folder + "logs\\accounts_");
    state_->baseFolder.set(folder);
    state_->accountRoot.keepNoteIn(folder);
}
void Accounts::setPlacesInSettings(std::function<PlacesInSettings()> find) {
    state_->findPlacesInSettings = std::move(find);
}
void Accounts::setDefaultLanguage(std::string_view code) { state_->defaultLanguage.set(code.empty() ? "en" : code); }

void Accounts::applyLogSettings(const LoggingSettings& settings, bool applyToOpenAccounts) {
    const auto* category = settings.categories.find("accounts");
    LogFile& file = state_->logFile;
    file.setCacheKB(settings.cacheSizeKB);
    file.setMaxSizeKB(settings.fileSizeKB);
    file.setLevel(settings.levelOf("accounts"));
    if (category && file.getFileNumber() < category->logNumber) file.setFileNumber(category->logNumber);
    state_->openAccounts.setLogSettings({.cacheKb = settings.cacheSizeKB,
                                         .fileSizeKb = settings.fileSizeKB,
                                         .level = settings.levelOf("accounts"),
                                         .useAutoDelete = settings.useAutoDeleteAfterDays,
                                         .autoDeleteAfterDays = settings.autoDeleteAfterDays},
                                        applyToOpenAccounts);
}
unsigned Accounts::getLogFileNumber() const { return state_->logFile.getFileNumber(); }

bool Accounts::load(Errors& errors, RegistryLoad what) {
    const auto settings = state_->systems.general.get();
    const std::string& root = settings->accountPath.str();
    if (root.empty()) {
        errors.push_back(MessageId::accountDirectoryAccessFailed);
        return false;
    }
    return state_->writer.load(UserSource::Turn(state_->userSource), *settings, errors, what);
}

bool Accounts::areUsersLoaded() const { return state_->get()->isWhollyKnown(); }
bool Accounts::lacksSomething() const {
    const auto registry = state_->get();
    return !registry->isWhollyKnown() || registry->lacksUsers ||
           std::any_of(registry->domains.begin(), registry->domains.end(),
                       std::mem_fn(&RegistryDomain::lacksAllowedUsers));
}
Status Accounts::checkRoot(const std::string& folder) const { return state_->accountRoot.check(folder); }
bool Accounts::hasLostFiles() const { return state_->writer.hasLostFiles(); }
bool Accounts::saveLostFiles(Errors& errors) { return state_->writer.save(errors); }
void Accounts::closeIdleAccounts() { state_->openAccounts.closeIdle(); }
std::vector<OpenAccountEntry> Accounts::getOpenAccounts() const { return state_->openAccounts.getEntries(); }
std::shared_ptr<const Registry> Accounts::getRegistry() const { return state_->get(); }

}  // namespace ovx
