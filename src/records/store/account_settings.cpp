#include "records/store/account_settings.h"
namespace ovx {

Status AccountSettings::validate() const {
    const Status all[] = {autoResponses.validate(), personalData.validate(),   addressBook.validate(),
                          signatures.validate(),    pop3Retrievals.validate(), redirection.validate(),
                          filter.validate(),        options.validate()};
    for (const Status& status : all)
        if (!status) return status;
    return {};
}

}  // namespace ovx
