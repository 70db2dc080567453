#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/settings/checks.h"
#include "core/text/extension_list.h"
#include "net/ip_gate.h"
#include "records/service/service_settings.h"
namespace ovx {

// Where and how a protocol server listens, and whom it lets in. Each protocol's settings derive from it and give their
// own ports and time-out.
// clang-format off
struct ServiceSettingsListening : ServiceSettings {
    struct Protocol {
        int              index;  // SMTP, POP3, IMAP4, WebMail, LDAP, Remote Admin: chooses among six texts of one error
        std::string_view ports, sslPorts;
        unsigned         idleTimeout = 300;
    };
    explicit ServiceSettingsListening(const Protocol& p)
        : ports(p.ports), idleTimeout(p.idleTimeout), sslPorts(p.sslPorts), serviceIndex(p.index) {}

    enum BindMethod : unsigned { asGeneral = 0, allAddresses = 1, ownAddresses = 2 };

    ExtensionList   ports;
    unsigned        maxConnections = 200;  // on the plain ports, and as many again on the TLS ports
    unsigned        idleTimeout;           // seconds
    Choice<0, 2, 0> bindMethod;            // a BindMethod
    ExtensionList   bindIPs;
    bool            useAntiHammering = false;
    bool            useSSLExplicit   = false;  // STARTTLS on the plain ports
    bool            useSSLImplicit   = false;
    ExtensionList   sslPorts;
    std::string     sslCertificate;      // its name in the certificates' folder, without an extension
    bool            useSafeIPs = false;  // they pass even when they are blocked
    IPGate          safeIPs;
    bool            useBlockedIPs = false;
    IPGate          blockedIPs;
    int             serviceIndex;

    bool operator==(const ServiceSettingsListening&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettings::eachField(r, field);
        field("ports",            r.ports, "port");
        field("maxconnections",   r.maxConnections);
        field("idletimeout",      r.idleTimeout);
        field("bindmethod",       r.bindMethod);
        field("bindips",          r.bindIPs);
        field("useantihammering", r.useAntiHammering);
        field("usesslexplicit",   r.useSSLExplicit);
        field("usesslimplicit",   r.useSSLImplicit);
        field("sslports",         r.sslPorts, "sslport");
        field("sslcertificate",   r.sslCertificate);
        field("usesafeips",       r.useSafeIPs);
        field("safeips",          r.safeIPs);
        field("useblockedips",    r.useBlockedIPs);
        field("blockedips",       r.blockedIPs);
    }

    void check(Checks& checks);  // a disabled record is valid
    std::vector<std::string> describe() const;

    bool usesTLS() const { return enabled && (useSSLExplicit || useSSLImplicit); }
    Status noCertificate(std::string why) const { return {errorFor(MessageId::invalidSmtpSSLCertificate), std::move(why)}; }

protected:
    MessageId errorFor(MessageId firstOfSix) const { return MessageId(int(firstOfSix) + serviceIndex); }
};
// clang-format on

}  // namespace ovx
