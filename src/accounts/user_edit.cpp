#include "accounts/user_edit.h"

#include <algorithm>

#include "core/settings/edited_record.h"
namespace ovx {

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

void putChange(const UserEdit& shown, const UserEdit& made, UserEdit& now) {
    putChange(shown.user, made.user, now.user);
    putChange(shown.domain, made.domain, now.domain);
    putChange(shown.aliases, made.aliases, now.aliases);
    AccountSettings::eachPart(
        [&](auto part) { putChange(shown.settings.*part, made.settings.*part, now.settings.*part); });
}
bool changesList(const UserEdit& now, const UserEdit& made) {
    bool changes = changesList(now.aliases, made.aliases);
    AccountSettings::eachPart(
        [&](auto part) { changes = changes || changesList(now.settings.*part, made.settings.*part); });
    return changes;
}

}  // namespace ovx
