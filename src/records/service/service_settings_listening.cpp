#include "records/service/service_settings_listening.h"

#include <algorithm>

#include "address/address_rules.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

bool arePorts(const ExtensionList& ports) {
    return !ports.empty() && std::all_of(ports.items().begin(), ports.items().end(), [](const std::string& port) {
        const std::string_view digits = trim(port);  // "25,587" would be the first of them alone
        return textToInt(port) >= 1 && textToInt(port) <= 65535 && std::ranges::all_of(digits, isDigit);
    });
}

}  // namespace

Status ServiceSettingsListening::validate() const {
    if (!enabled) return {};
    if (!arePorts(ports)) return errorFor(MessageId::invalidSmtpPort);
    if (maxConnections == 0) return errorFor(MessageId::smtpMaxConnectionsIsZero);
    if (idleTimeout < 5) return errorFor(MessageId::invalidSmtpTimeout);
    if (bindMethod.value == ownAddresses && bindIPs.empty()) return errorFor(MessageId::invalidSmtpBindIP);
    if (useSSLImplicit && !arePorts(sslPorts)) return errorFor(MessageId::invalidSmtpSSLPort);
    if ((useSSLImplicit || useSSLExplicit) && sslCertificate.empty())
        return errorFor(MessageId::invalidSmtpSSLCertificate);

    std::string addresses = bindIPs.join();
    std::erase_if(addresses, [](char c) { return c == ';' || c == ':'; });
    if (!addresses.empty() && !isValidMailDomain(addresses)) return errorFor(MessageId::illegalCharactersInSmtpBindIP);
    return {};
}

std::vector<std::string> ServiceSettingsListening::describe() const {
    std::vector<std::string> lines = ServiceSettings::describe();
    lines.push_back("Listen on Ports: " + ports.join());
    switch (bindMethod.value) {
        case asGeneral: lines.push_back("Listen on IP: Same as General"); break;
        case allAddresses: lines.push_back("Listen on IP: All IPs"); break;
        default: lines.push_back("Listen on IP: " + bindIPs.join());
    }
    lines.push_back("Implicit SSL Ports: " + (useSSLImplicit ? sslPorts.join() : "Disabled"));
    const bool restricted = useBlockedIPs && blockedIPs.getEntryCount() > 0;
    lines.push_back(restricted ? "IP Restrictions: Enabled" : "IP Restrictions: None");
    lines.push_back("Maximum Connections: " + uintToString(maxConnections));
    return lines;
}

}  // namespace ovx
