#pragma once
#include <functional>
#include <string_view>

#include "net/dns/name_resolution.h"
#include "server/mail_server.h"
#include "tools/test_tool.h"
namespace ovx {

// What a test works with, and where it reports. Any thread may use it.
struct TestRun {
    MailServer& server;
    const TestedServers& servers;
    const platform::WakeUp& stop;
    std::function<void(std::string_view text)> tell;
    std::function<void(TestResultLine line)> add;

    bool isStopped() const { return stop.isSet(); }
    // After a stop everything seems to fail.
    void find(std::string_view system, std::string message, std::string_view solution = {}) const {
        if (!isStopped()) add({std::string(system), std::move(message), std::string(solution)});
    }

    std::shared_ptr<const MailServerSettings> general() const { return server.getSettings<MailServerSettings>(); }
    IPLookupMode lookupMode() const { return ipLookupModeFromSetting(general()->ipLookupMode.value); }
    DNSResolver& dns() const { return server.getContext().dns; }
};

// The tests, each in a file of its name. A `prefix` stands in front of each message.
void runDiagnostics(const TestRun& run);
void testListeningPorts(const TestRun& run);
void testRoute(const TestRun& run, const OutgoingRoute& route, const std::string& prefix);
void testPOP3Retrieval(const TestRun& run, const POP3RetrConnection& connection, const std::string& prefix);
void testMailingList(const TestRun& run, const std::vector<EmailAddress>& addresses);

}  // namespace ovx
