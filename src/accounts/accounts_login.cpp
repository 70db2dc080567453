#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/odbc/user_table.h"
#include "core/crypto/digests.h"
#include "core/files/lock_file.h"
#include "core/text/strings.h"

// Who may log in, and how passwords change.
namespace ovx {
namespace {
constexpr unsigned mostUnsavedPasswords = 2000;

bool isSkeletonPassword(const MailServerSettings& settings, std::string_view password) {
    const std::string& skeleton = settings.skeletonPass.text;
    return settings.useSkeletonPass && !skeleton.empty() && equalSecrets(skeleton, password);
}

// The account that a whole address leads to: its own user first, whatever else may lead there.
Registry::Match findByAddress(const Registry& registry, std::string_view user, std::string_view domain) {
    if (const User* found = registry.findUser(user, domain))
        return {.domain = registry.findDomain(domain), .user = found, .nameFound = true};
    const auto destination = registry.resolveAddress(user, domain);
    return {.domain = destination.domain, .user = destination.localUser, .nameFound = destination.localUser != nullptr};
}

// The account that a login and its password name.
Result<Registry::Match> findLogin(const Registry& registry, const MailServerSettings& settings, std::string_view login,
                                  std::string_view password) {
    Registry::Match match;
    if (const EmailAddress address(login); address.isValid()) {
        match = findByAddress(registry, address.getLocalPart(), address.getDomain());
        if (match && !isSkeletonPassword(settings, password) && !match.user->checkPassword(password))
            return MessageId::incorrectPassword;
    } else if (!registry.useOnlyEmailLogin) {
        match = registry.findUserInAnyDomain(login, password);
        if (!match && match.nameFound) return MessageId::incorrectPassword;
    }
    if (!match) return MessageId::userDoesNotExist;
    return match;
}
}  // namespace

Result<Accounts::OpenAccount> Accounts::openAccount(std::string_view, std::string_view user, std::string_view domain,
                                                    bool resolve) {
    OpenAccount account = state_->openAccounts.open(user, domain, OpenAccounts::Purpose::mail);
    if (!account && resolve) {
        const auto registry = state_->get();
        const auto destination = registry->resolveAddress(user, domain);
        if (destination.localUser)
            account = state_->openAccounts.open(destination.localUser->name.str(), (*destination.domain)->name.str(),
                                                OpenAccounts::Purpose::mail);
    }
    if (!account) return MessageId::userDoesNotExist;
    return account;
}

Result<Accounts::OpenAccount> Accounts::logIn(std::string_view client, std::string_view login,
                                              std::string_view password, bool secure) {
    const auto registry = state_->get();
    if (!registry->isKnown(RecordKind::users)) return MessageId::accountAccessFailed;
    auto match = findLogin(*registry, *state_->systems.general.get(), login, password);
    if (!match) return match.error();
    OpenAccount account = state_->openAccounts.open(match->user->name.str(), (*match->domain)->name.str(),
                                                    OpenAccounts::Purpose::session);
    if (!account) return MessageId::userDoesNotExist;
    if (const Status usable = account->checkUsable(); !usable) return usable.error();
    if (!secure && account->mustUseSecureLogin()) return MessageId::secureLoginRequired;
    if (const Status noted = account->logIn(client); !noted) return noted.error();
    return account;
}

std::vector<std::string> Accounts::getLoginPasswords(std::string_view login) const {
    const auto registry = state_->get();
    std::vector<std::string> passwords;
    const auto take = [&](const User& user) {
        if (!user.password.empty()) passwords.push_back(user.password.str());
    };
    if (const EmailAddress address(login); address.isValid()) {
        const auto match = findByAddress(*registry, address.getLocalPart(), address.getDomain());
        if (!match) return passwords;
        take(*match.user);
        const auto settings = state_->systems.general.get();
        if (settings->useSkeletonPass && !settings->skeletonPass.text.empty())
            passwords.push_back(settings->skeletonPass.text);
    } else if (!registry->useOnlyEmailLogin) {
        for (const RegistryDomain& domain : registry->domains)
            if (const User* user = domain.users.find(login)) take(*user);
    }
    return passwords;
}

std::optional<Accounts::SmtpLogin> Accounts::checkSmtpAuth(std::string_view login, std::string_view password,
                                                           bool secure) const {
    const auto registry = state_->get();
    auto match = findLogin(*registry, *state_->systems.general.get(), login, password);
    if (!match || !registry->isUsable(*match->user, *match->domain)) return {};
    const Group& group = registry->groupOf(*match->user);
    if (!group.allowSMTPAuth || (group.useOnlySecureLogin && !secure)) return {};
    return SmtpLogin{group, EmailAddress(joinAddress(match->user->name.str(), (*match->domain)->name.str()))};
}

namespace {
// Whether a user may have this password from now on.
Accounts::PasswordChange checkNewPassword(const Registry& registry, User& user, std::string_view domain,
                                          std::string_view newPassword) {
    if (!registry.useOnlyEmailLogin) {
        // Bare user names need a password that tells their accounts apart.
        if (const auto match = registry.findUserInAnyDomain(user.name.str(), newPassword))
            return {.status = MessageId::invalidPassword, .countAsFailedLogin = !(*match.domain)->hasName(domain)};
    }
    user.password = newPassword;
    if (user.password.str() != newPassword) return {.status = MessageId::invalidPassword};  // too long to be kept
    return {.status = user.validate()};
}
}  // namespace

Accounts::PasswordChange Accounts::changePassword(std::string_view userName, std::string_view domainName,
                                                  std::string_view oldPassword, std::string_view newPassword,
                                                  std::string_view confirmPassword) {
    std::unique_lock table(state_->userTable);
    std::unique_lock writing(state_->writing);
    auto registry = state_->get();
    if (state_->passwordChangeCount >= mostUnsavedPasswords) return {.status = MessageId::tooBusy};
    const User* user = registry->findUser(userName, domainName);
    if (!user || !user->checkPassword(oldPassword)) return {.status = MessageId::incorrectPassword};
    if (newPassword != confirmPassword) return {.status = MessageId::passwordsDoNotMatch};
    User changed = *user;
    if (const PasswordChange allowed = checkNewPassword(*registry, changed, domainName, newPassword); !allowed.status)
        return allowed;

    if (registry->useODBC) {
        writing.unlock();  // nobody waits while the database works
        if (const Status saved = state_->savePasswordInDatabase(userName, domainName, changed.password); !saved)
            return {.status = saved};
        writing.lock();
        registry = state_->get();
        user = registry->findUser(userName, domainName);
        if (!user) return {};  // deleted meanwhile
        const UserPassword password = changed.password;
        changed = *user;
        changed.password = password;
    } else {
        state_->pendingPasswords.push_back({std::string(userName), std::string(domainName), changed.password});
    }
    ++state_->passwordChangeCount;
    Registry next = *registry;
    next.putUser(domainName, changed);
    state_->publish(std::move(next));
    state_->openAccounts.refreshAccount(userName, domainName, userName, domainName);
    return {};
}

Status Accounts::State::savePasswordInDatabase(std::string_view user, std::string_view domain,
                                               const UserPassword& password) {
    const auto settings = systems.general.get();
    User record;
    record.password = password;
    ODBCUserRow row;
    record.toOdbcRow(row, settings->encryptPasswords);
    UserTable table(*settings, log, "Save Password Change");
    table.run(
        "Update record", [&](ODBCAccess& access) { return access.updatePassword(user, domain, row.password); },
        "Successfully updated password.");
    return table.status();
}

bool Accounts::hasChangedPasswords() const { return state_->passwordChangeCount > 0; }

bool Accounts::saveChangedPasswords(Errors& errors) {
    const auto settings = state_->systems.general.get();
    if (settings->accountPath.empty()) {
        errors.push_back(MessageId::accountDirectoryAccessFailed);
        return false;
    }
    std::scoped_lock hold(state_->writing);
    const auto registry = state_->get();
    if (state_->pendingPasswords.empty() || registry->useODBC) {
        state_->passwordChangeCount = 0;
        return true;
    }
    if (!equalsNoCase(registry->accountRoot, settings->accountPath.str())) return true;  // they wait for a later save
    LockFileGateway editing(registry->accountRoot + "editsync");
    if (state_->isEditing() || !editing.acquire(std::chrono::seconds(1))) {
        errors.push_back(MessageId::accountsDirectoryLocked);
        return false;
    }
    if (!state_->files.savePasswords(*registry, state_->pendingPasswords, settings->encryptPasswords, errors))
        return false;
    state_->pendingPasswords.clear();
    state_->passwordChangeCount = 0;
    return true;
}

}  // namespace ovx
