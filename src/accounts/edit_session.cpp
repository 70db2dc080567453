#include "accounts/edit_session.h"

#include <algorithm>
#include <iterator>

#include "accounts/accounts_state.h"

// Edit sessions: who may change the registry, and when its changes are saved or taken back.
namespace ovx {

EditSession::EditSession(Accounts& accounts)
    : accounts_(accounts), state_(*accounts.state_), changes_(std::make_unique<Changes>()) {}
EditSession::~EditSession() {
    if (!changes_) return;
    state_.writer.takeBack(UserSource::Turn(state_.userSource), *changes_);
    for (auto other = changes_->takeBackOthers.rbegin(); other != changes_->takeBackOthers.rend(); ++other) (*other)();
    state_.editLock.leave();
}

EditSession::ManyUsers::ManyUsers(EditSession& session) : session_(session) {
    session_.changes_->series = Changes::Series();
}
EditSession::ManyUsers::~ManyUsers() {
    const NameChanges renamed = session_.changes_->series->notFollowed;
    session_.changes_->series.reset();
    session_.followElsewhere(renamed);
}

void EditSession::followElsewhere(const NameChanges& changes, bool canBeTakenBack) {
    if (auto& series = changes_->series) return series->notFollowed.add(changes);
    NamesElsewhere::TakeBacks takeBacks;
    if (!changes.empty()) state_.namesElsewhere.follow(*state_.get(), changes, takeBacks);
    if (canBeTakenBack) std::ranges::move(takeBacks, std::back_inserter(changes_->takeBackOthers));
}

EditHandle Accounts::beginEdit(bool failOnLoadError, Errors& errors) {
    const auto refuse = [&](MessageId error) -> EditHandle {
        errors.push_back(error);
        return nullptr;
    };
    const auto settings = state_->systems.general.get();
    const std::string& root = settings->accountPath.str();
    if (root.empty()) return refuse(MessageId::accountDirectoryAccessFailed);
    if (!state_->accountRoot.provide(root)) return refuse(MessageId::accountsDirectoryAccessFailed);

    const UserSource::Turn turn(state_->userSource);  // a further session waits until the first has read the registry
    if (state_->get()->accountRoot.empty()) return refuse(MessageId::accountDirectoryAccessFailed);  // never loaded
    const auto joined = state_->editLock.join(root);
    if (!joined) return refuse(joined.error());
    if (*joined == EditLock::Joined::first) {
        Errors found;
        const bool loaded = state_->writer.load(turn, *settings, found);
        // A silent database has told who there is: somebody must be disabled, perhaps.
        const bool isDatabaseSilent = state_->get()->isWhollyKnown() &&
                                      std::ranges::count(found, MessageId::odbcConnectFailed) == std::ssize(found);
        if (!isDatabaseSilent) std::ranges::copy(found, std::back_inserter(errors));
        if (!loaded && !isDatabaseSilent && failOnLoadError) {
            state_->editLock.leave();
            return nullptr;
        }
    }
    return std::make_unique<EditSession>(*this);
}

bool Accounts::endEdit(EditHandle& session, Errors& errors) {
    if (!session) return true;
    if (state_->systems.general.get()->accountPath.empty()) {
        errors.push_back(MessageId::accountDirectoryAccessFailed);
        return false;
    }
    if (!state_->accountRoot.provide(state_->get()->accountRoot)) {
        errors.push_back(MessageId::accountsDirectorySaveAccessFailed);
        return false;
    }
    if (const auto kept = state_->accountRoot.keepNewMailboxes(session->changes_->newMailboxes); !kept) {
        constexpr auto failure = MessageId::accountsDirectorySaveAccessFailed;
        state_->log.logError("Save", {}, {failure, kept.cause()});
        errors.push_back(failure);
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

}  // namespace ovx
