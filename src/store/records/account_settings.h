#pragma once
#include "retrieval/records/pop3_retr_change_log.h"
#include "retrieval/records/pop3_retr_user.h"
#include "store/records/account_options.h"
#include "store/records/delivery_control.h"
#include "store/records/personal_data.h"
#include "store/records/signatures.h"
namespace ovx {

// Everything that the pages which edit a user show of the account itself.
// clang-format off
struct AccountSettings {
    AutoResponses     autoResponses;
    PersonalData      personalData;
    AddressBook       addressBook;
    Signatures        signatures;
    POP3RetrUser      pop3Retrievals;
    POP3RetrChangeLog pop3RetrievalChanges;  // what the pages did to them
    Redirection       redirection;
    AccountFilter     filter;
    AccountOptions    options;

    bool operator==(const AccountSettings&) const = default;
    Status validate() const;
};
// clang-format on

}  // namespace ovx
