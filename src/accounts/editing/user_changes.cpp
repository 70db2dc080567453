#include <algorithm>

#include "accounts/accounts_state.h"
#include "accounts/edit_session.h"
#include "accounts/editing/settings_changes.h"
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

// What opens the source's account, and where his mail comes from and goes to, stays with him.
void leaveOutWhatIsPersonal(AccountSettings& settings) {
    settings.redirection = {};
    settings.pop3Retrievals = {};
    settings.personalData.ownPostalCode = settings.personalData.ownTelephone = {};
    settings.autoResponses.useReplyTo = false;
    settings.autoResponses.replyTo = {};
    AccountOptions& options = settings.options;
    options.usePasswordReset = options.useWebMailReplyTo = options.useWebMailDefaultFromAddress = false;
    options.passwordResetQuestion.clear();
    options.passwordResetAnswer = {};
    options.webMailReplyTo = options.webMailDefaultFromAddress = {};
}

void writeUserRow(UserTable& users, const std::optional<NameChange>& renaming, const UserEdit& edit) {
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
}

void saveAccountSettings(OpenAccounts& accounts, UserEdit& edit, AccountChange& change,
                         const AccountSettings* before = nullptr,
                         const std::optional<std::uint32_t>& formerMailUids = {}) {
    const auto account = accounts.open(edit.user.name.str(), edit.domain.str(), OpenAccounts::Purpose::session);
    if (!account) return;
    if (formerMailUids) account->numberMailAboveFormerOnes(*formerMailUids);
    if (const Status saved = account->saveAllSettings(edit.settings, before); !saved) {
        if (change.warning) return;
        change.warning = saved.error();
        change.detail = withCause("Account settings failed to save.", saved.cause());
    } else {
        (void)account->loadAllSettings(edit.settings);  // as the account has them
    }
}
Status copyFolders(AccountControl& from, AccountControl& to) {
    const Result<DirList> folders = from.forceViewDirectoryListing("Accounts");
    if (!folders) return folders.status();
    for (const DirListEntry& folder : *folders)
        if (const auto there = to.directoryExists(folder.name); there && *there == 0)
            if (const DirChange made = to.createDirectory("Accounts", folder.name); !made) return made.status;
    return {};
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

void EditSession::takeBackNewFolder(const std::string& folder) {
    changes_->takeBackOthers.push_back([this, folder, made = listAccountFiles(folder)] {
        const auto now = listAccountFiles(folder);
        if (made && now && std::ranges::includes(*made, *now))
            (void)deleteAccountFolder(*state_.get(), accounts_.getServerPlaces(), folder);
    });
}

UserEdit initNewUser(const Accounts& accounts, std::string_view user, std::string_view domain) {
    const Accounts::State& state = *accounts.state_;
    UserEdit edit;
    edit.user.enabled = true;
    edit.user.name = user;
    edit.domain = domain;
    const auto registry = state.get();
    if (const RegistryDomain* found = registry->findDomain(domain))
        edit.user.setDir(allocateUserFolder(*registry, *found->settings, user));
    const MessageStore& texts = state.systems.messages;
    edit.settings.autoResponses.setDefaultTexts(texts);
    edit.settings.signatures.setDefaultSignature(texts);
    edit.settings.signatures.setDefaultReplyForwardSignature(texts);
    edit.settings.options.setLanguageOrDefault(state.defaultLanguage.get());
    return edit;
}

// One user on his way into the registry and its database, and then into his account.
class EditSession::UserSave {
public:
    UserSave(EditSession& session, std::string_view oldUser, std::string_view oldDomain, const UserEdit& edit)
        : session_(session), state_(session.state_), oldUser_(oldUser), oldDomain_(oldDomain), edit_(edit) {
        const std::string &name = edit_.user.name, &domain = edit_.domain;
        if (!isNew() && (!equalsNoCase(oldUser_, name) || !equalsNoCase(oldDomain_, domain)))
            renaming_ = NameChange{RecordKind::users, oldDomain_, oldUser_, domain, name};
    }

    AccountChange run() {
        readFormerSettings();
        AccountChange made = enterRecord();
        if (!isWellFormed_) return made;  // that is between the editor and his form: no line in the log
        if (made && formerRecord_ && !isSameAccount_) state_.noteFormerMailbox(formerRecord_->dir);
        if (made && !(isSameAccount_ && former_ && edit_.settings == *former_)) writeSettings(made);
        if (made && renaming_) session_.followElsewhere(*renaming_);
        if (made) state_.reportTaken(taken_);
        return state_.reportSave("User", isNew() ? std::string() : joinAddress(oldUser_, oldDomain_),
                                 joinAddress(edit_.user.name.str(), edit_.domain.str()), std::move(made));
    }

private:
    bool isNew() const { return oldUser_.empty() && oldDomain_.empty(); }

    void readFormerSettings() {
        const auto account = state_.openAccounts.open(oldUser_, oldDomain_, OpenAccounts::Purpose::session);
        AccountSettings all;
        if (account && account->loadAllSettings(all)) former_ = std::move(all);
    }

    AccountChange enterRecord() {
        const UserSource::Turn turn(state_.userSource);
        AccountChange made =
            state_.writer.change(*session_.changes_, renaming_, [this](Registry& next) { return enterInto(next); });
        if (!made) return made;
        auto& series = session_.changes_->series;
        if (series && !renaming_) session_.changes_->joinUserSteps();
        auto table = series && series->table ? std::move(series->table) : turn.openTable("Update User");
        if (!table) return made;
        writeUserRow(*table, renaming_, edit_);
        // A silent database is no reason to let somebody in who was just disabled.
        const bool mayWait = formerRecord_ && !renaming_ && !series;
        if (table->status() || !mayWait || !turn.keepForLater(*table, *formerRecord_, edit_.user, edit_.domain.str()))
            table->warn(made);
        if (series && table->status()) series->table = std::move(table);
        return made;
    }

    AccountChange enterInto(Registry& next) {
        const RegistryDomain* target = next.findDomain(edit_.domain.str());
        if (!target) return AccountChange::refuse(MessageId::domainDoesNotExist);
        const User* before = next.findUser(oldUser_, oldDomain_);
        if (before) formerRecord_ = *before;
        const AccountSettings* former = former_ ? &*former_ : nullptr;
        if (const auto& read = edit_.asRead.value;
            read && read->user.hasName(oldUser_) && equalsNoCase(read->domain.str(), oldDomain_)) {
            if (!before) return AccountChange::refuse(MessageId::userDoesNotExist);  // deleted meanwhile
            takeOverUntouched(*before, next.aliases.getAliasesOf(oldUser_, oldDomain_));
        }
        const bool hasOwnFolder =
            chooseFolder(session_.accounts_, next, *target->settings, before, oldDomain_, edit_.user);
        const Status valid = edit_.validate(before, former);
        isWellFormed_ = bool(valid);
        if (!valid) return AccountChange::refuse(valid.error());
        const bool keepsFolder = before && before->dir == edit_.user.dir;
        isFolderNew_ = !keepsFolder && platform::folderIsAbsent(edit_.user.dir);
        isSameAccount_ = keepsFolder && !renaming_;
        const AccountChange mayHaveNames = checkNewNames(next);
        std::vector<EmailAddress> names = edit_.getAliases();
        names.push_back(edit_.getAddress());
        if (session_.editor != Editor::visitor) taken_ = next.takeAliasesFromOthers(edit_.domain.str(), names);
        AccountChange entered =
            next.validateUser(oldUser_, oldDomain_, edit_.domain.str(), edit_.user, edit_.getAliases());
        if (!entered) return entered;  // a name that is taken is told as such, not by its folder
        return hasOwnFolder ? mayHaveNames : AccountChange::refuse(MessageId::invalidAccountDirectory);
    }

    // Whoever is called as an administrator has his rights, or gets the mail that is meant for him.
    AccountChange checkNewNames(const Registry& now) const {
        if (session_.editor == Editor::serverAdministrator) return {};
        std::vector<EmailAddress> former = now.aliases.getAliasesOf(oldUser_, oldDomain_), names = edit_.getAliases();
        former.emplace_back(joinAddress(oldUser_, oldDomain_));
        names.push_back(edit_.getAddress());
        for (const EmailAddress& name : names) {
            const auto isSame = [&](const EmailAddress& one) { return one.isSameAddress(name); };
            if (now.isAdministrator(name) && std::ranges::none_of(former, isSame))
                return AccountChange::refuse(MessageId::invalidDomainAdminUser, name.getAddress());
        }
        return {};
    }

    // What the editor left as it was read becomes as it is now.
    void takeOverUntouched(const User& user, const std::vector<EmailAddress>& aliases) {
        UserEdit now;
        now.user = user;
        now.domain = oldDomain_;
        now.settings = former_ ? *former_ : edit_.settings;
        for (const EmailAddress& alias : aliases) now.aliases.put(alias);
        putChange(*edit_.asRead.value, edit_, now);
        edit_ = std::move(now);
    }

    void writeSettings(AccountChange& made) {
        {
            // A flush for each file of each new mailbox would take minutes.
            std::optional<platform::FlushesLater> together;
            if (session_.changes_->series && isFolderNew_) {
                together.emplace();
                session_.changes_->newMailboxes.push_back(edit_.user.dir);
            }
            const bool isOtherMailbox = isFolderNew_ || (formerRecord_ && !isSameAccount_);
            saveAccountSettings(state_.openAccounts, edit_, made, former_ ? &*former_ : nullptr,
                                isOtherMailbox ? std::optional(state_.formerMailUids.load()) : std::nullopt);
        }
        if (isFolderNew_) session_.takeBackNewFolder(edit_.user.dir);
        if (!former_) return;
        session_.changes_->takeBackOthers.push_back(
            [&state = state_, was = joinAddress(oldUser_, oldDomain_), former = *former_, saved = edit_.settings] {
                takeBackAccountSettings(state.openAccounts, EmailAddress(was), former, saved);
            });
    }

    EditSession& session_;
    Accounts::State& state_;
    const std::string oldUser_, oldDomain_;
    UserEdit edit_;
    std::optional<NameChange> renaming_;
    std::optional<User> formerRecord_;
    std::vector<std::string> taken_;         // aliases, from others
    std::optional<AccountSettings> former_;  // what the account has now; nothing when that cannot be read
    bool isWellFormed_ = true, isFolderNew_ = false, isSameAccount_ = false;  // as `enterInto` found
};

AccountChange EditSession::saveUser(std::string_view oldUser, std::string_view oldDomain, const UserEdit& edit) {
    return UserSave(*this, oldUser, oldDomain, edit).run();
}

AccountChange EditSession::cloneUser(std::string_view user, std::string_view domain, const CloneOptions& clone) {
    Result<UserEdit> source = accounts_.getUser(user, domain);
    if (!source) return AccountChange::refuse(source.error());
    UserEdit& edit = *source;
    edit.user.name = clone.newUser;
    edit.user.group = clone.newGroup;
    edit.user.dir.clear();  // it gets one of its own
    if (clone.newPassword) edit.user.password = *clone.newPassword;
    edit.domain = clone.newDomain;
    edit.aliases.clear();
    leaveOutWhatIsPersonal(edit.settings);
    if (clone.personalData) edit.settings.personalData = *clone.personalData;
    const bool isVisitor = editor == Editor::visitor;
    if (isVisitor) edit.settings.addressBook = AddressBook();
    AccountChange made = addUser(edit);
    if (!made) return made;

    const auto warn = [&](MessageId warning, std::string_view detail) {
        made.warning = warning;
        made.detail = detail;
    };
    const auto from = state_.openAccounts.open(user, domain, OpenAccounts::Purpose::session);
    const auto to = state_.openAccounts.open(edit.user.name.str(), edit.domain.str(), OpenAccounts::Purpose::session);
    if (!from || !to) {
        warn(MessageId::userDoesNotExist, "Account contents failed to copy.");
        return made;
    }
    const Status copied = isVisitor ? copyFolders(*from, *to) : to->forceCopyContentsFrom("Accounts", *from);
    if (!copied) warn(copied.error(), "Account contents failed to copy correctly.");
    saveAccountSettings(state_.openAccounts, edit, made);  // again, since the source's were copied over them
    if (const auto record = accounts_.getUserRecord(clone.newUser, clone.newDomain)) takeBackNewFolder(record->dir);
    return made;
}

}  // namespace ovx
