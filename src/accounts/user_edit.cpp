#include "accounts/user_edit.h"

#include <algorithm>

namespace ovx {

bool UserEdit::operator==(const UserEdit& other) const {
    return user == other.user && domain == other.domain && aliases == other.aliases && settings == other.settings;
}

void UserEdit::beginEdit() {
    asRead.reset();
    asRead = std::make_shared<const UserEdit>(*this);
}

Status UserEdit::addAlias(const EmailAddress& address) {
    if (!address.isValid()) return MessageId::invalidEmailAddressFormat;
    aliases.put(address);
    return {};
}

Status UserEdit::validate(const User* userBefore, const AccountSettings* settingsBefore) const {
    if (const Status valid = user.validate(userBefore); !valid) return valid;
    if (const Status valid = settings.validate(settingsBefore); !valid) return valid;
    const AccountOptions& options = settings.options;
    if (options.useWebMailDefaultFromAddress && !(settingsBefore && options == settingsBefore->options) &&
        std::find(aliases.begin(), aliases.end(), options.webMailDefaultFromAddress) == aliases.end())
        return MessageId::webmailFromMustBeAlias;
    return {};
}

}  // namespace ovx
