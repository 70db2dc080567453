#include "records/remoteadmin/remote_admin_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "tools/diagnostics/test_run.h"
namespace ovx {
namespace {

template <class Record>
void check(const TestRun& run, std::string_view system) {
    if (const Status valid = run.server.getSettings<Record>()->validate(); !valid)
        run.find(system, run.server.getMessage(valid.error()));
}

void checkSettingsRecords(const TestRun& run) {
    run.tell("Testing all settings...");
    check<AntivirusFilteringSettings>(run, "Antivirus Filtering");
    check<ContentFilteringSettings>(run, "Content Filtering");
    check<IMAP4Settings>(run, "IMAP4");
    check<LDAPSettings>(run, "LDAP");
    check<LoggingSettings>(run, "Logging");
    check<OutMailSettings>(run, "Outgoing Email");
    check<POP3RetrSettings>(run, "POP3 Retrievals");
    check<POP3Settings>(run, "POP3");
    if (run.server.getRemoteAdmin()) check<RemoteAdminSettings>(run, "Remote Admin");
    check<MailServerSettings>(run, "General");
    check<SMTPSettings>(run, "SMTP");
    check<WebMailSettings>(run, "WebMail");
}

void testSMTPSecurity(const TestRun& run) {
    run.tell("Testing SMTP security...");
    const auto smtp = run.server.getSettings<SMTPSettings>();
    if (smtp->enabled && !smtp->useSmtpAuth && !smtp->useRestrictRelayToIPs)
        run.find("SMTP", "The SMTP has no relay security features enabled.",
                 "Please enable either SMTP Auth or the Restricted to IPs options.");
}

void testLocalIp(const TestRun& run, std::string_view what, const std::string& address) {
    if (!TCPSocket(run.lookupMode()).listen(0, address))
        run.find("Outgoing Email", "Unable to bind to the " + std::string(what) + " '" + address + "'.",
                 "Check spelling and that the IP is locally assigned to this computer.");
}

void testOutgoingRoutes(const TestRun& run) {
    run.tell("Testing Outgoing Email routes...");
    const auto settings = run.server.getSettings<OutMailSettings>();
    if (!settings->enabled) return;
    run.tell("Testing Outgoing Email default route...");
    testRoute(run, settings->route, "Default Outgoing Route: ");
    for (const StaticRoute& own : settings->staticRoutes) {
        if (!settings->useStaticRoutes || !own.enabled || run.isStopped()) continue;
        run.tell("Testing Outgoing Email static route " + own.domain + "...");
        testRoute(run, own.route, "Static Route " + own.domain + ": ");
    }
    run.tell("Testing Outgoing Email local IP binding...");
    if (settings->useDefaultLocalIp) testLocalIp(run, "default local IP", settings->defaultLocalIp);
    for (const DomainLocalIp& binding : settings->localIps) testLocalIp(run, "local IP", binding.ip);
}

void testPOP3Retrievals(const TestRun& run) {
    run.tell("Testing POP3 Retrievals...");
    const auto settings = run.server.getSettings<POP3RetrSettings>();
    for (std::size_t i = 0; settings->enabled && i < settings->retrievals.size() && !run.isStopped(); ++i) {
        const POP3RetrConnection& connection = settings->retrievals[i].connection;
        if (!connection.enabled) continue;
        const std::string name = settings->retrievalListText(i, false);
        run.tell("Testing POP3 Retrieval " + name + "...");
        testPOP3Retrieval(run, connection, name + ": ");
    }
}

}  // namespace

void runDiagnostics(const TestRun& run) {
    for (const auto test :
         {checkSettingsRecords, testListeningPorts, testSMTPSecurity, testOutgoingRoutes, testPOP3Retrievals})
        if (!run.isStopped()) test(run);
}

}  // namespace ovx
