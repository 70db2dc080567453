#pragma once
#include <string>
#include <vector>

#include "address/email_address.h"
#include "tools/tested_servers.h"
#include "tools/tool_job.h"
namespace ovx {

class MailSystem;
struct OutgoingRoute;
struct POP3RetrConnection;
struct TestRun;

// One thing that a test found wrong.
struct TestResultLine {
    std::string system;  // the area, such as "SMTP"; in the test of a list the address
    std::string message;
    std::string solution = {};  // may be empty
    EmailAddress address = {};  // these two in the test of a list alone
    bool removable = false;     // the address should be taken off the list

    bool operator==(const TestResultLine&) const = default;
};

// Finds out what is wrong with the server's settings and connections; what works gives no line. The last text counts
// the lines: "Completed, no errors found.", "Stopped (partial), 2 errors found.".
class MailServerTestTool : public ToolJobWithLines<TestResultLine> {
public:
    explicit MailServerTestTool(MailSystem& system, TestedServers servers = {});

    // All settings, ports, routes and domain-wide retrievals. The server's ports are closed for a moment.
    Status startDiagnostics();
    Status startRouteTest(const OutgoingRoute& route);
    Status startPOP3RetrievalTest(const POP3RetrConnection& connection);
    // Asks each address's servers whether they would take mail for it, and sends none.
    Status startMailingListTest(std::vector<EmailAddress> addresses);

private:
    struct Nouns {
        std::string_view one, many;
    };
    using Test = std::function<void(const TestRun& run)>;
    Status begin(Test test, Nouns found = {"error", "errors"});

    MailSystem& system_;
    const TestedServers servers_;
};

}  // namespace ovx
