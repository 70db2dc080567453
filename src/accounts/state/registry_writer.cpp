#include "accounts/state/registry_writer.h"

#include "accounts/registry/former_addresses.h"
#include "accounts/state/mailbox_folders.h"
#include "service/mail_send_usage.h"
namespace ovx {

std::shared_ptr<const Registry> RegistryWriter::publish(Registry next) {
    root_.learn(next);
    newPasswords_.learn(*registry_.get(), next);
    return registry_.publish(std::move(next));
}

// --- The files ---

bool RegistryWriter::load(const UserSource::Turn&, const MailServerSettings& settings, Errors& errors,
                          RegistryLoad what) {
    const std::scoped_lock hold(lock_);
    if (!isThere("Load", root_.provide(settings.accountPath.str()), errors)) return false;
    const auto before = registry_.get();
    Registry next = *before;
    const bool loaded = files_.load(next, settings, errors, what);
    if (savedNames_.empty()) savedNames_.load(next.accountRoot);
    if (next.formerNames.empty()) next.formerNames = savedNames_;
    const bool isMoved = root_.follow(next);
    (void)provideMailboxFolders(*before, next, root_, log_);
    const auto now = publish(std::move(next));
    noteWhoHasGone(now);
    root_.saveNote(now->accountRoot);
    forgetPasswordsOfNobody();
    waitingPasswords_ = files_.waiting().all().size();
    if (Errors logged; isMoved) saveFiles(logged);
    openAccounts_.refreshAll();
    return loaded;
}

bool RegistryWriter::save(Errors& errors) {
    const std::scoped_lock hold(lock_);
    return saveFiles(errors);
}
bool RegistryWriter::hasLostFiles() const {
    const std::scoped_lock hold(lock_);
    const auto registry = registry_.get();
    return !registry->accountRoot.empty() && root_.check(registry->accountRoot) && files_.hasLostAny(*registry);
}
bool RegistryWriter::isThere(std::string_view action, const Status& root, Errors& errors) {
    if (std::exchange(toldTrouble_, root.cause()) != root.cause() && !root) log_.logError(action, {}, root);
    if (!root) errors.push_back(root.error());
    return bool(root);
}
bool RegistryWriter::saveFiles(Errors& errors) {
    ++saveCount_;
    const auto registry = registry_.get();
    if (registry->accountRoot.empty()) return true;  // never loaded
    if (!isThere("Save", root_.check(registry->accountRoot), errors)) return false;
    // Renamings first: a name that nobody has yet misleads nobody. But who is still there has his mail.
    const FormerNames& names = registry->formerNames;
    FormerNames first = names;
    first.takeBackDeletions(savedNames_, names);
    (void)first.save(registry->accountRoot);
    if (!files_.save(*registry, general_.get()->encryptPasswords, errors)) return false;
    savedNames_ = names;
    if (first != names) (void)names.save(registry->accountRoot);
    noteWhoHasGone(registry);
    root_.saveNote(registry->accountRoot);
    files_.waiting().forgetAllBut({});
    waitingPasswords_ = 0;
    return true;
}

// Whom a session has made and taken back was never there.
void RegistryWriter::noteWhoHasGone(std::shared_ptr<const Registry> now) {
    const auto before = std::exchange(stored_, std::move(now));
    if (!before || before->accountRoot != stored_->accountRoot) return;
    if (const auto noted = noteFormerAddresses(*before, *stored_); !noted)
        log_.logResult("Save", "Former addresses, which no visitor gets.", noted);
}

// --- Changes of sessions ---

AccountChange RegistryWriter::change(EditSession::Changes& session, const std::optional<NameChange>& renaming,
                                     const Change& make, Files files) {
    const std::scoped_lock hold(lock_);
    const auto before = registry_.get();
    Registry next = *before;
    AccountChange made = make(next);
    if (!made) return made;
    for (const std::string& folder : provideMailboxFolders(*before, next, root_, log_))
        session.takeBackOthers.push_back([folder] { (void)platform::removeFolder(folder); });  // while it is empty
    const auto after = publish(std::move(next));
    if (files == Files::savedLater) {
        session.add({before, after, renaming, saveCount_});
    } else if (Errors errors; !saveFiles(errors)) {
        publish(*before);
        // Some files may be without the record now: the session writes them again, however it ends.
        session.steps.push_back({before, before, {}, saveCount_ - 1});
        return AccountChange::refuse(errors.front());
    }
    if (renaming) follow(*renaming);
    openAccounts_.refreshAll();
    return made;
}

void RegistryWriter::takeBack(const UserSource::Turn& turn, const EditSession::Changes& session) {
    if (session.steps.empty()) return;
    const auto before = registry_.get();
    {
        const std::scoped_lock hold(lock_);
        for (auto step = session.steps.rbegin(); step != session.steps.rend(); ++step) {
            Registry next = *registry_.get();
            const bool isRenamed = next.takeBack(*step->before, *step->after, step->renaming);
            publish(std::move(next));
            if (isRenamed) follow(step->renaming->reversed());
        }
        openAccounts_.refreshAll();
        waitingPasswords_ = files_.waiting().all().size();  // their users may have their former names again
        // Somebody may have saved what is taken back here.
        if (Errors logged; session.steps.front().saveCount < saveCount_) saveFiles(logged);
    }
    if (const auto table = turn.openTable("Cancel Edit")) table->follow(*before, *registry_.get());
}

void RegistryWriter::follow(const NameChange& renaming) {
    const auto& [kind, oldDomain, oldName, newDomain, newName] = renaming;
    if (kind == RecordKind::domains) {
        openAccounts_.renameDomain(oldName, newName);
    } else if (kind == RecordKind::users) {
        openAccounts_.refreshAccount(oldName, oldDomain, newName, newDomain);
    }
    files_.waiting().follow(renaming);
    if (const NameChanges changes(renaming); changes.isAbout(Names::account))
        sendUsage_.follow([&](std::string_view name) { return changes.follow(Names::account, name); });
}

// --- Passwords that users change ---

Status RegistryWriter::setPassword(const UserSource::Turn&, std::string_view user, std::string_view domain,
                                   const UserPassword& password) {
    const std::scoped_lock hold(lock_);
    Registry next = *registry_.get();
    const User before = *next.findUser(user, domain);
    User changed = before;
    changed.password = password;
    next.putUser(domain, changed);
    if (!next.useODBC)
        if (const auto kept = files_.waiting().keep(domain, before, changed); !kept)
            return {MessageId::usersNotSaved, kept.cause()};
    waitingPasswords_ = files_.waiting().all().size();
    publish(std::move(next));
    openAccounts_.refreshAccount(user, domain, user, domain);
    return {};
}

// Whom a session has made or renamed is saved with that: until then his password waits.
void RegistryWriter::forgetPasswordsOfNobody() {
    const auto registry = registry_.get();
    std::vector<WaitingUsers::Change> left = files_.waiting().all();
    std::erase_if(left, [&](const auto& each) { return !registry->findUser(each.user.name.str(), each.domain); });
    files_.waiting().forgetAllBut(std::move(left));
}

bool RegistryWriter::savePasswords(Errors& errors) {
    const std::scoped_lock hold(lock_);
    if (!isThere("Save Changed Passwords", root_.check(registry_.get()->accountRoot), errors)) return false;
    if (!files_.waiting().all().empty() &&
        !files_.savePasswords(*registry_.get(), general_.get()->encryptPasswords, errors))
        return false;
    forgetPasswordsOfNobody();
    waitingPasswords_ = 0;
    return true;
}

}  // namespace ovx
