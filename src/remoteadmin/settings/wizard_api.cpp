#include "records/remoteadmin/remote_admin_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey staticRouteErrors[] = {
    {MessageId::noOutMailDNS,                   "errorWizardStaticRouteNoDNS"},
    {MessageId::noRelayHost,                    "errorWizardStaticRouteNoRelayHost"},
    {MessageId::invalidRelayPort,               "errorWizardStaticRouteBadRelayPort"},
    {MessageId::invalidImplicitSSLPort,         "errorWizardStaticRouteBadImplicitSSLPort"},
    {MessageId::staticRouteAlreadyExists,       "errorWizardStaticRouteAlreadyExists"},
    {MessageId::invalidStaticRouteDomain,       "errorWizardStaticRouteInvalidDomain"},
    {MessageId::staticRouteLifeTooShort,        "errorWizardStaticRouteQueueLifeTooShort"},
    {MessageId::staticRouteResendDelayTooShort, "errorWizardStaticRouteResendDelayTooShort"},
};
// clang-format on

// Calls `step` with the record, the name and the table of each service, until one answers false.
template <class Step>
bool eachService(Step&& step) {
    const auto switchedBy = [](std::string_view key) {
        return [key](Fields& field, ServiceSettings& s) { field(key, s.enabled); };
    };
    const auto smtp = [](Fields& field, SMTPSettings& s) {
        field("useSMTP", s.enabled);
        field("useSMTPAuth", s.useSmtpAuth);
    };
    return step(std::type_identity<SMTPSettings>(), "SMTP", smtp) &&
           step(std::type_identity<POP3Settings>(), "POP3", switchedBy("usePOP3")) &&
           step(std::type_identity<IMAP4Settings>(), "IMAP4", switchedBy("useIMAP4")) &&
           step(std::type_identity<WebMailSettings>(), "WebMail", switchedBy("useWebMail")) &&
           step(std::type_identity<LDAPSettings>(), "LDAP", switchedBy("useLDAP")) &&
           step(std::type_identity<RemoteAdminSettings>(), "Remote Admin", switchedBy("useRemoteAdmin")) &&
           step(std::type_identity<OutMailSettings>(), "Outgoing Email", switchedBy("useOutMail"));
}

void newStaticRouteFields(Fields& field, StaticRoute& r) {
    field("enabled", r.enabled);
    field("domain", r.domain);
    routeFields(field, r.route);
    field("relayPass", r.route.relayPass.text);  // as it was posted: no mask stands for a stored one
}

}  // namespace

void newServiceFields(Fields& field) {
    eachService([&]<class Record>(std::type_identity<Record>, std::string_view, const auto& table) {
        Record settings;
        table(field, settings);
        return true;
    });
}

BaseVM getWizardServices(RAApi& api) {
    BaseVM reply;
    Fields field = Fields::writing(reply.data);
    eachService([&]<class Record>(std::type_identity<Record>, std::string_view, const auto& table) {
        Record settings = getCurrentSettings<Record>(api);  // not kept: a form of switches alone names what it changes
        table(field, settings);
        return true;
    });
    return reply;
}

// Each service is saved by itself: those before one that fails stay as they were posted.
BaseVM postWizardServices(RAApi& api) {
    Status saved;
    std::string_view failed;
    eachService([&]<class Record>(std::type_identity<Record>, std::string_view name, const auto& table) {
        saved = updateFromForm<Record>(api, table);
        if (!saved) failed = name;
        return bool(saved);
    });
    return answerSave(api, "Update Wizard Services", saved, {}, failed);
}

BaseVM getWizardStaticRoute(RAApi&) { return makeSaveResponse({}); }

BaseVM postWizardStaticRoute(RAApi& api) {
    StaticRoute route;
    (void)fieldsFromForm(api.form(), route, newStaticRouteFields);
    const Status saved = api.server().changeSettings<OutMailSettings>([&](OutMailSettings& settings) {
        const Status added = settings.staticRoutes.add(route);
        return added ? api.server().updateSettings(settings) : added;
    });
    return answerSave(api, "Create Wizard Static Route", saved, staticRouteErrors, route.domain);
}

}  // namespace ovx
