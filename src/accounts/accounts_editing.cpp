#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/odbc/user_table.h"
#include "core/files/folders.h"

// Edit sessions: who may change the registry, and when its changes are saved or taken back.
namespace ovx {

EditSession::EditSession(Accounts& accounts, std::unique_ptr<Changes> changes)
    : accounts_(accounts), changes_(std::move(changes)) {}
EditSession::~EditSession() {
    if (changes_) accounts_.state_->closeSession(*changes_);
}

EditHandle Accounts::beginEdit(bool failOnLoadError, Errors& errors) {
    const auto settings = state_->systems.general.get();
    const std::string& root = settings->accountPath.str();
    if (root.empty() || !createFolderPath(root)) {
        errors.push_back(root.empty() ? MessageId::accountDirectoryAccessFailed
                                      : MessageId::accountsDirectoryAccessFailed);
        return nullptr;
    }
    std::scoped_lock hold(state_->userTable, state_->writing);
    bool isFirst = false;
    {
        std::scoped_lock editing(state_->editing.lock);
        if (state_->editing.loadHolds > 0) {
            errors.push_back(MessageId::accountsDirectoryLocked);
            return nullptr;
        }
        isFirst = state_->editing.handles++ == 0;
    }
    if (isFirst) {
        const auto refuse = [&]() -> EditHandle {
            state_->endSession();
            return nullptr;
        };
        if (state_->get()->accountRoot.empty()) {  // never loaded
            errors.push_back(MessageId::accountDirectoryAccessFailed);
            return refuse();
        }
        state_->editLock.setPath(root + "editsync");
        if (!state_->editLock.acquire(std::chrono::seconds(1))) {
            errors.push_back(MessageId::accountsDirectoryLocked);
            return refuse();
        }
        if (!state_->load(*settings, errors) && failOnLoadError) return refuse();
    }
    return std::make_unique<EditSession>(*this, std::make_unique<EditSession::Changes>());
}

void Accounts::State::endSession() {
    std::scoped_lock hold(editing.lock);
    if (--editing.handles == 0) editLock.release();
}

bool Accounts::endEdit(EditHandle& session, Errors& errors) {
    if (!session) return true;
    if (state_->systems.general.get()->accountPath.empty()) {
        errors.push_back(MessageId::accountDirectoryAccessFailed);
        return false;
    }
    {
        std::scoped_lock hold(state_->writing);
        if (!createFolderPath(state_->get()->accountRoot)) {
            errors.push_back(MessageId::accountsDirectorySaveAccessFailed);
            return false;
        }
        if (!state_->save(errors)) return false;
        state_->endSession();
    }
    session->changes_.reset();
    session.reset();
    return true;
}

void Accounts::cancelEdit(EditHandle& session) { session.reset(); }

void Accounts::State::closeSession(const EditSession::Changes& changes) {
    {
        std::scoped_lock table(userTable);
        const auto before = get();
        {
            std::scoped_lock hold(writing);
            for (auto step = changes.steps.rbegin(); step != changes.steps.rend(); ++step) {
                Registry next = *get();
                const bool isRenamed = next.takeBack(*step->before, *step->after, step->renaming);
                publish(std::move(next));
                if (isRenamed) follow(step->renaming->reversed());
            }
            openAccounts.refreshAll();
            // Somebody may have saved what is taken back here.
            Errors logged;
            if (!changes.steps.empty() && changes.steps.front().saveCount < saveCount) save(logged);
        }
        const auto after = get();
        if (after->useODBC && !changes.steps.empty())
            UserTable(*systems.general.get(), log, "Cancel Edit").follow(*before, *after);
    }
    for (auto takeBack = changes.takeBackOthers.rbegin(); takeBack != changes.takeBackOthers.rend(); ++takeBack)
        (*takeBack)();
    std::scoped_lock hold(writing);
    endSession();
}

AccountChange Accounts::State::change(EditSession::Changes& session, const std::optional<Registry::Renaming>& renaming,
                                      const Change& make, Files saving) {
    std::scoped_lock hold(writing);
    const auto before = get();
    Registry next = *before;
    AccountChange made = make(next);
    if (!made) return made;
    const auto after = publish(std::move(next));
    if (saving == Files::savedNow) {
        Errors errors;
        if (!save(errors)) {
            publish(*before);
            // Some files may be without the record now: the session writes them again, however it ends.
            session.steps.push_back({before, before, {}, saveCount - 1});
            return AccountChange::refuse(errors.front());
        }
    } else {
        session.steps.push_back({before, after, renaming, saveCount});
    }
    if (renaming) follow(*renaming);
    openAccounts.refreshAll();
    return made;
}

void Accounts::State::follow(const Registry::Renaming& renaming) {
    const auto& [kind, oldDomain, oldName, newDomain, newName] = renaming;
    if (kind == RecordKind::domains) {
        for (PendingPasswordChange& waiting : pendingPasswords)
            if (equalsNoCase(waiting.domain, oldName)) waiting.domain = newName;
        openAccounts.renameDomain(oldName, newName);
    } else if (kind == RecordKind::users) {
        for (PendingPasswordChange& waiting : pendingPasswords)
            if (equalsNoCase(waiting.user, oldName) && equalsNoCase(waiting.domain, oldDomain))
                waiting.user = newName, waiting.domain = newDomain;
        openAccounts.refreshAccount(oldName, oldDomain, newName, newDomain);
    }
}

bool Accounts::isEditLockHeld() const { return state_->isEditing(); }
unsigned Accounts::getEditHandleCount() const {
    std::scoped_lock hold(state_->editing.lock);
    return state_->editing.handles;
}
void Accounts::beginLoadHold() {
    std::scoped_lock hold(state_->editing.lock);
    ++state_->editing.loadHolds;
}
void Accounts::endLoadHold() {
    std::scoped_lock hold(state_->editing.lock);
    --state_->editing.loadHolds;
}

namespace {
template <class Work>
Status withUsersFile(std::string_view root, Work&& work) {
    if (root.empty()) return MessageId::accountDirectoryAccessFailed;
    const std::string folder = FolderPath(root).str();
    LockFileGateway lock(folder + "sync");
    if (!createFolderPath(folder) || !lock.acquire(syncLimit)) return MessageId::accountsDirectoryAccessFailed;
    return work(folder + std::string(textsOf(RecordKind::users).file));
}
}  // namespace

Status Accounts::readUsersFile(std::string_view root, SettingsFileIni& tree) {
    return withUsersFile(root, [&](const std::string& path) -> Status {
        if (FileStamp().loadIfChanged(path, tree) == FileStamp::Change::unreadable) return MessageId::usersNotLoaded;
        return {};
    });
}
Status Accounts::writeUsersFile(std::string_view root, const SettingsFileIni& tree) {
    return withUsersFile(root, [&](const std::string& path) -> Status {
        if (!tree.save(path)) return MessageId::usersNotSaved;
        return {};
    });
}

}  // namespace ovx
