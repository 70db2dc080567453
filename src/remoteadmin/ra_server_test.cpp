#include "remoteadmin/api_paths.h"
#include "testing/remoteadmin/test_admin.h"
namespace ovx {
namespace {
using std::chrono::seconds;
using testing::HasSubstr, testing::Not;

constexpr std::string_view emptyEnvelope = R"({"data":null})";

TEST_F(RemoteAdminTest, LetsInTheAdministratorAloneAndShutsOutWhoGuesses) {
    AdminClient other(system, "127.0.0.2");
    other.closing.set();  // ends the wait after a wrong login
    const AdminReply welcome = other.logIn("ADMIN");
    EXPECT_EQ(welcome["user"].asText(), "ADMIN");
    EXPECT_EQ(welcome["language"].asText(), "en");

    for (int i = 0; i < 5; ++i) EXPECT_EQ(other.logIn("admin", "SECRET").error(), "errorLoginFailed");
    EXPECT_EQ(other.logIn().error(), "errorAntiHammering");
    EXPECT_THAT(log(), HasSubstr("127.0.0.2 -> Failed: Action=[Login], Details=[admin: IP Blocked (Anti-Hammering).]"));
    EXPECT_THAT(log(), Not(HasSubstr("SECRET")));

    for (int i = 2; i < 100; ++i) EXPECT_EQ(admin.logIn().error(), "");
    EXPECT_EQ(admin.logIn().error(), "errorMaxSessions");
}

TEST_F(RemoteAdminTest, ASessionBelongsToOneAddressAndEnds) {
    AdminClient thief(system, "127.0.0.2");
    thief.id = admin.id;
    EXPECT_EQ(thief.get("status").json.get("invalidSessionId").asText(), admin.id);

    clock.advance(seconds(500));
    EXPECT_TRUE(admin.get("STATUS").data().has("server"));
    clock.advance(seconds(500));
    EXPECT_TRUE(admin.get("status").data().has("server"));
    clock.advance(seconds(601));
    EXPECT_TRUE(admin.get("status").json.has("invalidSessionId"));

    admin.logIn();
    EXPECT_EQ(admin.get("logout").text(), emptyEnvelope);
    EXPECT_TRUE(admin.get("status").json.has("invalidSessionId"));
}

TEST_F(RemoteAdminTest, AnswersNothingWithoutASessionOrToTheWrongMethod) {
    AdminClient stranger(system);
    EXPECT_EQ(stranger.get("login").text(), R"({"data":{"useDomains":false}})");
    for (const ApiPath& path : allApiPaths()) {
        std::string name(path.name);
        replaceChar(name, '\\', '/');
        EXPECT_EQ(stranger.get(name).text(), emptyEnvelope) << name;
        EXPECT_EQ(stranger.post(name).text(), emptyEnvelope) << name;
        if (path.get && path.post) continue;
        EXPECT_EQ((path.get ? admin.post(name) : admin.get(name)).text(), emptyEnvelope) << name;
    }
    EXPECT_EQ(admin.get("nothing").text(), emptyEnvelope);
    EXPECT_EQ(admin.send("GET /index.html").text(), emptyEnvelope);
}

TEST_F(RemoteAdminTest, ServesItsPagesAndNeverTheProgramFolder) {
    ASSERT_TRUE(createFolderPath("remoteadmin"));
    write("remoteadmin\\index.html", "<p>Hello</p>");
    AdminClient stranger(system);
    EXPECT_EQ(stranger.send("GET /../config/mailserver.ini").body, "<p>Hello</p>");

    write("config\\remoteadmin.ini", "defaulttemplatedir=\n");
    ASSERT_TRUE(server.loadChangedSettings<RemoteAdminSettings>());
    EXPECT_EQ(stranger.send("GET /config/mailserver.ini").status, 404);
}

TEST_F(RemoteAdminTest, TellsTheStatusOfAllParts) {
    write("config\\outmail.ini", "enabled=1\n");
    ASSERT_TRUE(server.loadChangedSettings<OutMailSettings>());
    EXPECT_EQ(admin.post("reinitialise").text(), R"({"data":{"success":true}})");

    const AdminReply status = admin.get("status");
    ASSERT_EQ(status["services"].size(), 8u);
    EXPECT_EQ(writeCompactJson(status["services"].at(0)),
              R"({"detail":"Offline.","key":"smtp","label":"SMTP","running":false})");
    EXPECT_EQ(status["services"].at(6).get("key").asText(), "outMail");
    EXPECT_TRUE(status["services"].at(6).get("running").asBool());
    EXPECT_EQ(status["filters"].size(), 3u);
    EXPECT_EQ(writeCompactJson(status["accounts"].at(2)), R"({"count":0,"key":"users","label":"Users"})");
    EXPECT_EQ(writeCompactJson(status["logs"]), R"({"cacheSizeKB":0,"enabled":true,"fileSizeKB":500})");
}

TEST_F(RemoteAdminTest, ReinitialisingPutsLimitsAndTheAccountRootInForce) {
    MailServerSettings general = *server.getSettings<MailServerSettings>();
    general.antiHammerMaxFailedAttempts = 1;
    general.accountPath = FolderPath("elsewhere");
    ASSERT_TRUE(server.updateSettings(general));
    EXPECT_TRUE(admin.post("reinitialise")["success"].asBool());
    EXPECT_EQ(server.getAccounts().getAccountRoot(), "elsewhere\\");
    EXPECT_TRUE(server.getContext().antiHammering.recordFailure(IPAddress("192.0.2.1")));

    server.setSettingsEditing(true);
    EXPECT_EQ(admin.post("reinitialise").text(), R"({"data":{"success":false},"errors":["errorReinitFailed"]})");
    EXPECT_THAT(log(), HasSubstr("Action=[Reinitialise System], Error=[Unable to re-initialise."));
}

}  // namespace
}  // namespace ovx
