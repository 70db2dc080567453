#pragma once
#include <string>

#include "core/settings/checks.h"
#include "core/text/extension_list.h"
namespace ovx {

// How mail for other servers leaves this one.
// clang-format off
struct OutgoingRoute {
    static constexpr unsigned toMXHosts = 0, toRelay = 1;

    Choice<toMXHosts, toRelay, toMXHosts> method;

    bool          useDns = false;  // ask the name servers below, else those of the machine
    ExtensionList dns;
    bool          tryOnlyFirstMxHostThatConnects = false;
    bool          tryAutoDetectIfGivenDnsFail    = false;
    bool          tryParentDomainIfNoMxFound     = false;
    bool          tryDomainIfNoMxFound           = false;

    std::string relayHost;
    int         relayPort         = 25;
    bool        useRelaySmtpAuth  = false;
    std::string relayUser;
    Password    relayPass;

    bool useSsl          = false;  // STARTTLS, or TLS from the start with the switch below
    bool useImplicitSsl  = false;
    int  implicitSslPort = 465;
    bool requireSsl      = false;  // rather keep the mail than send it in the clear

    bool operator==(const OutgoingRoute&) const = default;
    bool isRelay() const { return method.value == toRelay; }
    bool usesAuth() const { return isRelay() && useRelaySmtpAuth; }
    bool requiresTLS() const { return requireSsl || (useSsl && usesAuth()); }
    // Whom an administrator names and insists on protecting must prove who it is; MX records cannot be trusted so far.
    bool verifiesPeer() const { return isRelay() && requireSsl; }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("method",                         r.method);
        field("usedns",                         r.useDns);
        field("dns",                            r.dns);
        field("tryonlyfirstmxhostthatconnects", r.tryOnlyFirstMxHostThatConnects);
        field("tryautodetectifgivendnsfail",    r.tryAutoDetectIfGivenDnsFail);
        field("tryparentdomainifnomxfound",     r.tryParentDomainIfNoMxFound);
        field("trydomainifnomxfound",           r.tryDomainIfNoMxFound);
        field("relayhost",                      r.relayHost);
        field("relayport",                      r.relayPort);
        field("userelaysmtpauth",               r.useRelaySmtpAuth);
        field("relayuser",                      r.relayUser);
        field("relaypass",                      r.relayPass);
        field("usessl",                         r.useSsl);
        field("useimplicitssl",                 r.useImplicitSsl);
        field("implicitsslport",                r.implicitSslPort);
        field("requiressl",                     r.requireSsl);
    }
    void readValues(const SettingsFileIni& section);  // what older files say about TLS

    void check(Checks& checks);
    Status validate() const { return firstFault(*this); }
};

// The route to one recipient domain.
struct StaticRoute {
    bool          enabled = true;
    std::string   domain;
    bool          useQueueLifeMins   = false;
    unsigned      queueLifeMins      = 180;
    bool          useResendDelayMins = false;
    unsigned      resendDelayMins    = 10;
    OutgoingRoute route;

    bool operator==(const StaticRoute&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",            r.enabled);
        field("domain",             r.domain);
        field("usequeuelifemins",   r.useQueueLifeMins);
        field("queuelifemins",      r.queueLifeMins);
        field("useresenddelaymins", r.useResendDelayMins);
        field("resenddelaymins",    r.resendDelayMins);
        field("route",              r.route);
    }
    // Older files may have a life of 0, which no mail would survive.
    void readValues(const SettingsFileIni&) { useQueueLifeMins = useQueueLifeMins && queueLifeMins > 0; }

    Status validate() const;  // a disabled one needs only its domain
};

// Signs the mail of one sender domain.
struct OutMailDKIM {
    bool        enabled = true;
    std::string domain, selector;

    bool operator==(const OutMailDKIM&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",  r.enabled);
        field("domain",   r.domain);
        field("selector", r.selector);
    }
    Status validate() const;
};

// The local address that connections for one sender domain's mail come from.
struct DomainLocalIp {
    std::string domain, ip;

    bool operator==(const DomainLocalIp&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("domain", r.domain);
        field("ip",     r.ip);
    }
    Status validate() const;
    std::string describe() const { return "'" + domain + "' binds to '" + ip + "'"; }
};
// clang-format on

}  // namespace ovx
