#include "accounts/accounts.h"

#include "accounts/accounts_state.h"
#include "core/catalogue/message_store.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "platform/files.h"
#include "records/server/logging_settings.h"

namespace ovx {

NamedLocks::Hold::Hold(NamedLocks& locks, std::string_view name) : locks_(locks) {
    {
        std::scoped_lock hold(locks_.lock_);
        entry_ = locks_.entries_.try_emplace(std::string(name)).first;
        ++entry_->second.second;
    }
    entry_->second.first.lock();
}
NamedLocks::Hold::~Hold() {
    entry_->second.first.unlock();
    std::scoped_lock hold(locks_.lock_);
    if (--entry_->second.second == 0) locks_.entries_.erase(entry_);
}

Accounts::State::State(Accounts& accounts, GenSystems& genSystems)
    : systems(genSystems),
      log(logFile, systems.messages),
      files(log),
      openAccounts(
          [this] { return get(); },
          {.general = systems.general,
           .texts = systems.messages,
           .mergeSharedAddressBooks =
               [&accounts](std::string_view group, AddressBook& book) {
                   (void)accounts.mergeGroupSharedAddressBooks(group, book);
               },
           .getOnwardAddresses = [this](const EmailAddress& address) { return getOnwardAddresses(address); }}) {
    logFile.setLevel(LogFile::Level::nothing);
}

std::shared_ptr<const Registry> Accounts::State::publish(Registry next) {
    auto state = std::make_shared<const Registry>(std::move(next));
    std::shared_ptr<const Registry> former = state;  // goes after the lock
    std::scoped_lock hold(currentLock);
    current.swap(former);
    return state;
}

bool Accounts::State::save(Errors& errors) {
    ++saveCount;
    const bool encrypt = systems.general.get()->encryptPasswords;
    if (!files.save(*get(), encrypt, errors)) return false;
    pendingPasswords.clear();
    passwordChangeCount = 0;
    return true;
}

std::vector<EmailAddress> Accounts::State::getOnwardAddresses(const EmailAddress& address) {
    const auto registry = get();
    const auto destination = registry->resolveRecipient(address.getLocalPart(), address.getDomain());
    if (!destination.localUser) return {};
    const auto account = openAccounts.open(destination.localUser->name.str(), (*destination.domain)->name.str(),
                                           OpenAccounts::Purpose::mail);
    return account ? account->getOnwardAddresses() : std::vector<EmailAddress>();
}

Accounts::Accounts(GenSystems& systems) : state_(std::make_unique<State>(*this, systems)) {}
Accounts::~Accounts() = default;

void Accounts::setBaseFolder(std::string_view path) {
    const std::string folder = ensureTrailingBackslash(path);
    state_->logFile.setBaseName(folder + "logs\\accounts_");
    std::scoped_lock hold(state_->textLock);
    state_->baseFolder = folder;
}
void Accounts::setDefaultLanguage(std::string_view code) {
    std::scoped_lock hold(state_->textLock);
    state_->defaultLanguage = code.empty() ? "en" : code;
}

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

bool Accounts::load(Errors& errors) {
    const auto settings = state_->systems.general.get();
    const std::string& root = settings->accountPath.str();
    if (root.empty()) {
        errors.push_back(MessageId::accountDirectoryAccessFailed);
        return false;
    }
    if (!createFolderPath(root)) {
        errors.push_back(MessageId::accountsDirectoryAccessFailed);
        return false;
    }
    std::scoped_lock hold(state_->userTable, state_->writing);
    return state_->load(*settings, errors);
}
bool Accounts::State::load(const MailServerSettings& settings, Errors& errors) {
    Registry next = *get();
    const bool loaded = files.load(next, settings, pendingPasswords, errors);
    if (pendingPasswords.empty()) passwordChangeCount = 0;
    publish(std::move(next));
    openAccounts.refreshAll();
    return loaded;
}

bool Accounts::areUsersLoaded() const { return state_->get()->isKnown(RecordKind::users); }
void Accounts::closeIdleAccounts() { state_->openAccounts.closeIdle(); }
std::vector<OpenAccountEntry> Accounts::getOpenAccounts() const { return state_->openAccounts.getEntries(); }
std::shared_ptr<const Registry> Accounts::getRegistry() const { return state_->get(); }

}  // namespace ovx
