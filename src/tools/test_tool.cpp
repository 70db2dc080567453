#include "tools/test_tool.h"

#include "server/mail_system.h"
#include "tools/diagnostics/test_run.h"
namespace ovx {

MailServerTestTool::MailServerTestTool(MailSystem& system, TestedServers servers)
    : ToolJobWithLines(system.server().getThreadPool()), system_(system), servers_(servers) {}

Status MailServerTestTool::startDiagnostics() { return begin(runDiagnostics); }

Status MailServerTestTool::startRouteTest(const OutgoingRoute& route) {
    return begin([route](const TestRun& run) {
        run.tell("Testing outgoing route...");
        testRoute(run, route, "Outgoing Route: ");
    });
}

Status MailServerTestTool::startPOP3RetrievalTest(const POP3RetrConnection& connection) {
    return begin([connection](const TestRun& run) {
        run.tell("Testing POP3 Retrieval...");
        testPOP3Retrieval(run, connection, {});
    });
}

Status MailServerTestTool::startMailingListTest(std::vector<EmailAddress> addresses) {
    return begin([addresses = std::move(addresses)](const TestRun& run) { testMailingList(run, addresses); },
                 {"failing email address", "failing email addresses"});
}

Status MailServerTestTool::begin(Test test, Nouns found) {
    endFormerRun();
    return launch([this, test = std::move(test), found] {
        setStatusText(initialising);
        test({.server = system_.server(),
              .servers = servers_,
              .stop = stopSignal(),
              .tell = [this](std::string_view text) { setStatusText(text); },
              .add = [this](TestResultLine line) { addLine(std::move(line)); }});
        const std::size_t count = getLineCount();
        setStatusText((shouldStop() ? "Stopped (partial), " : "Completed, ") +
                      (count == 0 ? "no" : uintToString(count)) + " " +
                      std::string(count == 1 ? found.one : found.many) + " found.");
    });
}

}  // namespace ovx
