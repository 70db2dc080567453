#include "accounts/user_edit.h"

#include <algorithm>

namespace ovx {

bool UserEdit::operator==(const UserEdit& other) const {
    AccountSettings same = other.settings;
    return user == other.user && domain == other.domain && aliases == other.aliases && settings == same;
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
