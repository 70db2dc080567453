#pragma once
#include "records/retrieval/pop3_retr_user.h"
#include "records/store/account_options.h"
#include "records/store/delivery_control.h"
#include "records/store/personal_data.h"
#include "records/store/signatures.h"
namespace ovx {

// Everything that the pages which edit a user show of the account itself.
// clang-format off
struct AccountSettings {
    AutoResponses     autoResponses;
    PersonalData      personalData;
    AddressBook       addressBook;
    Signatures        signatures;
    POP3RetrUser      pop3Retrievals;
    Redirection       redirection;
    AccountFilter     filter;
    AccountOptions    options;

    bool operator==(const AccountSettings&) const = default;
    Status validate(const AccountSettings* before = nullptr) const;  // parts that are as they were pass

    template <class Work>
    static void eachPart(Work&& work) {  // gets a pointer to each member
        work(&AccountSettings::autoResponses);
        work(&AccountSettings::personalData);
        work(&AccountSettings::addressBook);
        work(&AccountSettings::signatures);
        work(&AccountSettings::pop3Retrievals);
        work(&AccountSettings::redirection);
        work(&AccountSettings::filter);
        work(&AccountSettings::options);
    }
};
// clang-format on

}  // namespace ovx
