#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "tools/tested_servers.h"
#include "tools/tool_job.h"
namespace ovx {

class MailSystem;

enum class BasicToolMode {
    lookupMX,
    lookupTXT,
    detectDNSServers,  // takes no items
    testSMTPGreeting,
    testListedDNSServers,
    testDetectedDNSServers,  // takes no items
    lookupA,
    lookupPTR,
};

// Asks name servers and mail servers on an administrator's behalf, past every cache, and tells in rows of plain text
// what they said.
class MailServerBasicTools : public ToolJobWithLines<std::string> {
public:
    explicit MailServerBasicTools(MailSystem& system, TestedServers servers = {});

    // `items` are names or addresses, divided by ";" or line ends. With an `expected` text the run ends with
    // "Completed. DNS Record Matched." when a TXT record was just that, else with "Completed. DNS Record Did Not
    // Match.".
    Status start(BasicToolMode mode, std::string_view items, std::string_view expected = {});

private:
    using Names = std::vector<std::string>;
    void lookUp(BasicToolMode mode, const Names& items);
    void askNameServers(const Names& domains,
                        void (MailServerBasicTools::*ask)(const std::string&, const std::string&));
    void lookupMX(const std::string& domain, const std::string& server);
    void lookupTXT(const std::string& domain, const std::string& server);
    void detectDNSServers();
    void testSMTPGreeting(const std::string& host);
    void testDNSServer(const std::string& server);
    void lookupA(const std::string& host);
    void lookupPTR(const std::string& item);

    MailSystem& system_;
    const TestedServers servers_;
    std::string expected_;  // these two are the run's own
    bool matched_ = false;
};

}  // namespace ovx
