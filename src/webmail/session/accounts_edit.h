#pragma once
#include <functional>

#include "accounts/accounts.h"

// A request's change of the registry: whole and saved, or not at all.
namespace ovx {

Result<EditHandle> beginAccountsEdit(Accounts& accounts);

// Saves what `change` has come to. One that was refused, was made only in part or cannot be saved is taken back, and
// answers why.
AccountChange endAccountsEdit(Accounts& accounts, EditHandle session, AccountChange change);

// The same for a user who has just been `entered`, after a last step. When he is taken back, his new folder goes too.
AccountChange endNewUser(Accounts& accounts, EditHandle session, const UserEdit& user, AccountChange entered,
                         const std::function<AccountChange(EditSession&)>& complete = {});

}  // namespace ovx
