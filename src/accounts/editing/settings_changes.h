#pragma once
#include "accounts/state/open_accounts.h"
#include "records/store/account_settings.h"
namespace ovx {

// A saved change is taken back: the parts that are still as `after` has them become as they were `before`.
void takeBackAccountSettings(OpenAccounts& accounts, const EmailAddress& address, const AccountSettings& before,
                             AccountSettings after);

}  // namespace ovx
