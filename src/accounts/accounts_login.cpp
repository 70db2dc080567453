#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "core/crypto/digests.h"
#include "core/text/strings.h"
#include "service/anti_hammering.h"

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

// The accounts that a login could mean.
template <class Take>
void eachOfLogin(const Registry& registry, std::string_view login, const Take& take) {
    if (const EmailAddress address(login); address.isValid()) {
        if (const auto match = findByAddress(registry, address.getLocalPart(), address.getDomain()))
            take(*match.user, *match.domain);
    } else if (!registry.useOnlyEmailLogin) {
        for (const RegistryDomain& domain : registry.domains)
            if (const User* user = domain.users.find(login)) take(*user, domain);
    }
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
    const auto registry = state_->get();
    if (!registry->isKnown(RecordKind::groups)) return MessageId::accountAccessFailed;  // nobody knows what it may
    OpenAccount account = state_->openAccounts.open(user, domain, OpenAccounts::Purpose::mail);
    if (!account && resolve) {
        const auto destination = registry->resolveAddress(user, domain);
        if (destination.localUser)
            account = state_->openAccounts.open(destination.localUser->name.str(), (*destination.domain)->name.str(),
                                                OpenAccounts::Purpose::mail);
    }
    if (account) return account;
    return registry->isWhollyKnown() ? MessageId::userDoesNotExist : MessageId::accountAccessFailed;
}

Result<Accounts::OpenAccount> Accounts::logIn(std::string_view client, std::string_view login,
                                              std::string_view password, bool secure) {
    const auto registry = state_->get();
    if (!registry->isWhollyKnown()) return MessageId::accountAccessFailed;
    auto match = findLogin(*registry, *state_->systems.general.get(), login, password);
    if (!match) return match.error();
    OpenAccount account = state_->openAccounts.open(match->user->name.str(), (*match->domain)->name.str(),
                                                    OpenAccounts::Purpose::session);
    if (!account) return MessageId::userDoesNotExist;
    if (const Status usable = account->checkUsable(); !usable) return usable.error();
    if (!secure && account->mustUseSecureLogin()) return MessageId::secureLoginRequired;
    if (const Status noted = account->logIn(client); !noted) return noted;
    return account;
}

Result<Accounts::OpenAccount> Accounts::logIn(std::string_view client, const SaslLogin& login, bool secure,
                                              const LoginPlace& from) {
    OpenAccount account;
    const Status result = state_->systems.antiHammering.tryLogin(from, login, [&] {
        auto opened = logIn(client, login.user, login.password, secure);
        if (opened) account = std::move(*opened);
        return opened.status();
    });
    if (!result) return result;
    return account;
}

std::vector<std::string> Accounts::getLoginAccounts(std::string_view login) const {
    std::vector<std::string> accounts;
    eachOfLogin(*state_->get(), login, [&](const User& user, const RegistryDomain& domain) {
        accounts.push_back(joinAddress(user.name.str(), domain->name.str()));
    });
    return accounts;
}

std::vector<std::string> Accounts::getLoginPasswords(std::string_view login) const {
    std::vector<std::string> passwords;
    const auto settings = state_->systems.general.get();
    const bool opensToSkeleton = settings->useSkeletonPass && EmailAddress(login).isValid();
    eachOfLogin(*state_->get(), login, [&](const User& user, const RegistryDomain&) {
        passwords.push_back(user.password.str());
        if (opensToSkeleton) passwords.push_back(settings->skeletonPass.text);
    });
    std::erase(passwords, std::string());
    return passwords;
}

Result<Accounts::SmtpLogin> Accounts::checkSmtpAuth(std::string_view login, std::string_view password,
                                                    bool secure) const {
    const auto registry = state_->get();
    if (!registry->isWhollyKnown()) return MessageId::accountAccessFailed;
    auto match = findLogin(*registry, *state_->systems.general.get(), login, password);
    if (!match) return match.error();
    const Group& group = registry->groupOf(*match->user);
    if (!registry->isUsable(*match->user, *match->domain) || !group.allowSMTPAuth) return MessageId::accountDisabled;
    if (group.useOnlySecureLogin && !secure) return MessageId::secureLoginRequired;
    return SmtpLogin{group, EmailAddress(joinAddress(match->user->name.str(), (*match->domain)->name.str()))};
}

// A password is never compared with those of others: the answer would tell who has it.
Status Accounts::changePassword(std::string_view userName, std::string_view domainName, std::string_view oldPassword,
                                std::string_view newPassword, std::string_view confirmPassword) {
    const UserSource::Turn turn(state_->userSource);
    const auto registry = state_->get();
    if (!registry->isWhollyKnown()) return MessageId::accountAccessFailed;
    if (state_->writer.getPasswordChangeCount() >= mostUnsavedPasswords) return MessageId::tooBusy;
    const User* user = registry->findUser(userName, domainName);
    if (!user || !user->checkPassword(oldPassword)) return MessageId::incorrectPassword;
    if (newPassword != confirmPassword) return MessageId::passwordsDoNotMatch;
    User changed = *user;
    changed.password = newPassword;
    if (changed.password.str() != newPassword || newPassword == oldPassword)  // too long to be kept, or no change
        return MessageId::invalidPassword;
    if (const Status valid = changed.validate(); !valid) return valid;
    if (!state_->ownPasswordChanges.take(joinAddress(userName, domainName)))
        return {MessageId::tooBusy, "too many new passwords today"};

    if (const auto table = turn.openTable("Save Password Change")) {
        ODBCUserRow row;
        changed.toOdbcRow(row, state_->systems.general.get()->encryptPasswords);
        table->run(
            "Update record",
            [&](ODBCAccess& access) { return access.updatePassword(userName, domainName, row.password); },
            "Successfully updated password.");
        if (!table->status() && !turn.keepForLater(*table, *user, changed, domainName)) return table->status();
    }
    state_->writer.setPassword(turn, userName, domainName, changed.password);
    return {};
}

bool Accounts::hasChangedPasswords() const {
    return state_->writer.getPasswordChangeCount() > 0 || state_->userSource.hasWaiting();
}

bool Accounts::saveChangedPasswords(Errors& errors) {
    const auto settings = state_->systems.general.get();
    if (settings->accountPath.empty()) {
        errors.push_back(MessageId::accountDirectoryAccessFailed);
        return false;
    }
    Status brought;
    if (state_->userSource.hasWaiting()) brought = UserSource::Turn(state_->userSource).bringWaiting();
    if (!brought) errors.push_back(brought.error());
    if (state_->writer.dropPasswordCountUnlessWaiting()) return bool(brought);
    const UserSource::Turn turn(state_->userSource);  // a session that is to begin waits, and is not refused
    const std::string root = getAccountRoot();
    if (!equalsNoCase(root, settings->accountPath.str())) return true;  // they wait for a later save
    const auto alone = state_->editLock.takeAlone(root);
    if (!alone) errors.push_back(alone.error());
    return alone && state_->writer.savePasswords(errors);
}

}  // namespace ovx
