#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey outMailErrors[] = {
    {MessageId::queueLifeTooShort,                 "errorOutMailQueueLifeTooShort"},
    {MessageId::resendDelayTooShort,               "errorOutMailResendDelayTooShort"},
    {MessageId::noOutMailDNS,                      "errorOutMailNoDNS"},
    {MessageId::noRelayHost,                       "errorOutMailNoRelayHost"},
    {MessageId::invalidRelayPort,                  "errorOutMailBadRelayPort"},
    {MessageId::invalidImplicitSSLPort,            "errorOutMailBadImplicitSSLPort"},
    {MessageId::maxQueueSizeIsZero,                "errorOutMailMaxQueueSizeTooShort"},
    {MessageId::maxRecipientsPerTransactionIsZero, "errorOutMailMaxRecipientsPerTransactionTooShort"},
    {MessageId::invalidDefaultLocalIP,             "errorOutMailDefaultLocalIPInvalidIP"},
    {MessageId::localIPDomainAlreadyExists,        "errorOutMailLocalIPAlreadyExists"},
    {MessageId::invalidLocalIPDomain,              "errorOutMailLocalIPInvalidDomain"},
    {MessageId::invalidLocalIP,                    "errorOutMailLocalIPInvalidIP"},
    {MessageId::staticRouteAlreadyExists,          "errorOutMailStaticRouteAlreadyExists"},
    {MessageId::invalidStaticRouteDomain,          "errorOutMailStaticRouteInvalidDomain"},
    {MessageId::staticRouteLifeTooShort,           "errorOutMailStaticRouteQueueLifeTooShort"},
    {MessageId::staticRouteResendDelayTooShort,    "errorOutMailStaticRouteResendDelayTooShort"},
    {MessageId::dkimDomainAlreadyExists,           "errorOutMailDKIMAlreadyExists"},
    {MessageId::invalidDkimDomain,                 "errorOutMailDKIMInvalidDomain"},
    {MessageId::invalidDkimSelector,               "errorOutMailDKIMInvalidSelector"},
};
// clang-format on

void localIpFields(Fields& field, DomainLocalIp& l) {
    field("domain", l.domain);
    field("ip", l.ip);
}

void staticRouteFields(Fields& field, StaticRoute& r) {
    field("enabled", r.enabled);
    field("domain", r.domain);
    field("useQueueLifeMins", r.useQueueLifeMins);
    field("queueLifeMins", r.queueLifeMins);
    field("useResendDelayMins", r.useResendDelayMins);
    field("resendDelayMins", r.resendDelayMins);
    field.nested("route", r.route, routeFields);
}

void staticRoutes(Fields& field, std::string_view key, OutMailSettings& s) {
    field.records(key, s.staticRoutes, staticRouteFields, [&](const JsonValue& element, const auto& stored) {
        const std::string_view original = element.get("originalDomain").viewText(),
                               domain = original.empty() ? element.get("domain").viewText() : original;
        StaticRoute route;
        route.route.relayPass = getStaticRoutePassword(stored.find(domain), domain);
        (void)fieldsFromJson(element, route, staticRouteFields);
        return s.staticRoutes.add(route);
    });
}

template <class Entry, MessageId taken, class Table>
void plainEntries(Fields& field, std::string_view key, DomainEntries<Entry, taken>& list, Table&& table) {
    field.records(key, list, table, [&](const JsonValue& element, const auto&) {
        return list.add(recordFromJson<Entry>(element, table, Strictness::loose));
    });
}

auto dkimTable(DKIMKeys& keys) {
    return [&keys](Fields& field, OutMailDKIM& d) {
        field("enabled", d.enabled);
        field("domain", d.domain);
        field("selector", d.selector);
        field.shown("publicKey", [&] { return keys.getPublicKey(d.domain); });
    };
}

auto outMailTable(RAApi& api) {
    return [&api](Fields& field, OutMailSettings& s) { outMailFields(field, s, api.context().dkimKeys); };
}

}  // namespace

// clang-format off
void routeFields(Fields& field, OutgoingRoute& r) {
    field.choice("method",                  r.method.value, {"independent", "relay"});
    field("useDNS",                         r.useDns);
    field("dns",                            r.dns);
    field("tryOnlyFirstMXHostThatConnects", r.tryOnlyFirstMxHostThatConnects);
    field("tryAutoDetectIfGivenDNSFail",    r.tryAutoDetectIfGivenDnsFail);
    field("tryParentDomainIfNoMXFound",     r.tryParentDomainIfNoMxFound);
    field("tryDomainIfNoMXFound",           r.tryDomainIfNoMxFound);
    field("relayHost",                      r.relayHost);
    field("relayPort",                      r.relayPort);
    field("useRelaySMTPAuth",               r.useRelaySmtpAuth);
    field("relayUser",                      r.relayUser);
    field("relayPass",                      r.relayPass);
    field("useSSL",                         r.useSsl);
    field("useImplicitSSL",                 r.useImplicitSsl);
    field("implicitSSLPort",                r.implicitSslPort);
    field("requireSSL",                     r.requireSsl);
}

void outMailFields(Fields& field, OutMailSettings& s, DKIMKeys& keys) {
    field("isEnabled", s.enabled);
    routeFields(field, s.route);
    field("queueLifeMins",                      s.queueLifeMins);
    field("resendDelayMins",                    s.resendDelayMins);
    field("maxQueueSize",                       s.maxQueueSize);
    field("maxOutboundConnections",             s.maxOutboundConnections);
    field("maxRecipientsPerTransaction",        s.maxRcptPerTransaction);
    field("useSendWarningMails",                s.useSendWarningMails);
    field("sendWarningMailsAfterMins",          s.sendWarningMailsAfterMins);
    field("attachOriginalMailToWarningMail",    s.attachOriginalMailToWarningMail);
    field("useSendFailureMails",                s.useSendFailureMails);
    field("attachOriginalMailToFailureMail",    s.attachOriginalMailToFailureMail);
    field("useSendTransmissionConfirmation",    s.useSendTransmissionConfirmation);
    field("useRecipientFailApplication",        s.useRecipientFailApplication);
    field("recipientFailApplicationPath",       s.recipientFailApplicationPath);
    field("recipientFailApplicationParameters", s.recipientFailApplicationParameters);
    field("recipientFailApplicationHideWindow", s.recipientFailApplicationHideWindow);
    field("useDefaultLocalIP",                  s.useDefaultLocalIp);
    field("defaultLocalIP",                     s.defaultLocalIp);
    field("useStaticRoutes",                    s.useStaticRoutes);
    field("useDKIM",                            s.useDkim);
    field("dkimDefaultDomain",                  s.dkimDefaultDomain);
    plainEntries(field, "localIPs", s.localIps, localIpFields);
    staticRoutes(field, "staticRoutes", s);
    plainEntries(field, "dkims", s.dkim, dkimTable(keys));
}
// clang-format on

Password getStaticRoutePassword(const StaticRoute* route, std::string_view domain) {
    return route && route->domain == domain ? route->route.relayPass : Password();
}

BaseVM getOutMail(RAApi& api) {
    BaseVM reply = showSettings<OutMailSettings>(api, outMailTable(api));
    reply.data["domains"] = jsonList(api.accounts().getDomainNames());
    return reply;
}
BaseVM postOutMail(RAApi& api) {
    return answerSave(api, "Update OutMail Settings", updateFromForm<OutMailSettings>(api, outMailTable(api)),
                      outMailErrors);
}

}  // namespace ovx
