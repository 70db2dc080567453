#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/odbc/user_table.h"
#include "accounts/registry/record_files.h"
#include "accounts/user_edit.h"
#include "core/files/paths.h"

// How administrators make users and change them.
namespace ovx {
namespace {
// A new account, and one that moves to another folder, needs a folder that is its alone. False when that is taken.
bool chooseFolder(const Registry& registry, const Domain& domain, const User* former, std::string_view formerDomain,
                  User& user) {
    if (former && equalsNoCase(former->dir, normalizeFolderPath(user.dir))) {
        user.dir = former->dir;  // as the disk spells it, however long
        return true;
    }
    user.setDir(user.dir);
    // What is offered before a user has a name is no folder for one.
    if (user.dir.empty() || isSharedFolder(registry, user.dir))
        user.setDir(allocateUserFolder(registry, domain, user.name.str()));
    return user.dir.empty() ||
           !isAccountFolder(registry, user.dir, former ? RecordKey(formerDomain, former->name.str()) : noRecord);
}

// As `now`, but for the parts that are still as `after` has them: those are as they were `before`.
AccountSettings withoutChange(const AccountSettings& before, const AccountSettings& after, AccountSettings now) {
    const auto takeBack = [&](auto AccountSettings::*part) {
        if (now.*part == after.*part) now.*part = before.*part;
    };
    takeBack(&AccountSettings::autoResponses);
    takeBack(&AccountSettings::personalData);
    takeBack(&AccountSettings::addressBook);
    takeBack(&AccountSettings::signatures);
    takeBack(&AccountSettings::pop3Retrievals);
    takeBack(&AccountSettings::redirection);
    takeBack(&AccountSettings::filter);
    takeBack(&AccountSettings::options);
    return now;
}
}  // namespace

UserEdit Accounts::initNewUser(std::string_view user, std::string_view domain) const {
    UserEdit edit;
    edit.user.enabled = true;
    edit.user.name = user;
    edit.domain = domain;
    const auto registry = state_->get();
    if (const RegistryDomain* found = registry->findDomain(domain))
        edit.user.setDir(allocateUserFolder(*registry, *found->settings, user));
    const MessageStore& texts = state_->systems.messages;
    edit.settings.autoResponses.setDefaultTexts(texts);
    edit.settings.signatures.setDefaultSignature(texts);
    edit.settings.signatures.setDefaultReplyForwardSignature(texts);
    std::scoped_lock hold(state_->textLock);
    edit.settings.options.setLanguageOrDefault(state_->defaultLanguage);
    return edit;
}

AccountChange Accounts::addUser(EditSession& session, const UserEdit& edit) { return saveUser(session, {}, {}, edit); }

AccountChange Accounts::saveUser(EditSession& session, std::string_view oldUser, std::string_view oldDomain,
                                 const UserEdit& given) {
    UserEdit edit = given;
    const std::string &name = edit.user.name, &domain = edit.domain;
    const bool isNew = oldUser.empty() && oldDomain.empty();
    std::optional<Registry::Renaming> renaming;
    if (!isNew && (!equalsNoCase(oldUser, name) || !equalsNoCase(oldDomain, domain)))
        renaming = Registry::Renaming{RecordKind::users, std::string(oldDomain), std::string(oldUser), domain, name};

    AccountSettings former;
    bool isKnown = false;  // what the account has now
    if (const auto account = state_->openAccounts.open(oldUser, oldDomain, OpenAccounts::Purpose::session))
        isKnown = bool(account->loadAllSettings(former));

    bool isValid = true;
    AccountChange made;
    {
        std::scoped_lock table(state_->userTable);
        made = state_->change(*session.changes_, renaming, [&](Registry& next) {
            const RegistryDomain* target = next.findDomain(domain);
            if (!target) return AccountChange::refuse(MessageId::domainDoesNotExist);
            const bool hasOwnFolder =
                chooseFolder(next, *target->settings, next.findUser(oldUser, oldDomain), oldDomain, edit.user);
            const Status valid = edit.validate();
            isValid = bool(valid);
            if (!valid) return AccountChange::refuse(valid.error());
            if (!hasOwnFolder) return AccountChange::refuse(MessageId::invalidAccountDirectory);
            return next.validateUser(oldUser, oldDomain, domain, edit.user, edit.getAliases());
        });
        if (made && state_->get()->useODBC) state_->writeUserRow(renaming, edit, made);
    }
    if (!isValid) return made;
    if (made) {
        state_->saveAccountSettings(edit, made);
        if (isKnown)
            session.changes_->takeBackOthers.push_back(
                [this, was = joinAddress(oldUser, oldDomain), former, saved = edit.settings] {
                    state_->takeBackAccountSettings(EmailAddress(was), former, saved);
                });
    }
    return state_->report("User", isNew ? std::string() : joinAddress(oldUser, oldDomain), joinAddress(name, domain),
                          std::move(made));
}

void Accounts::State::writeUserRow(const std::optional<Registry::Renaming>& renaming, const UserEdit& edit,
                                   AccountChange& change) {
    UserTable users(*systems.general.get(), log, "Update User");
    if (renaming) {
        // Both or none, or else the account would be lost with its old row.
        users.run("Delete old record", [&](ODBCAccess& access) {
            std::string error = access.beginTransaction();
            return error.empty() ? access.deleteUser(renaming->oldName, renaming->oldDomain) : error;
        });
    }
    users.run("Update record", [&](ODBCAccess& access) {
        std::string error = users.write(access, edit.user, edit.domain.str());
        return error.empty() ? access.commit() : error;
    });
    users.warn(change);
}

void Accounts::State::saveAccountSettings(UserEdit& edit, AccountChange& change) {
    const auto account = openAccounts.open(edit.user.name.str(), edit.domain.str(), OpenAccounts::Purpose::session);
    if (!account) return;
    if (const Status saved = account->saveAllSettings(edit.settings); !saved) {
        if (!change.warning) change.warning = saved.error();
    } else {
        (void)account->loadAllSettings(edit.settings);  // as the account has them
    }
}
void Accounts::State::takeBackAccountSettings(const EmailAddress& address, const AccountSettings& former,
                                              const AccountSettings& saved) {
    const auto account = openAccounts.open(address.getLocalPart(), address.getDomain(), OpenAccounts::Purpose::session);
    AccountSettings now;
    if (!account || !account->loadAllSettings(now)) return;
    now = withoutChange(former, saved, std::move(now));
    (void)account->saveAllSettings(now);
}

AccountChange Accounts::cloneUser(EditSession& session, std::string_view user, std::string_view domain,
                                  const CloneOptions& clone) {
    Result<UserEdit> source = getUser(user, domain);
    if (!source) return AccountChange::refuse(source.error());
    UserEdit& edit = *source;
    edit.user.name = clone.newUser;
    edit.user.group = clone.newGroup;
    edit.user.dir.clear();  // it gets one of its own
    if (clone.newPassword) edit.user.password = *clone.newPassword;
    edit.domain = clone.newDomain;
    // The aliases stay with the source.
    edit.aliases.clear();
    edit.settings.options.useWebMailDefaultFromAddress = false;
    edit.settings.options.webMailDefaultFromAddress = {};
    if (clone.personalData) edit.settings.personalData = *clone.personalData;
    AccountChange made = addUser(session, edit);
    if (!made) return made;

    const auto warn = [&](MessageId warning, std::string_view detail) {
        made.warning = warning;
        made.detail = detail;
    };
    const auto from = state_->openAccounts.open(user, domain, OpenAccounts::Purpose::session);
    const auto to = state_->openAccounts.open(edit.user.name.str(), edit.domain.str(), OpenAccounts::Purpose::session);
    if (!from || !to) {
        warn(MessageId::userDoesNotExist, "Account contents failed to copy.");
        return made;
    }
    if (const Status copied = to->forceCopyContentsFrom("Accounts", *from); !copied)
        warn(copied.error(), "Account contents failed to copy correctly.");
    state_->saveAccountSettings(edit, made);  // again, since the source's were copied over them
    return made;
}

}  // namespace ovx
