#include <sys/stat.h>

#include "core/text/base64.h"
#include "net/dns/name_resolution.h"
#include "remoteadmin/jobs/job_start.h"
#include "testing/accounts/test_database.h"
#include "testing/net/dns_test_server.h"
#include "testing/net/pop3_test_server.h"
#include "testing/net/smtp_test_server.h"
#include "testing/remoteadmin/test_admin.h"
namespace ovx {
namespace {
using std::chrono::seconds;
using testing::Contains, testing::HasSubstr, testing::Not;

constexpr std::string_view noJob = R"({"data":{"done":false,"running":false}})";

// --- The slots, with jobs that end when the test says so ---

struct JobSlots : RemoteAdminTest {
    struct Signals {
        platform::WakeUp askedToStop, ended, destroyed;
    };
    struct Job : StreamingJobRun {
        explicit Job(Signals& signals) : signals(signals) {}
        ~Job() override { signals.destroyed.set(); }
        JobStatusRecord getStatus() const override { return {"old"}; }
        void requestStop() override { signals.askedToStop.set(); }
        const platform::WakeUp* ended() const override { return &signals.ended; }
        Signals& signals;
    };
    Signals old;
    EndingJobs ending;
};

TEST_F(JobSlots, NobodyWaitsForTheJobOfASessionThatEnds) {
    JobSlot(ending).replaceJob(std::make_unique<Job>(old));
    ending.dropEnded();
    EXPECT_TRUE(old.askedToStop.isSet());
    EXPECT_FALSE(old.destroyed.isSet());
    old.ended.set();
    ending.dropEnded();
    EXPECT_TRUE(old.destroyed.isSet());
}

TEST_F(JobSlots, ANewJobBeginsOnceTheOldOneHasEndedAndLeavesItsResultsWhenItFails) {
    static std::atomic<bool> begun;
    begun = false;
    const ApiPath path{"start", +[](RAApi& api) {
                           return startJob(api, {&RASessionState::toolsSlot, "new", "Start", "errorStart"}, {},
                                           []() -> BegunJob {
                                               begun = true;
                                               return MessageId::notEnoughResources;
                                           });
                       }};
    RAContext context{system, server.log()};
    RASessionState session(context, "");
    session.toolsSlot.replaceJob(std::make_unique<Job>(old));
    const auto start = [&](const platform::WakeUp& closing) {
        HTTPReq request("temp\\", 0);
        request.feed("GET / HTTP/1.1\r\n\r\n");
        HTTPResp reply(request, server.getContext().messages);
        HTTPCall call{request, reply, {}, {}, false, closing};
        RAApi(path, context, session).handleRequest(call);
        EXPECT_THAT(std::string(reply.next()), HasSubstr("errorStart"));
    };

    start(old.askedToStop);  // its connection closes while it waits
    EXPECT_FALSE(begun);
    old.ended.set();
    start(admin.closing);
    EXPECT_TRUE(begun);
    EXPECT_EQ(session.toolsSlot.getStatus().kind, "old");
}

// --- The tools ---

struct JobsApi : RemoteAdminTest {
    JobsApi() {
        write("config\\accounts\\domains.ini",
              "{ -\n enabled=1\n domain=example.org\n dir=config\\accounts\\example.org\\\n}\n");
        write("config\\accounts\\users.ini",
              "{ -\n domain=example.org\n enabled=1\n user=ann\n pass=secret\n ingroup=<Default>\n "
              "dir=config\\accounts\\example.org\\ann\\\n}\n");
        Accounts::Errors errors;
        EXPECT_TRUE(server.getAccounts().load(errors));
    }
    AdminReply test(std::string_view path, const AdminClient::Form& form) {
        EXPECT_TRUE(admin.post(path, form)["running"].asBool()) << path;
        return admin.waitForJob("outmailtest/status");
    }
    AdminReply tool(std::string_view path, const AdminClient::Form& form = {}) {
        EXPECT_TRUE(admin.post(path, form)["running"].asBool()) << path;
        return admin.waitForJob("cleanup/status");
    }
};

TEST_F(JobsApi, AJobIsWatchedAndStoppedThroughItsSlotAlone) {
    TCPSocket silent;
    ASSERT_TRUE(silent.listenOn(0, IPAddress("127.0.0.1")));
    const AdminClient::Form mailbox{{"host", "127.0.0.1"}, {"port", intToString(silent.getLocalPort())}};
    EXPECT_EQ(admin.post("outmailtestretrievals/start", mailbox).text(),
              R"({"data":{"action":"Initialising...","done":false,"kind":"retrievals","running":true}})");
    EXPECT_EQ(admin.post("outmaillookup/start", {{"mode", "MX"}}).error(), "errorTestStartFailed");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Lookup], Details=[MX], Error=[]"));
    EXPECT_EQ(admin.post("backupexport/stop").text(), noJob);
    EXPECT_TRUE(admin.get("outmailtest/stop")["running"].asBool());
    EXPECT_EQ(admin.post("outmailtest/status").text(), noJob);
    EXPECT_EQ(admin.get("outmailtest/status").text(), noJob);
}

TEST_F(JobsApi, TestsLogInWithThePasswordThatTheMaskStandsFor) {
    SMTPTestServer relay;
    relay.answer("EHLO", {"250-hello\r\n250 AUTH PLAIN"});
    admin.post("outmail",
               {{"relayPass", "main"}, {"staticRoutes", R"([{"domain":"a.org","route":{"relayPass":"static"}}])"}});
    for (const std::string kind : {"main", "static"}) {
        test("outmailtestroute/start", {{"routeKind", kind},
                                        {"originalDomain", "a.org"},
                                        {"method", "relay"},
                                        {"relayHost", "127.0.0.1"},
                                        {"relayPort", intToString(relay.port())},
                                        {"implicitSSLPort", "465"},
                                        {"useRelaySMTPAuth", "true"},
                                        {"relayUser", "u"},
                                        {"relayPass", "**********"}});
        EXPECT_THAT(relay.takeCommands(), Contains(HasSubstr(base64Encode(std::string("\0u\0", 3) + kind))));
    }

    POP3TestServer mailbox;
    mailbox.setScript([](std::string_view command, std::string& reply) {
        if (command.starts_with("PASS") && command != "PASS stored") reply = "-ERR wrong\r\n";
    });
    admin.post("pop3retrievals", {{"autos", R"([{"connection":{"host":"h","user":"u","password":"stored"}}])"}});
    for (const std::string original : {"u", "nobody"}) {
        const AdminReply status = test("outmailtestretrievals/start", {{"host", "127.0.0.1"},
                                                                       {"port", intToString(mailbox.port())},
                                                                       {"user", "u"},
                                                                       {"password", "**********"},
                                                                       {"originalHost", "h"},
                                                                       {"originalUser", original}});
        EXPECT_EQ(status["failures"].size(), original == "u" ? 0u : 1u) << status.body;
    }
}

TEST_F(JobsApi, HoldsAPublishedKeyAgainstTheDomainsOwn) {
    DNSTestServer names;
    const NameServerInstead instead(names.address());
    const AdminClient::Form domain{{"domain", "a.org"}, {"selector", "one"}};
    EXPECT_EQ(test("outmailtestdkimtxt/start", domain)["action"].asText(), "Completed.");
    names.addTXT("one._domainkey.a.org",
                 "v=DKIM1; k=rsa; p=" + admin.post("outmailgeneratedkimkey", domain)["publicKey"].asText());
    EXPECT_EQ(test("outmailtestdkimtxt/start", domain)["action"].asText(), "Completed. DNS Record Matched.");
    EXPECT_THAT(writeCompactJson(test("outmaillookup/start",
                                      {{"mode", "txt"}, {"param", "x.org\r\none._domainkey.a.org"}})["lines"]),
                HasSubstr("v=DKIM1"));
}

TEST_F(JobsApi, SendsArchivesAndNothingElseAndDeletesWhatItLeftInTemp) {
    const AdminReply estimate =
        tool("backupexport/estimate", {{"config", "True"}, {"accounts", "true"}, {"logs", "1"}});
    ASSERT_EQ(estimate["summary"].size(), 3u);
    EXPECT_EQ(estimate["summary"].at(2).get("subset").asText(), "total");
    EXPECT_EQ(estimate["summary"].at(2).get("files").asInt(),
              estimate["summary"].at(0).get("files").asInt() + estimate["summary"].at(1).get("files").asInt());

    const AdminClient::Form own{{"config", "true"}, {"path", "config/mailserver.ini"}};
    EXPECT_EQ(tool("backupexport/download", own)["failures"].at(0).get("system").asText(), "All");
    EXPECT_EQ(admin.get("backupexport/download", own).status, 404);
    ASSERT_EQ(::mkfifo("pipe", 0600), 0);
    EXPECT_EQ(admin.get("backupexport/download", {{"path", "pipe"}}).status, 404);

    const AdminClient::Form archive{{"accounts", "true"}, {"path", "temp/one.ovx"}};
    EXPECT_EQ(tool("backupexport/start", archive).text(),
              R"({"data":{"action":"Completed.","done":true,"kind":"backup-export","running":false}})");
    const std::string bytes = admin.get("backupexport/download", archive).body;
    EXPECT_EQ(bytes, read("temp\\one.ovx"));

    EXPECT_EQ(admin.upload("backuprestore/upload", {{"file", "one.zip", bytes}}).error(), "errorBackupRestoreFailed");
    const std::string uploaded = admin.upload("backuprestore/upload", {{"file", "one.OVX", bytes}})["path"].asText();
    EXPECT_EQ(tool("backuprestore/read", {{"path", uploaded}})["summary"].at(0).get("subset").asText(), "accounts");
    EXPECT_EQ(admin.post("backuprestore/start", {{"path", "temp"}}).error(), "errorBackupRestoreFileNotFound");

    admin.post("logout");
    EXPECT_TRUE(waitUntil([] { return platform::listNames("temp")->empty(); }));
}

TEST_F(JobsApi, ASessionOutlastsItsRestore) {
    ASSERT_TRUE(createFolderPath("config\\accounts\\example.org\\ann\\Inbox"));
    write("config\\accounts\\example.org\\ann\\Inbox\\1_0_a.txt", "Subject: One\r\n\r\n");
    const AdminClient::Form archive{{"mails", "true"}, {"path", "mails.ovx"}};
    tool("backupexport/start", archive);
    {
        const platform::File held("config\\accounts\\example.org\\ann\\sync", platform::File::Open::create);
        admin.post("backuprestore/start", archive);
        clock.advance(seconds(601));
        EXPECT_EQ(admin.get("backuprestore/status")["kind"].asText(), "backup-restore");
    }
    admin.waitForJob("backuprestore/status");
    clock.advance(seconds(601));
    EXPECT_TRUE(admin.get("status").json.has("invalidSessionId"));
}

TEST_F(JobsApi, CleansUpOrphansAndNothingElse) {
    ASSERT_TRUE(createFolderPath("config\\accounts\\example.org\\ann") &&
                createFolderPath("config\\accounts\\example.org\\gone"));
    const AdminReply found = tool("cleanup/scan");
    ASSERT_EQ(found["lines"].size(), 1u) << found.body;
    EXPECT_GT(found["scannedDirs"].asInt(), 0);

    const AdminReply left = tool(
        "cleanup/delete", {{"dirs", found["lines"].at(0).asText() + "\r\n"}, {"files", "config\\mailserver.ini\r\n"}});
    EXPECT_EQ(writeCompactJson(left["failures"]),
              R"([{"message":"Could not delete file","solution":"","system":"config\\mailserver.ini"}])");
    EXPECT_TRUE(platform::folderIsAbsent("config\\accounts\\example.org\\gone"));
    EXPECT_THAT(log(), HasSubstr("Action=[Start Cleanup Delete], Details=[2 items]"));
}

TEST_F(JobsApi, TriesADatabaseAndMovesTheUsersThere) {
    EXPECT_EQ(admin.post("odbc/testdatabase").text(),
              R"({"data":{"error":"errorOdbcInvalidConnectStr","success":false}})");
    const TestDatabase database;
    MailServerSettings settings;
    database.describeIn(settings);
    const AdminClient::Form form{{"odbcConnectString", settings.odbcConnectString.str()}};
    EXPECT_NE(admin.post("odbc/testdatabase", form)["error"].asText(), "");
    EXPECT_TRUE(admin.post("odbc/createtables", form)["success"].asBool());
    EXPECT_TRUE(admin.post("odbc/testdatabase", form)["success"].asBool());

    EXPECT_EQ(admin.post("odbctransfer/start", form)["progress"].get("total").asInt(-1), 0);
    EXPECT_EQ(writeCompactJson(admin.waitForJob("odbctransfer/status")["progress"]),
              R"({"convertedFail":0,"convertedOk":1,"processed":1,"total":1})");
    EXPECT_EQ(admin.post("odbctransfer/start").error(), "errorODBCTransferFailed");
    const AdminReply failed = tool("odbctransfer/start", {form[0], {"odbcTable", "none"}, {"direction", "to-file"}});
    EXPECT_EQ(failed["failures"].at(0).get("system").asText(), "ODBC Database");
}

TEST_F(JobsApi, HandsOutAReportWithoutPasswords) {
    admin.post("general", {{"useODBC", "true"}, {"odbcConnectString", "DSN=a;PWD=s3cret"}});
    const AdminClient::Form file{{"path", admin.post("configurationreport")["filePath"].asText()}};
    EXPECT_EQ(admin.get("blockedipsdownload", file).status, 404);
    EXPECT_THAT(admin.get("configurationreport", file).body,
                testing::AllOf(HasSubstr("DSN=a"), Not(HasSubstr("s3cret"))));
}

TEST_F(JobsApi, TeachesTheBayesianFilter) {
    EXPECT_EQ(admin.post("bayesreset").text(), R"({"data":null,"errors":["errorBayesActionFailed"]})");
    write("config\\smtp.ini", "enabled=1\nports=0\nbindmethod=2\nbindips=127.0.0.1\nusespam=1\nusebayes=1\n");
    ASSERT_TRUE(server.loadChangedSettings<SMTPSettings>());
    ASSERT_TRUE(admin.post("reinitialise")["success"].asBool());
    const std::string before = admin.get("bayesstatus")["status"].asText();

    ASSERT_TRUE(platform::makeFolder("config\\spam"));  // for the database
    write("scan\\one.eml", "Subject: Cheap pills\r\n\r\nBuy them now\r\n");
    const AdminReply learned =
        tool("bayesaddspam/start", {{"source", "directory"}, {"dir", "scan"}, {"exts", "txt; eml"}});
    EXPECT_EQ(learned["kind"].asText(), "bayes-addspam");
    EXPECT_NE(learned["lines"].at(0).asText(before), before);
    EXPECT_TRUE(learned["failures"].size() == 0);
    const AdminReply lost = tool("bayesaddspam/start", {{"source", "directory"}, {"dir", "nowhere"}, {"exts", "eml"}});
    EXPECT_EQ(lost["failures"].at(0).get("system").asText(), "nowhere");
    EXPECT_EQ(admin.post("bayesreset").text(), noJob);
}

}  // namespace
}  // namespace ovx
