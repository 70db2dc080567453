/*
 * Runs one DNS or SMTP check at a time as a job in the thread pool and reports the findings as
 * lines of text. start() turns the input into a list of names and launches the job; lookUp() then
 * picks the step for the mode and calls it for each name, and for MX and TXT look-ups for each
 * name server too. The steps share expected_ and matched_, from which the final status is made. A
 * stop request is looked at before each step, and the steps that use the network mostly drop their
 * result when one has come.
 */
#include "tools/basic_tools.h"

#include "server/mail_system.h"
#include "tools/diagnostics/smtp_probe.h"
namespace ovx {
namespace {

constexpr std::string_view noneDetected = "Unable to auto-detect any DNSs.",
                           noRecords = ": no records / lookup failed.";

DNSResolver& dnsOf(MailSystem& system) { return system.server().getContext().dns; }
IPLookupMode lookupModeOf(MailSystem& system) {
    return ipLookupModeFromSetting(system.server().getSettings<MailServerSettings>()->ipLookupMode.value);
}

}  // namespace

MailServerBasicTools::MailServerBasicTools(MailSystem& system, TestedServers servers)
    : ToolJobWithLines(system.server().getThreadPool()), system_(system), servers_(servers) {}

// The former run has to end first, because the job writes expected_ and matched_ and must not
// share them with another. Line ends become separators, so "a\\r\\nb" turns into "a;;b" before it
// is split.
Status MailServerBasicTools::start(BasicToolMode mode, std::string_view items, std::string_view expected) {
    endFormerRun();
    std::string text(items);
    replaceChar(text, '\r', ';');
    replaceChar(text, '\n', ';');
    ExtensionList list;
    list.addFromText(text, ';', true);
    // The job may run after the caller's text is gone, so it takes its own copies of the list and
    // of the expected text.
    return launch([=, this, expected = std::string(expected)] {
        expected_ = expected;
        matched_ = false;
        setStatusText(initialising);
        lookUp(mode, list.items());
        // matched_ is set by lookupTXT alone, so the two longer texts tell something only about a
        // TXT look-up.
        setStatusText(expected.empty() ? completed
                      : matched_       ? "Completed. DNS Record Matched."
                                       : "Completed. DNS Record Did Not Match.");
    });
}

void MailServerBasicTools::lookUp(BasicToolMode mode, const Names& items) {
    using Tools = MailServerBasicTools;
    // After a stop the remaining names are passed over; the step that is already running has to
    // notice the stop itself.
    const auto forEach = [&](const Names& names, void (Tools::*step)(const std::string&)) {
        for (const std::string& name : names)
            if (!shouldStop()) (this->*step)(name);
    };
    // Detection and the test of detected servers need no input, so they come before the check for
    // an empty list.
    if (mode == BasicToolMode::detectDNSServers) return detectDNSServers();
    if (mode == BasicToolMode::testDetectedDNSServers) {
        const Names servers = dnsOf(system_).getDetectedNameServers();
        return servers.empty() ? addLine(std::string(noneDetected)) : forEach(servers, &Tools::testDNSServer);
    }
    if (items.empty()) return addLine("No valid host/IP provided.");
    switch (mode) {
        case BasicToolMode::lookupMX: return askNameServers(items, &Tools::lookupMX);
        case BasicToolMode::lookupTXT: return askNameServers(items, &Tools::lookupTXT);
        case BasicToolMode::testSMTPGreeting: return forEach(items, &Tools::testSMTPGreeting);
        case BasicToolMode::testListedDNSServers: return forEach(items, &Tools::testDNSServer);
        case BasicToolMode::lookupA: return forEach(items, &Tools::lookupA);
        case BasicToolMode::lookupPTR: return forEach(items, &Tools::lookupPTR);
        default: return;
    }
}

// Asks each server about each domain, domain by domain: 2 domains and 3 servers make 6 queries.
// Without servers the user gets one line and the loops do nothing.
void MailServerBasicTools::askNameServers(const Names& domains,
                                          void (MailServerBasicTools::*ask)(const std::string&, const std::string&)) {
    setStatusText("Detecting DNSs...");
    const OutgoingRoute route = system_.server().getSettings<OutMailSettings>()->route;
    // The servers from the settings count only if mail is sent directly, DNS is switched on and
    // the list is not empty. Otherwise the detected ones are asked.
    const bool hasOwn = !route.isRelay() && route.useDns && !route.dns.empty();
    const Names servers = hasOwn ? route.dns.items() : dnsOf(system_).getDetectedNameServers();
    if (servers.empty()) addLine("Unable to auto-detect any DNSs and none found in Outgoing Email settings.");
    for (const std::string& domain : domains)
        for (const std::string& server : servers)
            if (!shouldStop()) (this->*ask)(domain, server);
}

void MailServerBasicTools::lookupMX(const std::string& domain, const std::string& server) {
    setStatusText("Performing MX Lookup with DNS " + server + " for domain " + domain + "...");
    // The cache is left out, so that the answer comes from the server named in the line and not
    // from an earlier query.
    const DNSAnswer answer = dnsOf(system_).queryMX(domain, server, {.useCache = false, .stop = &stopSignal()});
    // A query that was stopped would look like a failed one, so nothing is reported.
    if (shouldStop()) return;
    addLine(domain + (answer ? ": Successfully obtained" : ": Unable to obtain any") + " MX Records from DNS " +
            server + ".");
    for (const auto& record : answer.records)
        addLine(domain + ": #" + intToString(record.value) + " - " + controlCharactersToBlanks(record.text));
}

void MailServerBasicTools::lookupTXT(const std::string& domain, const std::string& server) {
    setStatusText("Performing TXT Lookup with DNS " + server + " for domain " + domain + "...");
    const DNSAnswer answer = dnsOf(system_).queryTXT(domain, server, {.useCache = false, .stop = &stopSignal()});
    if (shouldStop()) return;
    addLine(domain + (answer ? ": Successfully obtained" : ":\nUnable to obtain any") + " TXT Records from DNS " +
            server + ".");
    for (const std::string& text : answer.texts) {
        // Compares the raw text, before control characters are replaced for display. One equal
        // record from any server is enough, since |= keeps an earlier match.
        matched_ |= text == expected_;
        addLine(domain + ": " + controlCharactersToBlanks(text));
    }
}

void MailServerBasicTools::detectDNSServers() {
    setStatusText("Detecting DNSs...");
    const Names servers = dnsOf(system_).getDetectedNameServers();
    addLine(std::string(servers.empty() ? noneDetected : "Successfully auto-detected DNSs."));
    for (const std::string& server : servers) addLine(server);
}

void MailServerBasicTools::testSMTPGreeting(const std::string& host) {
    setStatusText("Connecting to SMTP " + host + "...");
    SMTPProbe probe(lookupModeOf(system_), servers_, stopSignal());
    // Stays as it is if no connection comes about.
    std::string said = "Unable to connect to SMTP.";
    if (probe.connect(host, servers_.smtpPort)) {
        setStatusText("Connected to " + host + ", waiting for welcome message...");
        // The greeting counts only if the connection still stands afterwards; otherwise a timeout
        // is told apart from an invalid answer.
        probe.hear();
        said = probe.isConnected()   ? probe.reply()
               : probe.hasTimedOut() ? "Connection timed out."
                                     : "No valid response received.";
    }
    if (!shouldStop()) addLine(host + ": " + said);
}

void MailServerBasicTools::testDNSServer(const std::string& server) {
    setStatusText("Testing " + server + "...");
    // An MX query for a fixed domain serves as the test, so a failure points to the server and not
    // to the user's input.
    const DNSAnswer answer =
        dnsOf(system_).queryMX(TestedServers::wellKnownDomain, server, {.useCache = false, .stop = &stopSignal()});
    if (!shouldStop()) addLine(server + (answer ? ": Success." : ": Failure."));
}

void MailServerBasicTools::lookupA(const std::string& host) {
    setStatusText("Performing A lookup for " + host + "...");
    // This call gets no stop signal, so a stop takes effect only before the next name.
    const auto addresses = resolveHostAddresses(lookupModeOf(system_), host);
    if (addresses.empty()) addLine(host + std::string(noRecords));
    for (const IPAddress& address : addresses)
        addLine(host + (address.isIPv4() ? ": IPv4 " : ": IPv6 ") + address.toString());
}

void MailServerBasicTools::lookupPTR(const std::string& item) {
    IPAddress address;
    // Only addresses can be looked up backwards; a host name gets its own message here and no
    // query is made.
    if (!address.parse(item)) return addLine(item + ": not a valid IP.");
    setStatusText("Performing PTR lookup for " + item + "...");
    const auto name = reverseLookupName(address);
    addLine(item + (name ? ": " + *name : std::string(noRecords)));
}

}  // namespace ovx
