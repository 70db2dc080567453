/*
 * Drives the administration service through test clients: logins, sessions, the choice of
 * endpoints, pages, the status and reinitialising. The fixture brings a server, a clock and
 * `admin`, who is already logged in; a further AdminClient plays another browser or a script. Idle
 * limits are tested by advancing the clock, not by waiting. Settings written as files take effect
 * only once they are loaded, and some only after a reinitialisation.
 */
#include <thread>

#include "core/crypto/certificates.h"
#include "net/tcp_command.h"
#include "remoteadmin/api_paths.h"
#include "service/service_listening.h"
#include "testing/remoteadmin/test_admin.h"
namespace ovx {
namespace {
using std::chrono::seconds;
using testing::HasSubstr, testing::Not;

// What a request gets when no endpoint answers it, and also the reply to a logout.
constexpr std::string_view emptyEnvelope = R"({"data":null})";

TEST_F(RemoteAdminTest, LetsInTheAdministratorAloneAndShutsOutWhoGuesses) {
    // Has an address of its own, so that its failures are counted apart from those of `admin`.
    AdminClient other(system, "127.0.0.2");
    other.closing.set();  // ends the wait after a wrong login
    // The user name is accepted in any case and comes back as it was typed.
    const AdminReply welcome = other.logIn("ADMIN");
    EXPECT_EQ(welcome["user"].asText(), "ADMIN");
    EXPECT_EQ(welcome["language"].asText(), "en");

    // Each wrong password is a new one. The first four are plain failures; the fifth reaches the
    // limit and is itself already answered as shut out, since the login asks for that after
    // counting the attempt.
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(other.logIn("admin", "SECRET" + std::to_string(i)).error(),
                  i < 4 ? "errorLoginFailed" : "errorAntiHammering");
    // Even the right password no longer helps.
    EXPECT_EQ(other.logIn().error(), "errorAntiHammering");
    EXPECT_THAT(log(),
                HasSubstr("127.0.0.2 -> Failed: Action=[Login], Details=[admin], Error=[Your IP address has made"));
    // The log names the user who was tried, but must not contain the password.
    EXPECT_THAT(log(), Not(HasSubstr("SECRET")));
}

TEST_F(RemoteAdminTest, AScriptsLoginsShutNobodyOut) {
    AdminClient script(system);
    // 150 logins are more than the 100 sessions allowed, so from some point on each new one has to
    // push out an older one.
    for (int i = 0; i < 150; ++i) {
        EXPECT_EQ(script.logIn().error(), "");
        EXPECT_TRUE(admin.get("status").data().has("server")) << "a session in use stays";
        // Gives the sessions distinct times of last use; with equal ones it would be open which is
        // the oldest.
        clock.advance(std::chrono::milliseconds(2));
    }
    // The limit is filled exactly, and `admin`, used in each round, is one of the hundred.
    EXPECT_EQ(dynamic_cast<RAServer&>(*server.getRemoteAdmin()).sessions().sessionCount(), 100u);
}

TEST_F(RemoteAdminTest, ANewPasswordEndsTheOtherSessions) {
    AdminClient other(system);
    other.logIn();
    // The session that sets the password goes on, while the other one, which logged in with the
    // former password, is refused at its next request.
    EXPECT_EQ(admin.post("general", {{"adminPass", "better"}}).error(), "");
    EXPECT_TRUE(other.get("status").json.has("invalidSessionId"));
    // Posting the mask back must leave the password as it is.
    EXPECT_EQ(admin.post("general", {{"adminPass", "**********"}}).error(), "");
    EXPECT_TRUE(admin.get("status").data().has("server"));
}

TEST_F(RemoteAdminTest, ASessionBelongsToOneAddressAndEnds) {
    AdminClient thief(system, "127.0.0.2");
    // The right id from another address is treated like an unknown one, and the reply names the id
    // that was refused.
    thief.id = admin.id;
    EXPECT_EQ(thief.get("status").json.get("invalidSessionId").asText(), admin.id);

    // Two waits of 500 seconds exceed the limit of 600 together but not singly, because the
    // request between them starts the idle time again. The 601 seconds that follow are too long.
    // The name in capitals shows that case does not matter in a path.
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
    EXPECT_EQ(stranger.get("status").text(), emptyEnvelope);
    // Goes through the whole table, so that a path entered later is covered without a change here.
    for (const ApiPath& path : allApiPaths()) {
        std::string name(path.name);
        // The table separates with backslashes, a URL with slashes.
        replaceChar(name, '\\', '/');
        EXPECT_EQ(stranger.get(name).text(), emptyEnvelope) << name;
        EXPECT_EQ(stranger.post(name).text(), emptyEnvelope) << name;
        // With both methods taken there is no wrong one left to try.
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
    // The attempt to climb out of the page folder ends at the index page.
    EXPECT_EQ(stranger.send("GET /../config/mailserver.ini").body, "<p>Hello</p>");

    write("config\\remoteadmin.ini", "defaulttemplatedir=\n");
    ASSERT_TRUE(server.loadChangedSettings<RemoteAdminSettings>());
    EXPECT_EQ(stranger.send("GET /config/mailserver.ini").status, 404);
}

TEST_F(RemoteAdminTest, TellsTheStatusOfAllParts) {
    // Outgoing mail is switched on and SMTP is not, so that the status has a running and an
    // offline service to show.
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

TEST_F(RemoteAdminTest, AFormKeepsItsTokenWhileItsPageAsksForTheStatus) {
    // A second client works in the same session from its own thread, so status requests overlap
    // with those for the form. The jthread asks its loop to stop and joins when the test ends,
    // also when an assertion below returns early.
    std::jthread page([&](const std::stop_token& done) {
        AdminClient same(system);
        same.id = admin.id;
        while (!done.stop_requested()) EXPECT_TRUE(same.get("status").data().has("server"));
    });
    for (int i = 0; i < 500; ++i) ASSERT_TRUE(admin.get("general").data().has("shown")) << i;
}

// Its administrator changes every service that has ports, and gets each thing wrong once.
TEST_F(RemoteAdminTest, WhatWorkedStillWorksAfterAChangeThatDoesNot) {
    ASSERT_TRUE(createFolderPath("config\\certs"));
    SSLCertificateControl::Subject subject;
    subject.commonName = "localhost";
    // An empty text means success; otherwise it would tell the error.
    ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate("own", "config\\certs\\", subject, 30, 2048), "");
    std::vector<ServiceListening*> services;
    // The order is kept because row i of the status is later compared with services[i]. That works
    // since the six listening services fill rows 0 to 5 and outMail follows at row 6.
    for (const auto& service : server.services().all())
        if (auto* listening = dynamic_cast<ServiceListening*>(service.get())) services.push_back(listening);
    ASSERT_EQ(services.size(), 6u);
    TCPSocket other;
    // Port 0 has the system choose a free port. The socket stays open to the end of the test, so
    // no service can bind that port.
    ASSERT_TRUE(other.listenOn(0, IPAddress("127.0.0.1")));
    const std::string taken = std::to_string(other.getLocalPort());

    const auto fileOf = [](const ServiceListening& service) { return "config\\" + service.getName() + ".ini"; };
    const auto configure = [&](const std::string& ports) {
        for (const ServiceListening* service : services)
            write(fileOf(*service), "enabled=1\nports=" + ports +
                                        "\nsslports=0\nusesslimplicit=1\nsslcertificate=own\nbindmethod=2\n"
                                        "bindips=127.0.0.1\n");
    };
    // Errors while loading are expected in some cases and ignored here; what counts is the answer
    // of the reinitialisation.
    const auto reinitialise = [&] {
        MailSystem::Errors errors;
        (void)system.loadSettings(errors);
        return admin.post("reinitialise")["success"].asBool();
    };
    configure("0");
    ASSERT_TRUE(reinitialise());
    std::vector<std::vector<int>> ports;
    // The ports of the working state. They were chosen by the system, so finding the same numbers
    // after a mishap shows that the former listeners are still in use.
    for (const ServiceListening* service : services) ports.push_back(service->listeningPorts());

    const struct {
        std::string_view mishap;
        std::function<void()> happen;
        std::string_view status;
    } cases[] = {
        {"a taken port", [&] { configure("0;" + taken); }, "Unable to listen on port "},
        {"a broken certificate", [&] { write("config\\certs\\own.key", "broken"); },
         "The former certificate stays in force: own.key"},
        {"an unreadable file",
         [&] {
             for (const ServiceListening* service : services) {
                 const std::string file = platform::nativePath(fileOf(*service));
                 std::filesystem::remove(file);
                 // A link to its own name can never be resolved, so opening it fails for every
                 // user, where withdrawn permissions would not stop a privileged one. The file has
                 // to be removed first, because a link cannot be created over it.
                 std::filesystem::create_symlink(std::filesystem::path(file).filename(), file);
             }
         },
         ""},
    };
    // Nothing is put back between the cases: the taken port is still configured when the key is
    // broken, and both remain when the files become unreadable.
    for (const auto& [mishap, happen, status] : cases) {
        happen();
        EXPECT_FALSE(reinitialise());
        const JsonValue rows = admin.get("status")["services"];
        for (std::size_t i = 0; i < services.size(); ++i) {
            SCOPED_TRACE(std::string(mishap) + ": " + services[i]->getName());
            EXPECT_EQ(services[i]->listeningPorts(), ports[i]);
            // For LDAP no message is expected and no TLS handshake is tried. An empty expectation
            // is contained in any detail, so there, as in the last case, only the ports and the
            // connections are tested.
            const bool speaksTLS = services[i]->getName() != "ldap";
            EXPECT_THAT(rows.at(i).get("detail").asText(), HasSubstr(speaksTLS ? std::string(status) : ""));
            TCPCommand client;
            EXPECT_TRUE(client.connect("127.0.0.1", std::uint16_t(ports[i].back())));
            EXPECT_TRUE(!speaksTLS || client.startClientTLS("localhost"));
        }
    }
}

TEST_F(RemoteAdminTest, ReinitialisingPutsLimitsAndTheAccountRootInForce) {
    MailServerSettings general = *server.getSettings<MailServerSettings>();
    // With a limit of 1, a single failure is enough to show below that the new value is in force.
    general.antiHammerMaxFailedAttempts = 1;
    general.accountPath = FolderPath("elsewhere");
    ASSERT_TRUE(server.updateSettings(general));
    EXPECT_TRUE(admin.post("reinitialise")["success"].asBool());
    EXPECT_EQ(server.getAccounts().getAccountRoot(), "elsewhere\\");
    // True tells that this first failure has already reached the limit.
    EXPECT_TRUE(server.getContext().antiHammering.recordFailure(IPAddress("192.0.2.1")));

    // While the settings are being edited a reinitialisation is refused, with an error key in the
    // reply and a line in the log.
    server.setSettingsEditing(true);
    EXPECT_EQ(admin.post("reinitialise").text(), R"({"data":{"success":false},"errors":["errorReinitSettingsOpen"]})");
    EXPECT_THAT(log(), HasSubstr("Action=[Reinitialise System], Error=[Unable to re-initialise."));
}

}  // namespace
}  // namespace ovx
