#include "accounts/whole_edit.h"

#include "accounts/user_edit.h"
#include "core/files/folders.h"
namespace ovx {

Status WholeEdit::begin() {
    Accounts::Errors errors;
    session_ = accounts_.beginEdit(true, errors);
    if (session_) {
        session_->editor = editor_;
        return {};
    }
    return errors.empty() ? MessageId::accountsDirectoryLocked : errors.front();
}
Status WholeEdit::end() {
    Accounts::Errors errors;
    if (accounts_.endEdit(session_, errors)) return {};
    cancel();
    return errors.empty() ? MessageId::anErrorOccurred : errors.front();
}
void WholeEdit::cancel() { accounts_.cancelEdit(session_); }

AccountChange WholeEdit::end(AccountChange change) {
    if (change && change.warning) change.status = *change.warning;
    if (change) change.status = end();
    cancel();
    return change;
}

AccountChange WholeEdit::endNewUser(const UserEdit& user, AccountChange entered,
                                    const std::function<AccountChange(EditSession&)>& complete) {
    if (!entered) return entered;  // whoever has that name, he is not this one
    const auto record = accounts_.getUserRecord(user.user.name.str(), user.domain.str());
    if (complete && !entered.warning) entered = complete(*session_);
    AccountChange ended = end(std::move(entered));
    if (!ended && record) (void)deleteFolder(record->dir);
    return ended;
}

}  // namespace ovx
