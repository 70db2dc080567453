#include "records/delivery/outgoing_route.h"

#include "address/address_rules.h"
namespace ovx {
namespace {
bool isPort(int port) { return port >= 1 && port <= 65535; }
}  // namespace

void OutgoingRoute::readValues(const SettingsFileIni& section) {
    bool ssl = useSsl, required = requireSsl;
    if (const auto version = section.getUInt("sslversion"); version && *version <= 5) ssl = *version != 0;
    if (const auto mode = section.getInt("sslmode"); mode && *mode >= 0 && *mode <= 6) {
        ssl = *mode != 0;
        required = *mode >= 1 && *mode <= 3;
    }
    if (!section.contains("usessl")) useSsl = ssl;
    if (!section.contains("requiressl")) requireSsl = required;
}

void OutgoingRoute::check(Checks& checks) {
    if (!isRelay()) return checks.orOff(useDns, dns, !dns.empty(), MessageId::noOutMailDNS);
    checks.orAsItIs(relayHost, !relayHost.empty(), MessageId::noRelayHost);  // the mail waits for it
    checks.orUsual(relayPort, isPort(relayPort), MessageId::invalidRelayPort);
    checks.orUsual(implicitSslPort, isPort(implicitSslPort), MessageId::invalidImplicitSSLPort);
}

Status StaticRoute::validate() const {
    if (!isValidMailDomain(domain)) return MessageId::invalidStaticRouteDomain;
    if (!enabled) return {};
    if (const Status valid = route.validate(); !valid) return valid;
    if (useQueueLifeMins && queueLifeMins == 0) return MessageId::staticRouteLifeTooShort;
    if (useResendDelayMins && resendDelayMins == 0) return MessageId::staticRouteResendDelayTooShort;
    return {};
}

Status OutMailDKIM::validate() const {
    if (!isValidMailDomain(domain)) return MessageId::invalidDkimDomain;
    if (enabled && selector.empty()) return MessageId::invalidDkimSelector;
    return {};
}

Status DomainLocalIp::validate() const {
    if (!isValidMailDomain(domain)) return MessageId::invalidLocalIPDomain;
    if (ip.empty()) return MessageId::invalidLocalIP;
    return {};
}

}  // namespace ovx
