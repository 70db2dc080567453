#include "gui/pages/services/listening.h"

#include "core/crypto/certificate_files.h"
#include "gui/pages/ip_gate_list.h"
#include "platform/files.h"
namespace ovx {
using namespace form;

// clang-format off
PageServiceListening::PageServiceListening(SettingsNode& node, ServiceSettingsListening& s, SSLOffer ssl)
    : SettingsPage(node, toQt(node.caption())) {
    const auto marked = [](const QString& text, bool lacking) { return lacking ? text + " (Unavailable)" : text; };
    const std::vector<std::string> certificates = listCertificateNames(certificateFolder);
    const auto usesSSL = [&s] { return s.useSSLExplicit || s.useSSLImplicit; };
    const auto advice = [usesSSL, hasNone = certificates.empty()] {
        return hasNone && usesSSL() ? "There is none yet. Create or import one under SSL certificates." : "";
    };
    setRows({
        check("&Enable service", s.enabled).master(),
        columns({
            group("Port configuration", {
                lines("&Ports",                   s.ports),
                number("&Maximum connections",    s.maxConnections),
                number("Idle &timeout (seconds)", s.idleTimeout),
            }),
        }, {
            group("Bind to IP address", {
                radio("&Use server default (recommended)",   s.bindMethod.value, s.asGeneral),
                radio("&Bind to all available IP addresses", s.bindMethod.value, s.allAddresses),
                radio("&Listen only on IP addresses",        s.bindMethod.value, s.ownAddresses).under({
                    lines({}, s.bindIPs),
                }),
            }),
        }),
        group(marked("SSL / TLS Options", ssl == SSLOffer::none), {
            columns({
                check(marked("Use E&xplicit SSL", ssl == SSLOffer::implicitOnly), s.useSSLExplicit)
                    .when([ssl] { return ssl == SSLOffer::both; }),
                check("Use &implicit SSL", s.useSSLImplicit).under({
                    lines("SSL p&orts", s.sslPorts),
                }),
            }, {
                choice("&Certificate", s.sslCertificate, certificates).when(usesSSL),
                status(advice),
            }),
        }).when([ssl] { return ssl != SSLOffer::none; }),
        group("Anti-hammering", {
            check("Enable &anti-hammering", s.useAntiHammering),
        }),
    });
}

PageIPRestrictions::PageIPRestrictions(SettingsNode& node, ServiceSettingsListening& s)
    : SettingsPage(node, "IP restrictions", "ip-address-restrictions") {
    setRows({
        group("Blocked IP addresses", {
            check("&Enable blocked IP addresses", s.useBlockedIPs).under({
                ipGateList(this, node, s.blockedIPs, IPListKind::blocked),
            }),
        }),
        group("Safe IP addresses: overrule blocked IP addresses", {
            check("Enable &safe IP addresses", s.useSafeIPs).under({
                ipGateList(this, node, s.safeIPs, IPListKind::safe),
            }),
        }),
    });
}
// clang-format on

void dropMissingCertificate(ServiceSettingsListening& settings) {
    if (platform::fileIsAbsent(getCertificatePath(certificateFolder, settings.sslCertificate)))
        settings.sslCertificate.clear();
}

}  // namespace ovx
