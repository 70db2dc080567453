#include "testing/remoteadmin/test_admin.h"
namespace ovx {
namespace {
using testing::HasSubstr, testing::IsEmpty, testing::StartsWith;

struct StateApi : RemoteAdminTest {
    AdminReply createCertificate(std::string name, std::string organisation = "Example") {
        return admin.post("certificatescreate", {{"name", name},
                                                 {"commonName", "mail.example.org"},
                                                 {"organisation", organisation},
                                                 {"department", "Mail"},
                                                 {"city", "Bonn"},
                                                 {"state", "NRW"},
                                                 {"country", "DE"},
                                                 {"days", "30"},
                                                 {"bits", "2048"}});
    }
    static std::vector<std::string> namesIn(std::string_view folder) {
        return platform::listNames(folder).value_or({});
    }
};

TEST_F(StateApi, ListsReadsAndDeletesLogsAndNothingElse) {
    write("config\\logs\\old.TXT", std::string(1536, 'x'));
    write("config\\logs\\other.log", "");
    write("config\\outside.txt", "");
    const platform::FileTime written = *platform::fromLocal({2024, 3, 5, 14, 3, 9});
    ASSERT_TRUE(platform::setLastWriteTime("config\\logs\\old.TXT", written));
    const JsonValue files = admin.get("serverlogs")["files"];
    EXPECT_EQ(writeCompactJson(files.at(files.size() - 1)),
              R"({"modified":"Tue, 05 Mar 2024 14:03:09","name":"old.TXT","sizeKB":2,"unixTime":)" +
                  std::to_string(written / 1'000'000'000) + "}");

    EXPECT_EQ(admin.get("serverlogs/content", {{"filename", "old.TXT"}})["content"].asText().size(), 1536u);
    write("config\\logs\\mixed.txt", "J\xFCrgen\r\nJörg");
    EXPECT_EQ(admin.get("serverlogs/content", {{"filename", "mixed.txt"}})["content"].asText(), "Jürgen\r\nJörg");
    for (const char* name : {"", "old.txt", "other.log", "../outside.txt", "..\\outside.txt"}) {
        const AdminReply reply = admin.get("serverlogs/content", {{"filename", name}});
        EXPECT_EQ(reply.error(), "errorLogFileUnavailable") << name;
        EXPECT_EQ(reply["filename"].asText("none"), name);
    }
    EXPECT_EQ(admin.post("serverlogsdelete", {{"filenames", "old.TXT,,old.TXT,other.log,../outside.txt"}}).text(),
              R"({"data":{"deletedCount":1,"failedCount":0}})");
    EXPECT_THAT(log(), HasSubstr("Action=[Delete Server Logs], Details=[1 deleted, 0 failed.]"));
}

TEST_F(StateApi, ShowsWhoIsLoggedInAndHisLogs) {
    write("config\\accounts\\domains.ini", "{ -\n enabled=1\n domain=example.org\n}\n");
    write("config\\accounts\\users.ini",
          "{ -\n domain=example.org\n enabled=1\n user=ann\n pass=secret\n ingroup=<Default>\n "
          "dir=config\\accounts\\ann\\\n}\n");
    Accounts::Errors errors;
    ASSERT_TRUE(server.getAccounts().load(errors));
    const auto open = server.getAccounts().openAccount("Test", "ann", "example.org", false);
    EXPECT_EQ(writeCompactJson(admin.get("loggedinusers")["users"]),
              R"([{"domain":"example.org","logins":1,"user":"ann"}])");

    ASSERT_TRUE(createFolderPath("config\\accounts\\ann\\@@@logs"));
    write("config\\accounts\\ann\\@@@logs\\one.txt", "a line\r\n");
    AdminClient::Form ann{
        {"user", "ann"}, {"domain", "example.org"}, {"filename", "one.txt"}, {"filenames", "one.txt"}};
    EXPECT_THAT(admin.get("accountlogs", ann).body, HasSubstr("one.txt"));
    EXPECT_EQ(admin.get("accountlogs/content", ann)["content"].asText(), "a line\r\n");
    EXPECT_EQ(admin.post("accountlogsdelete", ann)["deletedCount"].asInt(), 1);
    EXPECT_EQ(admin.get("accountlogs", {{"user", "bob"}}).text(),
              R"({"data":{"files":[]},"errors":["errorAccountLogsUnknownAccount"]})");
}

TEST_F(StateApi, ReleasesBlockedAddressesAndHandsTheirListOutOnceToItsOwnSession) {
    for (int i = 0; i < 5; ++i)
        for (const char* address : {"192.0.2.1", "2001:DB8::1"})
            server.getContext().antiHammering.recordFailure(IPAddress(address));
    EXPECT_EQ(admin.get("blockedips")["ips"].at(1).get("ip").asText(), "2001:DB8::1");
    EXPECT_EQ(admin.post("blockedipsdelete", {{"ips", "2001:DB8::1,192.0.2.9"}})["releasedCount"].asInt(), 1);

    const AdminClient::Form file{{"path", admin.post("blockedipsdownload")["filePath"].asText()}};
    AdminClient other(system);
    other.logIn();
    EXPECT_EQ(other.get("blockedipsdownload", file).status, 404);
    EXPECT_EQ(admin.get("blockedipsdownload", {{"path", "config\\mailserver.ini"}}).status, 404);
    EXPECT_EQ(admin.get("blockedipsdownload", file).body, "192.0.2.1\r\n");
    EXPECT_EQ(admin.get("blockedipsdownload", file).status, 404);

    other.post("blockedipsdownload");
    other.post("logout");
    EXPECT_TRUE(waitUntil([] { return namesIn("temp").empty(); }));
}

TEST_F(StateApi, CreatesImportsAndDeletesCertificates) {
    EXPECT_EQ(admin.get("certificates").text(), R"({"data":{"certificates":null,"details":[]}})");
    EXPECT_EQ(createCertificate("../mail").error(), "errorCreateCertificateFailed");
    EXPECT_EQ(createCertificate("mail", "Example Ltd.").error(), "errorCreateCertificateFailed");
    EXPECT_EQ(createCertificate("mail").text(), R"({"data":{"name":"mail"}})");
    EXPECT_EQ(createCertificate("other").error(), "");
    const JsonValue details = admin.get("certificates")["details"].at(0);
    EXPECT_EQ(details.get("issuedBy").asText(), "mail.example.org");
    EXPECT_THAT(details.get("expires").asText(), testing::MatchesRegex("2...-[01].-[0-3]."));

    const std::string certificate = admin.get("certificates", {{"name", "mail"}}).body;
    EXPECT_THAT(certificate, StartsWith("-----BEGIN CERTIFICATE"));
    for (const char* name : {"MAIL", "../certs/mail", "mail.key"})
        EXPECT_EQ(admin.get("certificates", {{"name", name}}).status, 404);

    const auto import = [&](std::string_view key, std::string name) {
        return admin.upload("certificatesimport", {{"cert", "C:\\new.2.pem", certificate}, {"key", "k", read(key)}},
                            {{"name", name}});
    };
    EXPECT_EQ(import("config\\certs\\other.key", "").error(), "errorImportCertificateFailed");
    EXPECT_EQ(import("config\\certs\\mail.key", "../up").error(), "errorImportCertificateFailed");
    EXPECT_EQ(import("config\\certs\\mail.key", "")["name"].asText(), "new");
    EXPECT_EQ(import("config\\certs\\mail.key", "other").error(), "");
    EXPECT_EQ(read("config\\certs\\other.crt"), certificate);
    write("config\\certs\\other.crt", certificate + read("config\\certs\\mail.key") + certificate);
    EXPECT_EQ(admin.get("certificates", {{"name", "other"}}).body, certificate + certificate);
    EXPECT_THAT(namesIn("temp"), IsEmpty());

    EXPECT_EQ(admin.post("certificatesdelete", {{"certificates", "mail,mail,NEW,other"}})["deletedCount"].asInt(), 2);
    EXPECT_THAT(namesIn("config\\certs"), testing::ElementsAre("new.crt", "new.key"));
}

TEST_F(StateApi, MakesAndShowsTheKeysOfDomainsAlone) {
    const auto ask = [&](std::string_view path, std::string domain) { return admin.post(path, {{"domain", domain}}); };
    EXPECT_EQ(ask("outmailgetdkimkey", "a.org").text(), R"({"data":{"publicKey":""}})");
    admin.post("outmail", {{"dkims", R"([{"domain":"a.org"}])"}});
    for (int round = 0; round < 2; ++round) {
        const std::string key = ask("outmailgeneratedkimkey", "a.org")["publicKey"].asText();
        EXPECT_THAT(key, StartsWith("MIIB"));
        EXPECT_EQ(ask("outmailgetdkimkey", "a.org")["publicKey"].asText(), key);
        EXPECT_EQ(admin.get("outmail")["dkims"].at(0).get("publicKey").asText(), key);
    }
    EXPECT_EQ(ask("outmailgetdkimkey", "../dkim/a.org")["publicKey"].asText(), "");
    EXPECT_EQ(ask("outmailgeneratedkimkey", "../a.org").error(), "errorGenerateDKIMKeyFailed");
}

TEST_F(StateApi, BrowsesTheMachineInItsOwnSpelling) {
    const std::string here = std::filesystem::current_path().string();
    ASSERT_TRUE(createFolderPath("scan\\b") && createFolderPath("scan\\A") && createFilePath("scan\\.hidden"));
    ASSERT_TRUE(platform::File("scan\\large", platform::File::Open::create).truncate(5'000'000'000));
    ASSERT_TRUE(platform::setLastWriteTime("scan\\large", 10'000'000'000));
    const AdminReply scan = admin.get("browse", {{"path", " temp\\..\\scan/ "}, {"type", "FILE"}});
    EXPECT_EQ(scan["path"].asText(), here + "/scan");
    EXPECT_EQ(scan["parent"].asText(), here);
    EXPECT_EQ(writeCompactJson(scan["folders"]), R"(["A","b"])");
    EXPECT_EQ(writeCompactJson(scan["files"]), R"([{"modified":10,"name":"large","size":5000000000}])");

    const AdminReply root = admin.get("browse", {{"path", "/"}});
    EXPECT_EQ(root["path"].asText() + "|" + root["parent"].asText() + "|" + writeCompactJson(root["drives"]),
              R"(/||["/"])");
    const AdminReply program = admin.get("browse");
    EXPECT_EQ(program["path"].asText() + "/", program["installDir"].asText());
    EXPECT_EQ(admin.get("browse", {{"path", "scan/large"}}).error(), "Path not found");
}

TEST_F(StateApi, ClearsTheQueue) {
    EXPECT_EQ(admin.post("outmailclearqueue").text(), R"({"data":{"deleteCount":0}})");
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Clear Outgoing Email Queue], Details=[0 emails.]"));
}

}  // namespace
}  // namespace ovx
