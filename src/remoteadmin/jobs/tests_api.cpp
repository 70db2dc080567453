/*
 * Turns posted forms into test and lookup jobs that run in the session's tests slot. Each endpoint
 * reads its form into local values, picks a JobKind and goes through startTest or startLookup.
 * Both end in startTool, with a callback that carries the tool's lines into the job's status
 * record: as failures for a test, as plain lines for a lookup. Input that a lookup cannot use ends
 * in refuseJob instead, so that no tool is started for it.
 */
#include <algorithm>

#include "records/retrieval/pop3_retr_settings.h"
#include "remoteadmin/jobs/job_start.h"
#include "remoteadmin/settings/settings_endpoint.h"
#include "tools/basic_tools.h"
#include "tools/test_tool.h"
namespace ovx {
namespace {

// Every kind made here shares one slot and one error key; only the name and the log action differ.
constexpr JobKind test(std::string_view name, std::string_view logAction) {
    return {&RASessionState::testsSlot, name, logAction, "errorTestStartFailed"};
}

template <class Start>
BaseVM startTest(RAApi& api, const JobKind& kind, std::string details, Start&& start) {
    // Appends without clearing, so it counts on a record whose failures are still empty; filling
    // the same record twice would double the lines.
    const auto fill = [](const MailServerTestTool& tool, JobStatusRecord& status) {
        for (const TestResultLine& line : tool.getLines())
            status.failures.push_back({line.system, line.message, line.solution, line.removable});
    };
    return startTool<MailServerTestTool>(api, kind, StartDetails::ofSuccessAlone(std::move(details)), fill, start);
}

BaseVM startLookup(RAApi& api, const JobKind& kind, const StartDetails& details, BasicToolMode mode,
                   std::string_view items, std::string_view expected = {}) {
    const auto fill = [](const MailServerBasicTools& tool, JobStatusRecord& status) { status.lines = tool.getLines(); };
    // The lambda holds references to views of the caller's strings, so it may run only before
    // startLookup returns.
    return startTool<MailServerBasicTools>(api, kind, details, fill,
                                           [&](auto& tool) { return tool.start(mode, items, expected); });
}

BaseVM refuseLookup(RAApi& api, const JobKind& kind, std::string_view details) {
    constexpr MessageId withoutText{-1};
    return refuseJob(api, kind, details, withoutText);
}

std::string fieldOr(const POSTReader& form, std::string_view name, std::string_view otherwise) {
    // A field that was posted empty wins over the fallback: an empty "routeKind" gives "", an
    // absent one gives "main".
    return form.hasField(name) ? form.getField(name) : std::string(otherwise);
}

}  // namespace

BaseVM postTestRetrieval(RAApi& api) {
    const POSTReader form = api.form();
    // A copy, since `original` points into it until the password has been taken over.
    const auto stored = getCurrentSettings<POP3RetrSettings>(api).retrievals;
    // The form sends the host and user as they were before the edit, so the stored entry is found
    // even when the administrator has just changed either.
    const auto original = std::ranges::find_if(
        stored, [host = form.getField("originalHost"), user = form.getField("originalUser")](const POP3RetrAuto& r) {
            return r.connection.host.str() == host && r.connection.user.str() == user;
        });
    // The stored password goes in before the form is read, so that a newly typed one can replace
    // it. Without a stored match it starts out empty.
    POP3RetrConnection connection;
    if (original != stored.end()) connection.password = original->connection.password;  // what the mask stands for
    (void)fieldsFromForm(form, connection, remoteLoginFields, Absent::clears);
    return startTest(api, test("retrievals", "Test POP3 Retrieval"), connection.host,
                     [&](auto& tool) { return tool.startPOP3RetrievalTest(connection); });
}

BaseVM postTestRoute(RAApi& api) {
    const POSTReader form = api.form();
    const std::string routeKind = fieldOr(form, "routeKind", "main");
    const auto stored = getCurrentSettings<OutMailSettings>(api);
    OutgoingRoute route;
    const std::string domain = form.getField("originalDomain");
    // A static route has its password under the domain it was stored with; every other kind takes
    // that of the main relay. As above, it must be in place before the form is read.
    route.relayPass = routeKind == "static" ? getStaticRoutePassword(stored.staticRoutes.find(domain), domain)
                                            : stored.route.relayPass;
    (void)fieldsFromForm(form, route, routeFields, Absent::clears);
    return startTest(api, test("route", "Test Outgoing Route"), routeKind,
                     [&](auto& tool) { return tool.startRouteTest(route); });
}

BaseVM postMailingListTest(RAApi& api) {
    // Nothing is filtered or merged here: three posted texts become three EmailAddress objects.
    const std::vector<std::string> addresses = PostedValue(api.form().getField("addresses")).texts();
    return startTest(api, test("mailinglist", {}), {}, [&](auto& tool) {
        return tool.startMailingListTest(std::vector<EmailAddress>(addresses.begin(), addresses.end()));
    });
}

BaseVM postDiagnostics(RAApi& api) {
    return startTest(api, test("diagnostics", "Diagnostics"), {}, [](auto& tool) { return tool.startDiagnostics(); });
}

BaseVM postTestDNS(RAApi& api) {
    const std::string type = fieldOr(api.form(), "dnsType", "auto");
    // Only "auto", posted or by default, tests the detected servers. Any other type tests the
    // listed ones; "dnsHosts" is passed on in both cases.
    const auto mode = type == "auto" ? BasicToolMode::testDetectedDNSServers : BasicToolMode::testListedDNSServers;
    return startLookup(api, test("dns", "Test DNS"), StartDetails::ofSuccessAlone(type), mode,
                       api.form().getField("dnsHosts"));
}

BaseVM postTestDKIMTxt(RAApi& api) {
    constexpr JobKind kind = test("dkim-txt", "Test DKIM TXT Record");
    const std::string domain = api.form().getField("domain"), selector = api.form().getField("selector");
    // The record name needs both parts, so this comes before it is built.
    if (domain.empty() || selector.empty()) return refuseLookup(api, kind, {});

    const std::string name = makeDKIMRecordName(selector, domain), key = api.context().dkimKeys.getPublicKey(domain);
    // Without a public key for the domain there is no expected text to pass. The expected text is
    // a temporary string that lives only until startLookup returns.
    return startLookup(api, kind, StartDetails::ofSuccessAlone(name), BasicToolMode::lookupTXT, name,
                       key.empty() ? "" : makeDKIMRecordText(key));
}

BaseVM postLookup(RAApi& api) {
    constexpr JobKind kind = test("lookup", "Lookup");
    constexpr std::pair<std::string_view, BasicToolMode> modes[] = {
        {"a", BasicToolMode::lookupA},
        {"mx", BasicToolMode::lookupMX},
        {"txt", BasicToolMode::lookupTXT},
        {"ptr", BasicToolMode::lookupPTR},
        {"whatsmtp", BasicToolMode::testSMTPGreeting},
        {"testdns", BasicToolMode::testListedDNSServers},
        {"detectdns", BasicToolMode::detectDNSServers},
        {"testautodns", BasicToolMode::testDetectedDNSServers},
    };
    const std::string posted = api.form().getField("mode");
    // Names must match exactly: "mx" starts lookupMX, while "MX" or an absent mode runs through
    // the table and is refused.
    for (const auto& [name, mode] : modes)
        if (name == posted) return startLookup(api, kind, posted, mode, api.form().getField("param"));
    return refuseLookup(api, kind, posted);
}

}  // namespace ovx
