#include "records/service/service_settings_listening.h"

#include <algorithm>

#include "address/address_rules.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

// 0 leaves the choice to the system. That is no setting for people, but what worked.
bool isPort(const std::string& port, int least) {
    const std::string_view digits = trim(port);  // "25,587" would be the first of them alone
    return !digits.empty() && std::ranges::all_of(digits, isDigit) && textToInt(port) >= least &&
           textToInt(port) <= 65535;
}
// Those that are none are left out; with none at all, the usual ones count.
void checkPorts(Checks& checks, ExtensionList& ports, MessageId error) {
    ExtensionList good;
    for (const std::string& port : ports.items())
        if (isPort(port, 0)) good.add(port);
    if (good.empty())
        checks.orUsual(ports, false, error);
    else
        checks.orElse(ports, good == ports, error, good);
    checks.orAsItIs(ports, std::ranges::all_of(ports.items(), [](const auto& port) { return isPort(port, 1); }), error);
}

}  // namespace

void ServiceSettingsListening::check(Checks& checks) {
    if (!enabled) return;
    checkPorts(checks, ports, errorFor(MessageId::invalidSmtpPort));
    checks.orUsual(maxConnections, maxConnections > 0, errorFor(MessageId::smtpMaxConnectionsIsZero));
    checks.orUsual(idleTimeout, idleTimeout >= 5, errorFor(MessageId::invalidSmtpTimeout));
    const auto hasOwnAddresses = [this] { return bindMethod.value != ownAddresses || !bindIPs.empty(); };
    checks.orUsual(bindMethod, hasOwnAddresses(), errorFor(MessageId::invalidSmtpBindIP));
    if (useSSLImplicit) checkPorts(checks, sslPorts, errorFor(MessageId::invalidSmtpSSLPort));
    // The service tells what it cannot use, and offers no TLS until it can.
    checks.orAsItIs(sslCertificate, !usesTLS() || !sslCertificate.empty(),
                    errorFor(MessageId::invalidSmtpSSLCertificate));

    ExtensionList addresses;
    for (const std::string& address : bindIPs.items()) {
        std::string name = address;
        std::erase(name, ':');  // of IPv6
        if (isValidMailDomain(name)) addresses.add(address);
    }
    checks.orElse(bindIPs, addresses == bindIPs, errorFor(MessageId::illegalCharactersInSmtpBindIP), addresses);
    checks.orUsual(bindMethod, hasOwnAddresses(), errorFor(MessageId::invalidSmtpBindIP));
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
