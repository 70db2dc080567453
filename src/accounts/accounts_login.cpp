#include <algorithm>
#include <functional>
#include <iterator>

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

// An account that a login could mean.
struct Candidate {
    const User* user;
    const RegistryDomain* domain;
    std::string address() const { return joinAddress(user->name.str(), (*domain)->name.str()); }
};
using Candidates = std::vector<Candidate>;

// Whom a login can mean: a whole address one account, a name alone all of that name.
Candidates findMeant(const Registry& registry, std::string_view login) {
    const EmailAddress address(login);
    const std::string_view local = address.getLocalPart(), place = address.getDomain();
    if (const User* own = registry.findUser(local, place)) return {{own, registry.findDomain(place)}};
    if (address.isValid()) {
        const auto destination = registry.resolveAddress(local, place);
        return destination.localUser ? Candidates{{destination.localUser, destination.domain}} : Candidates();
    }
    Candidates found;
    if (registry.useOnlyEmailLogin) return found;
    for (const RegistryDomain& domain : registry.domains)
        if (const User* user = domain.users.find(login)) found.push_back({user, &domain});
    return found;
}

// The name and the password say together who it is.
Result<Candidate> findLogin(const Registry& registry, const NewPasswords& newPasswords, const GenSystems& systems,
                            std::string_view login, std::string_view password, const LoginPlace* from) {
    Candidates meant = findMeant(registry, login);
    if (meant.empty()) return MessageId::userDoesNotExist;
    const bool isShared = meant.size() > 1;
    const bool opensAll = EmailAddress(login).isValid() && isSkeletonPassword(*systems.general.get(), password);
    std::erase_if(meant, [&](const Candidate& one) { return !opensAll && !one.user->checkPassword(password); });
    const auto hasTooMany = [&](const Candidate& one) {
        return newPasswords.areTooMany(one.user->name.str(), (*one.domain)->name.str());
    };
    // Whoever sets one password after another would learn here who has the same.
    if (isShared && std::ranges::any_of(meant, hasTooMany)) return MessageId::incorrectPassword;
    // Only then, or he would learn it from an account that he has disabled.
    const auto isUsable = [&](const Candidate& one) { return registry.isUsable(*one.user, *one.domain); };
    if (std::ranges::any_of(meant, isUsable)) std::erase_if(meant, std::not_fn(isUsable));
    if (meant.size() > 1) return Status(MessageId::userAndPasswordOnAnotherDomain, "it takes the whole address");
    if (meant.empty() || (from && !systems.antiHammering.mayOpen(*from, meant[0].address())))
        return MessageId::incorrectPassword;
    return meant[0];
}
}  // namespace

Result<Accounts::OpenAccount> Accounts::openAccount(std::string_view, std::string_view user, std::string_view domain,
                                                    bool resolve) {
    const auto registry = state_->get();
    if (!registry->isKnown(RecordKind::groups)) return MessageId::accountAccessFailed;  // nobody knows what it may
    OpenAccount account = state_->openAccounts.open(user, domain, OpenAccounts::Purpose::mail);
    if (!account && resolve) account = state_->openAccounts.open(registry->resolveAddress(user, domain));
    if (account) return account;
    return registry->isWhollyKnown() ? MessageId::userDoesNotExist : MessageId::accountAccessFailed;
}

Result<Accounts::OpenAccount> Accounts::logIn(std::string_view client, std::string_view login,
                                              std::string_view password, bool secure, const LoginPlace* from) {
    const auto registry = state_->get();
    if (!registry->isWhollyKnown()) return MessageId::accountAccessFailed;
    const auto match = findLogin(*registry, state_->newPasswords, state_->systems, login, password, from);
    if (!match) return match.status();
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
    const Status result = state_->systems.antiHammering.tryLogin(from, login, [&]() -> Result<std::string> {
        auto opened = logIn(client, login.user, login.password, secure, &from);
        if (!opened) return opened.status();
        account = std::move(*opened);
        return account->getEmailAddress().getAddress();
    });
    if (!result) return result;
    return account;
}

std::vector<std::string> Accounts::getLoginAccounts(std::string_view login) const {
    const auto registry = state_->get();
    std::vector<std::string> accounts;
    for (const Candidate& one : findMeant(*registry, login)) accounts.push_back(one.address());
    return accounts;
}

std::vector<std::string> Accounts::getLoginPasswords(std::string_view login) const {
    const auto registry = state_->get();
    const auto settings = state_->systems.general.get();
    std::vector<std::string> passwords;
    for (const Candidate& one : findMeant(*registry, login)) passwords.push_back(one.user->password.str());
    if (settings->useSkeletonPass && !passwords.empty() && EmailAddress(login).isValid())
        passwords.push_back(settings->skeletonPass.text);
    std::erase(passwords, std::string());
    return passwords;
}

std::string Accounts::customerOf(std::string_view account) const {
    return state_->registry.customerOf(std::string(account.substr(account.rfind('@') + 1)));
}

Result<Accounts::SmtpLogin> Accounts::checkSmtpAuth(std::string_view login, std::string_view password, bool secure,
                                                    const LoginPlace* from) const {
    const auto registry = state_->get();
    if (!registry->isWhollyKnown()) return MessageId::accountAccessFailed;
    const auto match = findLogin(*registry, state_->newPasswords, state_->systems, login, password, from);
    if (!match) return match.status();
    const Group& group = registry->groupOf(*match->user);
    if (!registry->isUsable(*match->user, *match->domain) || !group.allowSMTPAuth) return MessageId::accountDisabled;
    if (group.useOnlySecureLogin && !secure) return MessageId::secureLoginRequired;
    return SmtpLogin{group, EmailAddress(match->address())};
}

// A password is never compared with those of others: the answer would tell who has it.
Status Accounts::changePassword(std::string_view userName, std::string_view domainName, std::string_view oldPassword,
                                std::string_view newPassword, std::string_view confirmPassword) {
    if (Errors logged; state_->writer.countWaitingPasswords() >= mostUnsavedPasswords)
        (void)saveChangedPasswords(logged);
    const UserSource::Turn turn(state_->userSource);
    const auto registry = state_->get();
    if (!registry->isWhollyKnown()) return MessageId::accountAccessFailed;
    if (state_->writer.countWaitingPasswords() >= mostUnsavedPasswords) return MessageId::tooBusy;
    const User* user = registry->findUser(userName, domainName);
    if (!user || !user->checkPassword(oldPassword)) return MessageId::incorrectPassword;
    if (newPassword != confirmPassword) return MessageId::passwordsDoNotMatch;
    User changed = *user;
    changed.password = newPassword;
    if (changed.password.str() != newPassword || newPassword == oldPassword)  // too long to be kept, or no change
        return MessageId::invalidPassword;
    if (const Status valid = changed.validate(); !valid) return valid;

    if (const auto table = turn.openTable("Save Password Change")) {
        ODBCUserRow row;
        changed.toOdbcRow(row, state_->systems.general.get()->encryptPasswords);
        table->run(
            "Update record",
            [&](ODBCAccess& access) { return access.updatePassword(userName, domainName, row.password); },
            "Successfully updated password.");
        if (!table->status() && !turn.keepForLater(*table, *user, changed, domainName)) return table->status();
    }
    return state_->writer.setPassword(turn, userName, domainName, changed.password);
}

bool Accounts::hasChangedPasswords() const {
    return state_->writer.countWaitingPasswords() > 0 || state_->userSource.hasWaiting();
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
    if (state_->writer.countWaitingPasswords() == 0) return bool(brought);
    const UserSource::Turn turn(state_->userSource);  // a session that is to begin waits, and is not refused
    const std::string root = getAccountRoot();
    if (!equalsNoCase(root, settings->accountPath.str())) return true;  // they wait for a later save
    const auto held = state_->editLock.takeBeside(root);
    if (!held) errors.push_back(held.error());
    return held && state_->writer.savePasswords(errors);
}

}  // namespace ovx
