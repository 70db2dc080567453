#include "records/store/account_settings.h"
namespace ovx {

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
