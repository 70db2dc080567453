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

Status Group::validate() const {
    const bool namedWell = isMadeOf(name.str(), "!#$%&-='+^_`{}~.@");
    if (!namedWell && !hasName(defaultGroupName)) return MessageId::invalidGroupName;
    if (enableUsers && useOnlyWebMailDomain && !isValidMailDomain(onlyWebMailDomain.str()))
        return MessageId::invalidWebmailDomainName;
    return {};
}

DailySendLimits Group::getSendLimits() const {
    DailySendLimits limits;
    if (useMaxMailSendsPerDay) limits.mails = maxMailSendsPerDay;
    if (useMaxMailSendsPerDayKB) limits.kb = maxMailSendsPerDayKB;
    return limits;
}

}  // namespace ovx
