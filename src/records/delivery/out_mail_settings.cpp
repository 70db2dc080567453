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

Status OutMailSettings::validate() const {
    if (!enabled) return {};
    if (const Status valid = route.validate(); !valid) return valid;
    if (queueLifeMins == 0) return MessageId::queueLifeTooShort;
    if (resendDelayMins == 0) return MessageId::resendDelayTooShort;
    if (maxQueueSize == 0) return MessageId::maxQueueSizeIsZero;
    if (maxRcptPerTransaction == 0) return MessageId::maxRecipientsPerTransactionIsZero;
    if (useDefaultLocalIp && defaultLocalIp.empty()) return MessageId::invalidDefaultLocalIP;
    for (const StaticRoute& entry : staticRoutes)
        if (const Status valid = entry.validate(); !valid) return valid;
    for (const OutMailDKIM& entry : dkim)
        if (const Status valid = entry.validate(); !valid) return valid;
    return {};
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
