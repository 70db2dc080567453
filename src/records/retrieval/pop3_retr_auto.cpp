#include "records/retrieval/pop3_retr_auto.h"

#include <algorithm>
namespace ovx {
namespace {
constexpr unsigned mostConversions = 200;  // rules may run in a circle
}

Status POP3RetrAuto::HeaderDomain::validate() const {
    if (!isValidMailDomain(domain)) return MessageId::invalidPop3RetrDomain;
    if (convertDomain.empty() ? useConvertDomain : !isValidMailDomain(convertDomain))
        return MessageId::invalidPop3RetrConvertDomain;
    return {};
}
std::string POP3RetrAuto::HeaderDomain::describe() const {
    return useConvertDomain ? domain + " -> " + convertDomain : domain;
}

Status POP3RetrAuto::validate() const {
    if (const Status valid = connection.validate(); !valid) return valid;
    if (!std::ranges::all_of(forAddresses, &EmailAddress::isValid)) return MessageId::invalidEmailAddressFormat;
    if (!connection.enabled || !forAddresses.empty()) return {};
    if (!useHeaderAddresses) return MessageId::noDeliveryInformation;
    if (checkHeaders.empty()) return MessageId::noAddressHeaders;
    return domains.empty() ? Status(MessageId::noDeliveryInformation) : Status();
}

Status POP3RetrAuto::addForAddress(const EmailAddress& address) {
    if (!address.isValid()) return MessageId::invalidEmailAddressFormat;
    forAddresses.put(address);
    return {};
}
void POP3RetrAuto::setForAddresses(const std::vector<EmailAddress>& addresses) {
    // In their order each goes to the end; else a long list would be shifted for every one.
    std::vector<const EmailAddress*> sorted;
    for (const EmailAddress& address : addresses) sorted.push_back(&address);
    std::ranges::stable_sort(sorted, [](auto* a, auto* b) { return lessNoCase(a->getAddress(), b->getAddress()); });
    forAddresses.clear();
    for (const EmailAddress* address : sorted) forAddresses.put(*address);
}

bool POP3RetrAuto::convertHeaderAddress(EmailAddress& address) const {
    const HeaderDomain* rule = domains.find(address.getDomain());
    if (!rule) return false;
    for (unsigned converted = 0; rule && rule->useConvertDomain && converted < mostConversions; ++converted) {
        address.setDomain(rule->convertDomain);
        rule = domains.find(address.getDomain());
    }
    return true;
}

void readValue(const SettingsFileIni& file, std::string_view key, POP3RetrAuto::HeaderDomains& rules) {
    std::vector<POP3RetrAuto::HeaderDomain> stored;
    readValue(file, key, stored);
    rules.clear();
    for (const auto& rule : stored) (void)rules.add(rule);
}

}  // namespace ovx
