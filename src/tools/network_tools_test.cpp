// The tools that talk to other servers: tests of connections, look-ups, the update check.
#include <gmock/gmock.h>

#include <thread>

#include "core/crypto/certificates.h"
#include "testing/net/dns_test_server.h"
#include "testing/net/pop3_test_server.h"
#include "testing/net/scripted_server.h"
#include "testing/net/smtp_test_server.h"
#include "testing/test_waiting.h"
#include "testing/tools/test_installation.h"
#include "tools/app_update.h"
#include "tools/basic_tools.h"
#include "tools/test_tool.h"
namespace ovx {
namespace {
using std::chrono::milliseconds;
using testing::AllOf, testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;
using Rows = std::vector<std::string>;

// Says the same for ever; nothing at all when that is empty.
auto endlessly(std::string text) {
    return [=](TCPCommand& line) {
        for (std::string heard; text.empty() ? line.receiveLine(heard, 100, std::chrono::minutes(1)) : line.send(text);)
            continue;
    };
}

struct NetworkToolsTest : testing::Test, TestInstallation {
    // "system: message / solution" of each line.
    Rows findings(const Status& started) {
        EXPECT_TRUE(started);
        await(*test);
        Rows rows;
        for (const TestResultLine& line : test->getLines()) {
            rows.push_back(line.system + ": " + line.message + " / " + line.solution);
            EXPECT_EQ(line.removable, line.solution == "Remove");
        }
        return rows;
    }
    void makeCertificate() {
        ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate("own", ".\\", {"localhost", "", "", "", "", "", ""},
                                                                 30, 2048),
                  "");
    }
    void sendBy(const OutgoingRoute& route) {
        OutMailSettings settings;
        settings.enabled = true;
        settings.route = route;
        settings.maxRcptPerTransaction = 2;
        server.services().outMail.applySettings(settings);
    }
    static OutgoingRoute relayAt(int port) {
        OutgoingRoute route;
        route.method.value = route.toRelay;
        route.relayHost = "127.0.0.1";
        route.relayPort = route.implicitSslPort = port;
        route.relayUser = "user";
        route.relayPass.text = "pass";
        return route;
    }

    DNSTestServer names;
    const NameServerInstead instead{names.address()};
    SMTPTestServer remote;
    PoolJob<MailServerTestTool> test =
        makePoolJob<MailServerTestTool>(system, TestedServers{.smtpPort = remote.port()});
};

TEST_F(NetworkToolsTest, TheRouteTestSaysWhatADeliveryFinds) {
    makeCertificate();
    start();
    enum TLS { refused, broken, works, fromTheStart };
    struct Case {
        TLS offered;
        bool isRequired, usesAuth;
        std::string_view plainReply, verdict, finding;
    };
    const Case cases[] = {
        {works, false, true, "334 ", "235 ok", ""},
        {fromTheStart, false, true, "504 no", "235 ok", ""},
        {works, false, true, "334 ", "535 wrong", "rejected connection with '535 wrong'. / Check login details"},
        {refused, false, false, "", "", ""},
        {broken, false, false, "", "", ""},
        {refused, false, true, "334 ", "235 ok", "rejected connection with '454 no'. / Check the relay supports TLS."},
        {broken, false, true, "334 ", "235 ok", "Unable to start TLS with relay 127.0.0.1:"},
        {works, true, false, "", "", "Unable to start TLS with relay 127.0.0.1:"},  // nobody vouches for it
    };
    for (const auto& [offered, isRequired, usesAuth, plainReply, verdict, finding] : cases) {
        SCOPED_TRACE(&offered - &cases[0].offered);
        OutgoingRoute route = relayAt(remote.port());
        route.useSsl = true;
        route.useImplicitSsl = offered == fromTheStart;
        route.requireSsl = isRequired;
        route.useRelaySmtpAuth = usesAuth;
        const auto script = [&, tls = offered, plain = std::string(plainReply), last = std::string(verdict)] {
            remote.reset();
            remote.setCertificate(tls >= works ? "own.crt" : "missing", "own.key", tls == fromTheStart);
            if (tls == refused) remote.answer("STARTTLS", {"454 no"});
            remote.answer("AUTH PLAIN", {plain});
            if (plain == "334 ") remote.answer(SMTPTestServer::credentials, {last});
        };
        script();
        const Rows found = findings(test->startRouteTest(route));
        const Rows said = remote.takeCommands();
        if (finding.empty())
            EXPECT_THAT(found, IsEmpty());
        else
            EXPECT_THAT(found, ElementsAre(HasSubstr(finding)));

        script();
        sendBy(route);
        OutMail& sending = server.services().outMail;
        ASSERT_TRUE(sending.init());
        const EmailPtr mail = TestEmails::make("Subject: x\n\ntext");
        (void)mail->addRecipient(EmailAddress("a@far.example"), 1, false);
        const auto triesBefore = sending.getTraffic();
        ASSERT_EQ(sending.addToQueue(*mail), OutMail::Queued::yes);
        Rows delivered;
        ASSERT_TRUE(waitUntil([&] {
            for (std::string& command : remote.takeCommands()) delivered.push_back(std::move(command));
            return !delivered.empty() && sending.getTraffic().connections == triesBefore.connections;
        }));
        for (std::string& command : remote.takeCommands()) delivered.push_back(std::move(command));
        EXPECT_EQ(remote.takeMails().empty(), !finding.empty());
        delivered.resize(said.size());
        EXPECT_EQ(said, delivered);
        ASSERT_TRUE(sending.deleteQueueContents().status);
    }
}

TEST_F(NetworkToolsTest, TheRouteTestNamesEachPortThatFailed) {
    OutgoingRoute route = relayAt(1);
    route.useSsl = route.useImplicitSsl = true;
    route.implicitSslPort = 2;
    const auto access = HasSubstr("Check spelling"), ssl = HasSubstr("Check the relay supports SSL.");
    const auto says = [](const char* text) { return HasSubstr(text); };
    EXPECT_THAT(findings(test->startRouteTest(route)),
                ElementsAre(AllOf(says("Unable to connect to relay 127.0.0.1:2."), access),
                            AllOf(says("Unable to connect to relay 127.0.0.1:1."), access)));
    route.implicitSslPort = remote.port();  // takes calls, and knows no TLS
    const std::string at = "Unable to start SSL with relay 127.0.0.1:" + std::to_string(remote.port());
    EXPECT_THAT(findings(test->startRouteTest(route)),
                ElementsAre(AllOf(HasSubstr(at), ssl),
                            AllOf(says("Unable to re-connect to relay 127.0.0.1:1 after SSL rejection."), ssl)));
    route.requireSsl = true;
    EXPECT_THAT(findings(test->startRouteTest(route)),
                ElementsAre(AllOf(HasSubstr(at), ssl), AllOf(says("Unable to connect to relay 127.0.0.1:1."), access)));
}

TEST_F(NetworkToolsTest, ASilentEndlessOrBinaryServerCostsOneLine) {
    test = makePoolJob<MailServerTestTool>(system, TestedServers{.patience = milliseconds(200)});
    for (const std::string& says :
         Rows{"", "220-and more\r\n", std::string(60000, 'x'), std::string("\0\1\xff\r\n", 5)}) {
        const ScriptedServer odd(endlessly(says));
        EXPECT_THAT(findings(test->startRouteTest(relayAt(odd.port()))),
                    ElementsAre(HasSubstr("rejected connection with '")));
        EXPECT_EQ(test->getStatusText(), "Completed, 1 error found.");
        EXPECT_THAT(findings(test->startPOP3RetrievalTest(
                        {.host = "127.0.0.1", .port = odd.port(), .user = "a", .password = "b"})),
                    ElementsAre(HasSubstr("rejected connection with '")));
    }
}

TEST_F(NetworkToolsTest, AStopEndsTheWaitAndBlamesNobody) {
    const ScriptedServer silent(endlessly(""));
    ASSERT_TRUE(test->startRouteTest(relayAt(silent.port())));
    EXPECT_TRUE(test->isRunning());
    EXPECT_TRUE(test->stop(std::chrono::seconds(20)));
    EXPECT_EQ(test->getStatusText(), "Stopped (partial), no errors found.");
}

TEST_F(NetworkToolsTest, TheRetrievalTestGoesUpToTheListOfMessages) {
    POP3TestServer mailbox;
    POP3RetrConnection connection{.host = "127.0.0.1", .port = mailbox.port(), .user = "a", .password = "b"};
    const std::string where = "POP3 Retrieval: Server 127.0.0.1:" + std::to_string(mailbox.port());
    const auto refusing = [&](std::string refused) {
        mailbox.setScript([=](std::string_view command, std::string& reply) {
            if (command.starts_with(refused)) reply = "-ERR no\r\n";
        });
        return findings(test->startPOP3RetrievalTest(connection));
    };
    EXPECT_THAT(refusing("none"), IsEmpty());
    EXPECT_THAT(refusing("UIDL"), ElementsAre(HasSubstr(where + " does not support UIDL.")));
    connection.useSSL = true;  // which breaks, and is not required
    EXPECT_THAT(refusing("PASS"),
                ElementsAre(HasSubstr(where + " rejected connection with '-ERR no'. / Check login details")));
    connection.requireSSL = true;
    (void)mailbox.takeTalk();
    EXPECT_THAT(refusing("STLS"), ElementsAre(HasSubstr("Check the server supports TLS.")));
    EXPECT_THAT(mailbox.takeTalk(), testing::Not(HasSubstr("USER")));
}

TEST_F(NetworkToolsTest, OnlyWhatIsCertainComesOffAList) {
    OutgoingRoute route;
    route.tryParentDomainIfNoMxFound = true;
    sendBy(route);
    names.addMX("live.example", 10, "127.0.0.1");
    names.addMX("closed.example", 0, "");
    names.addEmpty("empty.example");
    names.addAddress("host.example", "127.0.0.1");
    names.setCode("down.example.com", 2);
    remote.answer("RCPT TO:<b", {"550 5.1.1 User unknown"});
    remote.answer("RCPT TO:<c", {"550 5.7.1 user unknown"});
    remote.answer("RCPT TO:<d", {"450 later"});
    remote.answer("RCPT TO:<e", {"251 will forward"});
    std::vector<EmailAddress> list;
    for (const auto* address :
         {"a@live.example", "b@live.example", "x@none.example", "c@live.example", "d@live.example", "e@live.example",
          "nonsense", "x@closed.example", "x@empty.example", "x@host.example", "x@down.example.com"})
        list.emplace_back(address);
    EXPECT_THAT(findings(test->startMailingListTest(list)),
                ElementsAre("nonsense: Invalid email address format / Remove",
                            "x@closed.example: Domain cannot receive email (no email servers) / Remove",
                            "x@down.example.com: DNS lookup failed / Investigate - check DNS",
                            "x@empty.example: Domain cannot receive email (no email servers) / Remove",
                            HasSubstr("x@host.example: No MX record; A-record (implicit MX) delivery is disabled"),
                            "b@live.example: Rejected: 550 5.1.1 User unknown / Remove",
                            HasSubstr("c@live.example: Rejected (sender/policy): 550 5.7.1"),
                            "d@live.example: Temporary rejection: 450 later / Retry later",
                            "x@none.example: Domain does not exist / Remove"));
    EXPECT_EQ(test->getStatusText(), "Completed, 9 failing email addresses found.");
    const Rows said = remote.takeCommands();
    EXPECT_EQ(std::ranges::count(said, "MAIL FROM:<>"), 3);
    EXPECT_EQ(std::ranges::count(said, "RSET"), 2);

    remote.answer("MAIL", {"451 not now"});
    EXPECT_THAT(findings(test->startMailingListTest({list[0]})),
                ElementsAre(HasSubstr("Could not connect to email server")));
    route.useSsl = route.requireSsl = true;
    sendBy(route);
    EXPECT_THAT(findings(test->startMailingListTest({list[0]})),
                ElementsAre("a@live.example: Secure connection failed / Investigate"));
}

TEST_F(NetworkToolsTest, DiagnosticsFindWhatIsWrongAndLeaveThePortsOpen) {
    const std::string taken = std::to_string(remote.port()),
                      here = "enabled=1\nbindmethod=2\nbindips=127.0.0.1\nports=";
    std::string shared;
    if (TCPSocket free; free.listenOn(0, IPAddress("127.0.0.1"))) shared = std::to_string(free.getLocalPort());
    write("config\\smtp.ini", here + shared + "\nusesmtpauth=0\n");
    write("config\\outmail.ini", "enabled=1\nusedefaultlocalip=1\ndefaultlocalip=192.0.2.1\n");
    start();
    write("config\\pop3.ini", here + shared + "\n");
    write("config\\imap4.ini", here + taken + "\n");
    load();
    Rows found = findings(test->startDiagnostics());
    std::erase_if(found, [](const std::string& row) { return row.ends_with(" / ") && !containsText(row, "port"); });
    EXPECT_THAT(found, ElementsAre(HasSubstr("IMAP4: Unable to listen on port 127.0.0.1:" + taken),
                                   "SMTP: Port conflict with POP3 / Check settings.",
                                   "POP3: Port conflict with SMTP / Check settings.",
                                   "General: " + server.getMessage(MessageId::pop3PortNotOpened) + " / ",
                                   "General: " + server.getMessage(MessageId::imap4PortNotOpened) + " / ",
                                   HasSubstr("SMTP: The SMTP has no relay security features enabled."),
                                   HasSubstr("Default Outgoing Route: Unable to query any of the auto-detected DNS's."),
                                   HasSubstr("Unable to bind to the default local IP '192.0.2.1'.")));
    EXPECT_THAT(server.services().smtp.listeningPorts(), ElementsAre(textToInt(shared)));
}

TEST_F(NetworkToolsTest, LookUpsTellWhatServersSay) {
    const auto tool = makePoolJob<MailServerBasicTools>(system, TestedServers{.smtpPort = remote.port()});
    const auto ask = [&](BasicToolMode mode, std::string_view items, std::string_view expected = {}) {
        EXPECT_TRUE(tool->start(mode, items, expected));
        await(*tool);
        return tool->getLines();
    };
    const std::string from = " Records from DNS " + names.address() + ".";
    names.addMX("a.example", 10, "mx.a.example");
    names.addTXT("a.example", "v=spf1");
    names.addAddress("a.example", "192.0.2.7");
    remote.answer(SMTPTestServer::connection, {"220-first\r\n220 last"});
    using Mode = BasicToolMode;
    EXPECT_THAT(ask(Mode::lookupMX, "a.example\r\n A.example; ;b.example"),
                ElementsAre("a.example: Successfully obtained MX" + from, "a.example: #10 - mx.a.example",
                            "b.example: Unable to obtain any MX" + from));
    EXPECT_THAT(ask(Mode::lookupTXT, "a.example;b.example", "v=spf1"),
                ElementsAre("a.example: Successfully obtained TXT" + from, "a.example: v=spf1",
                            "b.example:\nUnable to obtain any TXT" + from));
    EXPECT_EQ(tool->getStatusText(), "Completed. DNS Record Matched.");
    (void)ask(Mode::lookupTXT, "a.example", "v=spf");
    EXPECT_EQ(tool->getStatusText(), "Completed. DNS Record Did Not Match.");
    EXPECT_THAT(ask(Mode::lookupA, "a.example;b.example"),
                ElementsAre("a.example: IPv4 192.0.2.7", "b.example: no records / lookup failed."));
    names.addReverse("192.0.2.7", "a.example");
    EXPECT_THAT(ask(Mode::lookupPTR, "192.0.2.7;name"), ElementsAre("192.0.2.7: a.example", "name: not a valid IP."));
    EXPECT_THAT(ask(Mode::testSMTPGreeting, "127.0.0.1;b.example"),
                ElementsAre("127.0.0.1: 220 last", "b.example: Unable to connect to SMTP."));
    EXPECT_THAT(ask(Mode::testDetectedDNSServers, ""), ElementsAre(names.address() + ": Failure."));
    names.addMX(TestedServers::wellKnownDomain, 1, "mx.example");
    EXPECT_THAT(ask(Mode::testListedDNSServers, names.address()), ElementsAre(names.address() + ": Success."));
    EXPECT_THAT(ask(Mode::lookupMX, " "), ElementsAre("No valid host/IP provided."));
}

TEST_F(NetworkToolsTest, AnUpdateIsKeptOnlyWhenItIsWhole) {
    std::map<std::string, std::string> pages;
    const ScriptedServer web([&](TCPCommand& line) {
        std::string request, field;
        (void)line.receiveLine(request, 1000, std::chrono::minutes(1));
        while (line.receiveLine(field, 1000, std::chrono::minutes(1)) && !field.empty()) continue;
        const std::string path = splitString(request, ' ').at(1);
        if (path == "/silent") endlessly("")(line);
        (void)line.send(pages[path]);
    });
    const std::string port = std::to_string(web.port());
    const auto page = [](const std::string& body, int lie = 0) {
        return "HTTP/1.1 200 OK\r\ncontent-length: " + std::to_string(int(body.size()) + lie) + "\r\n\r\n" + body;
    };
    const auto offering = [&](const std::string& path) { return page("8\r\nEight\n127.0.0.1\n" + port + "\n" + path); };
    const auto leadingTo = [&](const std::string& path) {
        return "HTTP/1.1 302 Found\r\nLocation: http://127.0.0.1:" + port + path + "\r\n\r\n";
    };
    pages = {{"/moved", leadingTo("/new")},
             {"/loop", leadingTo("/loop")},
             {"/new", offering("/file")},
             {"/file", page(std::string(1536, 'x'))},
             {"/new-cut", offering("/cut")},
             {"/cut", page("abc", 1)},
             {"/new-long", offering("/long")},
             {"/long", page("abc", -1)},
             {"/four", page("8\nEight\nhost\n80\n")},
             {"/no-length", "HTTP/1.1 200 OK\r\n\r\n8\nEight\nhost\n80\n/\n"}};

    auto update = makePoolJob<AppUpdate>(pool, IPLookupMode::ip4);
    const auto outcomeOf = [&](std::string_view path, unsigned version = 7) {
        EXPECT_TRUE(update->startCheck(version, "test", "127.0.0.1", web.port(), path));
        await(*update);
        if (update->startDownload()) await(*update);
        return update->getState();
    };
    for (const auto* path : {"/loop", "/new-cut", "/new-long", "/four", "/no-length", "/missing"})
        EXPECT_EQ(outcomeOf(path), AppUpdateState::failed) << path;
    EXPECT_THAT(platform::listNames("temp"), testing::Optional(IsEmpty()));
    EXPECT_EQ(outcomeOf("/new", 8), AppUpdateState::upToDate);
    EXPECT_EQ(outcomeOf("/moved"), AppUpdateState::downloaded);
    EXPECT_EQ(std::tuple(update->getNewVersionText(), update->getTotalKB(), update->getReceivedKB()),
              std::tuple("Eight", 2u, 2u));
    EXPECT_EQ(read(update->getDownloadedFile()), std::string(1536, 'x'));
    update = makePoolJob<AppUpdate>(pool, IPLookupMode::ip4, TestedServers{.patience = milliseconds(100)});
    EXPECT_EQ(outcomeOf("/silent"), AppUpdateState::failed);
}

}  // namespace
}  // namespace ovx
