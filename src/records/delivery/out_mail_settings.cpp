#include "records/delivery/out_mail_settings.h"
namespace ovx {

const OutgoingRoute* OutMailSettings::findStaticRoute(std::string_view domain) const {
    const StaticRoute* found = useStaticRoutes ? staticRoutes.find(domain) : nullptr;
    return found && found->enabled ? &found->route : nullptr;
}
const OutMailDKIM* OutMailSettings::findDkim(std::string_view senderDomain) const {
    const OutMailDKIM* found = dkim.find(senderDomain);
    return found || dkimDefaultDomain.empty() ? found : dkim.find(dkimDefaultDomain);
}

void OutMailSettings::check(Checks& checks) {
    if (!enabled) return;
    route.check(checks);
    checks.orUsual(queueLifeMins, queueLifeMins > 0, MessageId::queueLifeTooShort);
    checks.orUsual(resendDelayMins, resendDelayMins > 0, MessageId::resendDelayTooShort);
    checks.orUsual(maxQueueSize, maxQueueSize > 0, MessageId::maxQueueSizeIsZero);
    checks.orUsual(maxRcptPerTransaction, maxRcptPerTransaction > 0, MessageId::maxRecipientsPerTransactionIsZero);
    checks.orOff(useDefaultLocalIp, defaultLocalIp, !defaultLocalIp.empty(), MessageId::invalidDefaultLocalIP);
    staticRoutes.changeEach(
        [&](StaticRoute& entry) { checks.orEntryOff(staticRoutes, entry.domain, entry.enabled, entry.validate()); });
    dkim.changeEach(
        [&](OutMailDKIM& entry) { checks.orEntryOff(dkim, entry.domain, entry.enabled, entry.validate()); });
}

std::vector<std::string> OutMailSettings::describe() const {
    std::vector<std::string> lines = ServiceSettings::describe();
    lines.push_back("Queue Life (Minutes): " + std::to_string(queueLifeMins));
    lines.push_back("Resend Delay (Minutes): " + std::to_string(resendDelayMins));
    lines.push_back("Maximum Queue Size: " + std::to_string(maxQueueSize));
    lines.push_back("Maximum Connections: " + std::to_string(maxOutboundConnections));
    if (route.isRelay()) {
        lines.push_back("Method: Relay");
        lines.push_back("Relay Host: " + route.relayHost + ":" + std::to_string(route.relayPort));
    } else {
        lines.push_back("Method: Independent");
        lines.push_back("Use DNSs: " + (route.useDns ? route.dns.join(';') : "Auto-detect"));
    }
    lines.push_back("Static Routes: " + (useStaticRoutes ? std::to_string(staticRoutes.size()) : "Disabled"));
    if (useDkim) {
        lines.push_back("DKIM Domains: " + std::to_string(dkim.size()));
        if (!dkimDefaultDomain.empty()) lines.push_back("DKIM Default Domain: " + dkimDefaultDomain);
    } else {
        lines.push_back("DKIM: Disabled");
    }
    return lines;
}

}  // namespace ovx
