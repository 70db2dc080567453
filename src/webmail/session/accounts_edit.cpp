#include "webmail/session/accounts_edit.h"

#include "accounts/user_edit.h"
#include "core/files/folders.h"
namespace ovx {

Result<EditHandle> beginAccountsEdit(Accounts& accounts) {
    Accounts::Errors errors;
    if (EditHandle session = accounts.beginEdit(true, errors)) return session;
    return errors.empty() ? MessageId::accountsDirectoryLocked : errors.front();
}

AccountChange endAccountsEdit(Accounts& accounts, EditHandle session, AccountChange change) {
    Accounts::Errors errors;
    if (change && change.warning) change.status = *change.warning;
    if (change && !accounts.endEdit(session, errors))
        change.status = errors.empty() ? MessageId::anErrorOccurred : errors.front();
    accounts.cancelEdit(session);
    return change;
}

AccountChange endNewUser(Accounts& accounts, EditHandle session, const UserEdit& user, AccountChange entered,
                         const std::function<AccountChange(EditSession&)>& complete) {
    if (!entered) return entered;  // whoever has that name, he is not this one
    const auto record = accounts.getUserRecord(user.user.name.str(), user.domain.str());
    if (complete && !entered.warning) entered = complete(*session);
    AccountChange ended = endAccountsEdit(accounts, std::move(session), std::move(entered));
    if (!ended && record) (void)deleteFolder(record->dir);
    return ended;
}

}  // namespace ovx
