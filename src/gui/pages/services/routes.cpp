#include "gui/pages/domain_entry_list.h"
#include "gui/pages/services/out_mail_pages.h"
#include "gui/tools/tool_dialogs.h"
namespace ovx {
using namespace form;

Row routeRows(QWidget* owner, SettingsNode& node, OutgoingRoute& r, const std::string& what, const QString& useSSL) {
    const auto testDNS = [owner, &node, &r] {
        if (!confirmRemoteTest(owner, "Test DNS", "DNS", "remote hosts")) return;
        const auto tool = r.useDns ? BasicToolMode::testListedDNSServers : BasicToolMode::testDetectedDNSServers;
        runBasicTool(owner, node.system(), tool, listToLines(r.dns), {}, node.sheet().helpTopic());
    };
    const auto testRoute = [owner, what, &node, &r] {
        if (confirmRemoteTest(owner, "Test " + what, what, "remote location")) runRouteTest(owner, node.system(), r);
    };
    // clang-format off
    return group("Outgoing route", {
        columns({
            radio("&Independent mode", r.method.value, r.toMXHosts).under({
                radio("&Auto-detect DNS hosts (recommended)", r.useDns, false),
                radio("Use D&NS hosts",                       r.useDns, true).under({lines({}, r.dns)}),
                button("Test DNS", testDNS),
                check("Try only &first MX host that connects",          r.tryOnlyFirstMxHostThatConnects),
                check("Try parent &domain's MX records if no MX found", r.tryParentDomainIfNoMxFound),
                check("Try auto-detect if specified DNS fails",         r.tryAutoDetectIfGivenDnsFail),
                check("Try domain if no M&X found",                     r.tryDomainIfNoMxFound),
            }),
        }, {
            radio("&Relay mode", r.method.value, r.toRelay).under({
                text("SMTP relay &host",   r.relayHost),
                number("SMTP relay p&ort", r.relayPort),
                check("Use &SMTP authentication", r.useRelaySmtpAuth).under({
                    text("&User",         r.relayUser),
                    password("&Password", r.relayPass),
                }),
            }),
            group("In both modes", {
                check(useSSL, r.useSsl).under({
                    check("Try impli&cit SSL port", r.useImplicitSsl).beside({number({}, r.implicitSslPort)}),
                    check("Only allo&w secure connections", r.requireSsl),
                }),
            }),
        }),
        button("&Test outgoing route", testRoute),
    });
}

namespace {

struct DlgStaticRoute : SettingsDialog {
    DlgStaticRoute(QWidget* owner, SettingsNode& node, std::string_view title, StaticRoute& r)
        : SettingsDialog(owner, node, title, "OutgoingEmail#add-edit-static-route") {
        const auto isOn = [&r] { return r.enabled; };
        setRows({
            columns({
                check("&Enable static route", r.enabled),
                text("&Domain", r.domain).when(isOn),
            }, {
                group("Outgoing email queue", {
                    check("&Lifetime (minutes)",     r.useQueueLifeMins).beside({number({}, r.queueLifeMins)}),
                    check("Resend dela&y (minutes)", r.useResendDelayMins).beside({number({}, r.resendDelayMins)}),
                }).when(isOn),
            }),
            routeRows(this, node, r.route, "static route", "Use SSL").when(isOn),
        }, 54);
    }
};
// clang-format on

}  // namespace

PageOutMailStaticRoutes::PageOutMailStaticRoutes(SettingsNode& node, OutMailSettings& s)
    : SettingsPage(node, "Static routes", "static-routes") {
    const DomainEntryList<DlgStaticRoute, decltype(s.staticRoutes)> editor{
        this,
        node,
        s.staticRoutes,
        {"<New Static Route>", "Add static route", "Edit static route", "Delete static routes",
         "Are you sure you want to delete the selected static routes?"}};
    add = [editor] { editor.add(); };
    const auto itemOf = [](const StaticRoute& route) { return ListItem{{route.domain}, route.enabled}; };
    // clang-format off
    setRows({
        check("Enable &static routes", s.useStaticRoutes),
        group("Static routes", {
            list({}, {.icon = Icon::route}, itemsOf(s.staticRoutes, itemOf), editor.commands()),
        }).when([&s] { return s.useStaticRoutes; }),
    });
    // clang-format on
}

}  // namespace ovx
