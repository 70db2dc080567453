#include "records/store/account_settings.h"
namespace ovx {

void AccountSettings::noteWhatIsGiven(const AccountSettings& before) {
    const auto note = [](const auto& was, const auto& is, auto& given) {
        if (!(is == was)) given = is;
    };
    const AddressBookEntry &was = before.personalData.card, &is = personalData.card;
    note(was.postalCode, is.postalCode, personalData.givenPostalCode);
    note(was.telephoneNumber, is.telephoneNumber, personalData.givenTelephone);
    note(before.options.passwordResetAnswer, options.passwordResetAnswer, options.givenPasswordResetAnswer);
}

Status AccountSettings::validate(const AccountSettings* before) const {
    const auto check = [&](auto AccountSettings::*part) {
        return before && this->*part == before->*part ? Status() : (this->*part).validate();
    };
    const Status all[] = {check(&AccountSettings::autoResponses),  check(&AccountSettings::personalData),
                          check(&AccountSettings::addressBook),    check(&AccountSettings::signatures),
                          check(&AccountSettings::pop3Retrievals), check(&AccountSettings::redirection),
                          check(&AccountSettings::filter),         check(&AccountSettings::options)};
    for (const Status& status : all)
        if (!status) return status;
    return {};
}

}  // namespace ovx
