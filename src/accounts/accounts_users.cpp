#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/registry/record_files.h"
#include "accounts/user_edit.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/settings/edited_record.h"
#include "store/mailbox_files.h"

// How administrators make users and change them.
namespace ovx {
namespace {
// A new account, and one that moves to another folder, needs a folder that is its alone. False when that is taken, the
// server's own, or somebody's with other files in it.
bool chooseFolder(const Accounts& accounts, const Registry& registry, const Domain& domain, const User* former,
                  std::string_view formerDomain, User& user) {
    if (former && equalsNoCase(former->dir, normalizeFolderPath(user.dir))) {
        user.dir = former->dir;  // as the disk spells it, however long
        return true;
    }
    user.setDir(user.dir);
    if (user.dir.empty() || isSharedFolder(registry, user.dir)) {
        if (former) return false;  // in a folder chosen now, his mail would seem gone
        user.setDir(allocateUserFolder(registry, domain, user.name.str()));
    }
    if (user.dir.empty()) return true;  // the record's own check refuses that
    return accounts.getServerPlaces().kindOf(user.dir) == ServerPlaces::Kind::none &&
           !isAccountFolder(registry, user.dir, former ? RecordKey(formerDomain, former->name.str()) : noRecord) &&
           isFreeForMailbox(user.dir);
}

template <class Work>
void eachPart(Work&& work) {
    work(&AccountSettings::autoResponses);
    work(&AccountSettings::personalData);
    work(&AccountSettings::addressBook);
    work(&AccountSettings::signatures);
    work(&AccountSettings::pop3Retrievals);
    work(&AccountSettings::redirection);
    work(&AccountSettings::filter);
    work(&AccountSettings::options);
}
void putChange(const AccountSettings& shown, const AccountSettings& made, AccountSettings& now) {
    eachPart([&](auto part) { ovx::putChange(shown.*part, made.*part, now.*part); });
}
// Those parts that are still as `after` has them become as they were `before`.
void takeBackChange(const AccountSettings& before, const AccountSettings& after, AccountSettings& now) {
    eachPart([&](auto part) {
        if (now.*part == after.*part) now.*part = before.*part;
    });
}

// What the editor left as it was read becomes as it is now. `settings` is null when they cannot be read.
void takeOverUntouched(UserEdit& edit, const User& user, const std::vector<EmailAddress>& aliases,
                       const AccountSettings* settings) {
    const UserEdit& read = *edit.asRead;
    User userNow = user;
    ovx::putChange(read.user, edit.user, userNow);
    edit.user = std::move(userNow);
    if (settings) {
        AccountSettings settingsNow = *settings;
        putChange(read.settings, edit.settings, settingsNow);
        edit.settings = std::move(settingsNow);
    }
    for (const EmailAddress& alias : read.aliases)
        if (std::find(aliases.begin(), aliases.end(), alias) == aliases.end()) edit.removeAlias(alias);
    for (const EmailAddress& alias : aliases)
        if (!read.aliases.contains(alias.getAddress())) edit.aliases.put(alias);
}

void writeUserRow(UserTable& users, const std::optional<Registry::Renaming>& renaming, const UserEdit& edit,
                  AccountChange& change) {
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

void saveAccountSettings(OpenAccounts& accounts, UserEdit& edit, AccountChange& change,
                         const AccountSettings* before = nullptr) {
    const auto account = accounts.open(edit.user.name.str(), edit.domain.str(), OpenAccounts::Purpose::session);
    if (!account) return;
    if (const Status saved = account->saveAllSettings(edit.settings, before); !saved) {
        if (change.warning) return;
        change.warning = saved.error();
        change.detail = withCause("Account settings failed to save.", saved.cause());
    } else {
        (void)account->loadAllSettings(edit.settings);  // as the account has them
    }
}
void takeBackAccountSettings(OpenAccounts& accounts, const EmailAddress& address, const AccountSettings& former,
                             AccountSettings saved) {
    const auto account = accounts.open(address.getLocalPart(), address.getDomain(), OpenAccounts::Purpose::session);
    AccountSettings now;
    if (!account || !account->loadAllSettings(now)) return;
    saved.personalData.card.setEmailAddress(now.personalData.card.getEmailAddress());  // he has his old name again
    takeBackChange(former, saved, now);
    (void)account->saveAllSettings(now, &former);
}

// Sorted, and without the account's logs. Nothing when not all can be seen.
std::optional<std::vector<std::string>> listAccountFiles(const std::string& folder) {
    std::vector<std::string> files;
    const auto note = [&](const std::string& file) {
        files.push_back(file);
        return true;
    };
    if (!walkFolder(folder, note, [](const std::string& below) { return below != "@@@logs"; })) return {};
    std::ranges::sort(files);
    return files;
}
}  // namespace

void Accounts::takeBackNewFolder(EditSession& session, const std::string& folder) {
    session.changes_->takeBackOthers.push_back([this, folder, made = listAccountFiles(folder)] {
        const auto now = listAccountFiles(folder);
        if (made && now && std::ranges::includes(*made, *now))
            (void)deleteAccountFolder(*state_->get(), getServerPlaces(), folder);
    });
}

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
    edit.settings.options.setLanguageOrDefault(state_->defaultLanguage.get());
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

    bool isValid = true, isFolderNew = false, isSameAccount = false;
    AccountChange made;
    {
        const UserSource::Turn turn(state_->userSource);
        made = state_->writer.change(*session.changes_, renaming, [&](Registry& next) {
            const RegistryDomain* target = next.findDomain(domain);
            if (!target) return AccountChange::refuse(MessageId::domainDoesNotExist);
            const User* before = next.findUser(oldUser, oldDomain);
            if (edit.asRead && edit.asRead->user.hasName(oldUser) &&
                equalsNoCase(edit.asRead->domain.str(), oldDomain)) {
                if (!before) return AccountChange::refuse(MessageId::userDoesNotExist);  // deleted meanwhile
                takeOverUntouched(edit, *before, next.aliases.getAliasesOf(oldUser, oldDomain),
                                  isKnown ? &former : nullptr);
            }
            const bool hasOwnFolder = chooseFolder(*this, next, *target->settings, before, oldDomain, edit.user);
            const Status valid = edit.validate(before, isKnown ? &former : nullptr);
            isValid = bool(valid);
            if (!valid) return AccountChange::refuse(valid.error());
            if (!hasOwnFolder) return AccountChange::refuse(MessageId::invalidAccountDirectory);
            const bool hasSameFolder = before && before->dir == edit.user.dir;
            isFolderNew = !hasSameFolder && platform::folderIsAbsent(edit.user.dir);
            isSameAccount = hasSameFolder && !renaming;
            return next.validateUser(oldUser, oldDomain, domain, edit.user, edit.getAliases());
        });
        if (made) {
            auto& series = session.changes_->series;
            if (series && !renaming) session.changes_->joinUserSteps();
            auto table = series && series->table ? std::move(series->table) : turn.openTable("Update User");
            if (table) writeUserRow(*table, renaming, edit, made);
            if (series && table && table->status()) series->table = std::move(table);
        }
    }
    if (!isValid) return made;
    if (made && !(isSameAccount && isKnown && edit.settings == former)) {
        saveAccountSettings(state_->openAccounts, edit, made, isKnown ? &former : nullptr);
        if (isFolderNew) takeBackNewFolder(session, edit.user.dir);
        if (isKnown)
            session.changes_->takeBackOthers.push_back(
                [this, was = joinAddress(oldUser, oldDomain), former, saved = edit.settings] {
                    takeBackAccountSettings(state_->openAccounts, EmailAddress(was), former, saved);
                });
    }
    return state_->reportSave("User", isNew ? std::string() : joinAddress(oldUser, oldDomain),
                              joinAddress(name, domain), std::move(made));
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
    saveAccountSettings(state_->openAccounts, edit, made);  // again, since the source's were copied over them
    if (const auto record = getUserRecord(clone.newUser, clone.newDomain)) takeBackNewFolder(session, record->dir);
    return made;
}

}  // namespace ovx
