#include "accounts/state/registry_writer.h"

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
    const bool loaded = files_.load(next, settings, pendingPasswords_, errors, what);
    next.formerNames.load(next.accountRoot);
    const bool isMoved = root_.follow(next);
    (void)provideMailboxFolders(*before, next, root_, log_);
    root_.saveNote(publish(std::move(next))->accountRoot);
    forgetPasswordsOfNobody();
    waitingPasswords_ = pendingPasswords_.size();
    if (Errors logged; isMoved) saveFiles(logged);
    openAccounts_.refreshAll();
    return loaded;
}

bool RegistryWriter::save(Errors& errors) {
    const std::scoped_lock hold(lock_);
    return saveFiles(errors);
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
    (void)registry->formerNames.save(registry->accountRoot);  // first: a name that nobody has yet misleads nobody
    if (!files_.save(*registry, general_.get()->encryptPasswords, errors)) return false;
    root_.saveNote(registry->accountRoot);
    pendingPasswords_.clear();
    waitingPasswords_ = 0;
    return true;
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
        waitingPasswords_ = pendingPasswords_.size();  // their users may have their former names again
        // Somebody may have saved what is taken back here.
        if (Errors logged; session.steps.front().saveCount < saveCount_) saveFiles(logged);
    }
    if (const auto table = turn.openTable("Cancel Edit")) table->follow(*before, *registry_.get());
}

void RegistryWriter::follow(const NameChange& renaming) {
    const auto& [kind, oldDomain, oldName, newDomain, newName] = renaming;
    if (kind == RecordKind::domains) {
        for (PendingPasswordChange& waiting : pendingPasswords_)
            if (equalsNoCase(waiting.domain, oldName)) waiting.domain = newName;
        openAccounts_.renameDomain(oldName, newName);
    } else if (kind == RecordKind::users) {
        for (PendingPasswordChange& waiting : pendingPasswords_)
            if (equalsNoCase(waiting.user, oldName) && equalsNoCase(waiting.domain, oldDomain))
                waiting.user = newName, waiting.domain = newDomain;
        openAccounts_.refreshAccount(oldName, oldDomain, newName, newDomain);
    }
    if (const NameChanges changes(renaming); changes.isAbout(Names::account))
        sendUsage_.follow([&](std::string_view name) { return changes.follow(Names::account, name); });
}

// --- Passwords that users change ---

void RegistryWriter::setPassword(const UserSource::Turn&, std::string_view user, std::string_view domain,
                                 const UserPassword& password) {
    const std::scoped_lock hold(lock_);
    Registry next = *registry_.get();
    User changed = *next.findUser(user, domain);
    changed.password = password;
    next.putUser(domain, changed);
    if (!next.useODBC) {
        std::erase_if(pendingPasswords_, [&](const PendingPasswordChange& waiting) {
            return equalsNoCase(waiting.user, user) && equalsNoCase(waiting.domain, domain);
        });
        pendingPasswords_.push_back({std::string(user), std::string(domain), password});
    }
    waitingPasswords_ = pendingPasswords_.size();
    publish(std::move(next));
    openAccounts_.refreshAccount(user, domain, user, domain);
}

// Whom a session has made or renamed is saved with that: until then his password waits.
void RegistryWriter::forgetPasswordsOfNobody() {
    const auto registry = registry_.get();
    std::erase_if(pendingPasswords_, [&](const auto& each) { return !registry->findUser(each.user, each.domain); });
}

bool RegistryWriter::savePasswords(Errors& errors) {
    const std::scoped_lock hold(lock_);
    if (!isThere("Save Changed Passwords", root_.check(registry_.get()->accountRoot), errors)) return false;
    if (!pendingPasswords_.empty() &&
        !files_.savePasswords(*registry_.get(), pendingPasswords_, general_.get()->encryptPasswords, errors))
        return false;
    forgetPasswordsOfNobody();
    waitingPasswords_ = 0;
    return true;
}

}  // namespace ovx
