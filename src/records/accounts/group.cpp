#include "records/accounts/group.h"

#include <array>

#include "address/address_rules.h"
#include "core/text/strings.h"

namespace ovx {

std::string_view getSpecialFolderName(unsigned kind) {
    static constexpr std::array<std::string_view, getSpecialFolderCount()> names{"Archive", "Sent", "Deleted", "Drafts",
                                                                                 "Junk E-mail"};
    return kind < names.size() ? names[kind] : std::string_view();
}

void Group::check(Checks& checks) {
    const bool namedWell = isMadeOf(name.str(), "!#$%&-='+^_`{}~.@");
    checks.orLeftOut(name, namedWell || hasName(defaultGroupName), MessageId::invalidGroupName);
    if (enableUsers)
        checks.orOff(useOnlyWebMailDomain, onlyWebMailDomain, isValidMailDomain(onlyWebMailDomain.str()),
                     MessageId::invalidWebmailDomainName);
}

DailySendLimits Group::getSendLimits() const {
    DailySendLimits limits;
    if (useMaxMailSendsPerDay) limits.mails = maxMailSendsPerDay;
    if (useMaxMailSendsPerDayKB) limits.kb = maxMailSendsPerDayKB;
    if (useMaxRecipientsPerDay) limits.recipients = maxRecipientsPerDay;
    return limits;
}

}  // namespace ovx
