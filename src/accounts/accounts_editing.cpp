#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "core/files/folders.h"

// Edit sessions: who may change the registry, and when its changes are saved or taken back.
namespace ovx {

EditSession::EditSession(Accounts& accounts, std::unique_ptr<Changes> changes)
    : accounts_(accounts), changes_(std::move(changes)) {}
EditSession::~EditSession() {
    if (!changes_) return;
    Accounts::State& state = *accounts_.state_;
    state.writer.takeBack(UserSource::Turn(state.userSource), *changes_);
    for (auto other = changes_->takeBackOthers.rbegin(); other != changes_->takeBackOthers.rend(); ++other) (*other)();
    state.editLock.leave();
}

EditSession::ManyUsers::ManyUsers(EditSession& session) : changes_(*session.changes_) {
    changes_.series = Changes::Series();
}
EditSession::ManyUsers::~ManyUsers() { changes_.series.reset(); }

EditHandle Accounts::beginEdit(bool failOnLoadError, Errors& errors) {
    const auto refuse = [&](MessageId error) -> EditHandle {
        errors.push_back(error);
        return nullptr;
    };
    const auto settings = state_->systems.general.get();
    const std::string& root = settings->accountPath.str();
    if (root.empty()) return refuse(MessageId::accountDirectoryAccessFailed);
    if (!createFolderPath(root)) return refuse(MessageId::accountsDirectoryAccessFailed);

    const UserSource::Turn turn(state_->userSource);  // a further session waits until the first has read the registry
    if (state_->get()->accountRoot.empty()) return refuse(MessageId::accountDirectoryAccessFailed);  // never loaded
    const auto joined = state_->editLock.join(root);
    if (!joined) return refuse(joined.error());
    if (*joined == EditLock::Joined::first && !state_->writer.load(turn, *settings, errors) && failOnLoadError) {
        state_->editLock.leave();
        return nullptr;
    }
    return std::make_unique<EditSession>(*this, std::make_unique<EditSession::Changes>());
}

bool Accounts::endEdit(EditHandle& session, Errors& errors) {
    if (!session) return true;
    if (state_->systems.general.get()->accountPath.empty()) {
        errors.push_back(MessageId::accountDirectoryAccessFailed);
        return false;
    }
    if (!createFolderPath(state_->get()->accountRoot)) {
        errors.push_back(MessageId::accountsDirectorySaveAccessFailed);
        return false;
    }
    if (!state_->writer.save(errors)) return false;
    state_->editLock.leave();
    session->changes_.reset();
    session.reset();
    return true;
}

void Accounts::cancelEdit(EditHandle& session) { session.reset(); }

bool Accounts::isEditLockHeld() const { return getEditHandleCount() > 0; }
unsigned Accounts::getEditHandleCount() const { return state_->editLock.getSessionCount(); }
void Accounts::beginLoadHold() { state_->editLock.beginLoadHold(); }
void Accounts::endLoadHold() { state_->editLock.endLoadHold(); }

namespace {
template <class Work>
Status withUsersFile(std::string_view root, Work&& work) {
    if (root.empty()) return MessageId::accountDirectoryAccessFailed;
    const std::string folder = FolderPath(root).str();
    LockFileGateway lock(folder + "sync");
    const platform::Done made = createFolderPath(folder);
    if (const auto held = made ? lock.acquire(syncLimit) : made; !held)
        return statusOf(held, MessageId::accountsDirectoryAccessFailed);
    return work(folder + std::string(textsOf(RecordKind::users).file));
}
}  // namespace

Status Accounts::readUsersFile(std::string_view root, SettingsFileIni& tree) {
    return withUsersFile(root, [&](const std::string& path) -> Status {
        FileStamp stamp;
        stamp.loadIfChanged(path, tree);
        return statusOf(stamp.whyUnreadable(), MessageId::usersNotLoaded);
    });
}
Status Accounts::writeUsersFile(std::string_view root, const SettingsFileIni& tree) {
    return withUsersFile(
        root, [&](const std::string& path) -> Status { return statusOf(tree.save(path), MessageId::usersNotSaved); });
}

}  // namespace ovx
