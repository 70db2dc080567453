#include "service/service_listening.h"

#include <gmock/gmock.h>

#include <thread>

#include "core/crypto/certificates.h"
#include "core/text/base64.h"
#include "testing/service/greeting_service.h"
#include "testing/service/test_systems.h"
#include "testing/test_folder.h"
#include "testing/test_waiting.h"

using namespace ovx;
using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;
using ::testing::StartsWith;

namespace {

constexpr auto patience = 20s;  // an upper bound: nothing here waits for the clock

class Client {
public:
    explicit Client(int port, std::string_view from = {}) {
        EXPECT_TRUE(socket.connect("127.0.0.1", std::uint16_t(port), {.localHost = from}));
    }
    std::string read() {
        std::string line;
        return socket.receiveLine(line, 5000, patience) ? line : "<gone>";
    }
    std::string ask(std::string_view text) {
        (void)socket.send(std::string(text) + "\r\n");
        return read();
    }
    TCPCommand socket;
};

class ServiceListeningTest : public ::testing::Test {
protected:
    ServiceListeningTest() {
        service.setBaseFolder(folder.path());
        EXPECT_TRUE(platform::makeFolder(folder / "logs"));
        EXPECT_TRUE(platform::makeFolder(folder / "certs"));
        service.applyLogSettings(0, 500, LogFile::Level::debug, 0);
    }
    void start() { ASSERT_TRUE(service.init()); }
    int port(std::size_t index = 0) const { return service.listeningPorts().at(index); }
    void create(std::string_view name, int days = 30) {
        SSLCertificateControl::Subject subject;
        subject.commonName = "localhost";
        ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate(name, folder / "certs\\", subject, days, 2048), "");
    }
    void useTLS(int days = 30) {
        create("own", days);
        service.change([](GreetingSettings& s) {
            s.sslCertificate = "own";
            s.useSSLImplicit = s.useSSLExplicit = true;
        });
    }
    std::string log() const { return platform::readFile(folder / "logs\\greeting_0.txt").value_or(""); }

    TestFolder folder;
    TestSystems systems;
    GreetingService service{systems};
};

TEST_F(ServiceListeningTest, GreetsAnswersAndSaysGoodbye) {
    start();
    Client client(port());
    EXPECT_EQ(client.read(), "+hello 127.0.0.1");
    EXPECT_EQ(client.ask("one\r\ntwo"), "one");
    EXPECT_EQ(client.read(), "two");
    EXPECT_EQ(client.ask("QUIT"), "+bye");
    EXPECT_EQ(client.read(), "<gone>");
}

TEST_F(ServiceListeningTest, NoAnswerWaitsForTheNextCommand) {
    start();
    Client client(port());
    client.read();
    EXPECT_EQ(client.ask("one\r\ntwo\r\nWAIT"), "one");
    EXPECT_EQ(client.read(), "two");
}

TEST_F(ServiceListeningTest, ReadsCountedBytesAndLongLines) {
    start();
    Client client(port());
    client.read();
    EXPECT_EQ(client.ask("RAW 5\r\na\r\nbcnext"), "raw a");
    EXPECT_EQ(client.read(), "bc");
    EXPECT_EQ(client.read(), "next");

    const std::string text(1500, 'x');
    EXPECT_THAT(client.ask(text), SizeIs(1024));
    EXPECT_EQ(client.ask("end"), "end");
    EXPECT_THAT(client.ask("BODY\r\n" + text), SizeIs(1024));
    EXPECT_EQ(client.read(), "more " + text.substr(1024));
    EXPECT_EQ(client.ask("end"), "end");
}

TEST_F(ServiceListeningTest, WhatWakesAConnectionReachesItWhileItsClientIsSilent) {
    start();
    Client client(port());
    client.read();
    EXPECT_EQ(client.ask("WATCH"), "+tick");
}

TEST_F(ServiceListeningTest, ARefusalIsSaidOnPlainPortsAndSilentUnderTLS) {
    useTLS();
    start();
    service.change([](auto& s) {
        s.useBlockedIPs = true;
        s.blockedIPs.loadFromText("127.0.0.0-127.0.0.9");
    });
    for (const bool implicitTLS : {false, true}) {
        Client client(port(implicitTLS));
        EXPECT_EQ(client.read(), implicitTLS ? "<gone>" : "-blocked");
    }
    service.deinit();
    EXPECT_THAT(log(), HasSubstr(": IP Blocked.]"));
    EXPECT_THAT(log(), Not(HasSubstr("Close Connection")));
}

TEST_F(ServiceListeningTest, ALimitOfNothingShutsNobodyOut) {
    systems.set([](auto& s) {
        s.useMaxConnectionsPerIP = true;
        s.maxConnectionsPerIP = 0;
    });
    service.change([](GreetingSettings& s) {
        SettingsFileIni file;
        file.parse("maxconnections=0\nidletimeout=0\n");
        s = startWith<GreetingSettings>(file).record;
    });
    start();
    Client client(port());
    EXPECT_THAT(client.read(), StartsWith("+hello"));
    EXPECT_EQ(client.ask("one"), "one");
}

TEST_F(ServiceListeningTest, SafeAddressesPassTheBlockedList) {
    service.change([](GreetingSettings& s) {
        s.useBlockedIPs = s.useSafeIPs = true;
        s.blockedIPs.loadFromText("127.0.0.1");
        s.safeIPs.loadFromText("127.0.0.1");
    });
    start();
    EXPECT_THAT(Client(port()).read(), StartsWith("+hello"));
}

TEST_F(ServiceListeningTest, ABlockedAddressStillGetsAsFarAsALogin) {
    service.change([](auto& s) { s.useAntiHammering = true; });
    systems.passwords.all = {{"ann", "secret"}, {"bob", "secret"}};
    for (int i = 0; i < 20; ++i) systems.passwords.all.emplace("x" + std::to_string(i), "secret");
    start();
    const auto logIn = [&](const std::string& name, std::string_view password) {
        Client client(port());
        client.read();
        const auto challenge = client.ask("AUTH");
        return client.ask(base64Encode(name + " " + hmacMd5Hex(password, challenge)));
    };
    EXPECT_EQ(logIn("ann", "secret"), "+welcome ann");
    Client guessing(port());
    guessing.read();
    for (int i = 0; i < 4; ++i) EXPECT_EQ(guessing.ask("LOGIN " + std::to_string(i)), "-wrong");
    EXPECT_EQ(guessing.ask("LOGIN secret"), "-blocked now");
    for (int i = 0; i < 20; ++i) logIn("x" + std::to_string(i), "typo");
    EXPECT_EQ(logIn("bob", "secret"), "-wrong") << "nobody knows him there";
    EXPECT_EQ(logIn("ann", "typo"), "-wrong");
    EXPECT_EQ(logIn("ann", "secret"), "+welcome ann");
}
TEST_F(ServiceListeningTest, NewSettingsReachLiveConnections) {
    start();
    Client client(port());
    client.read();
    service.change([](GreetingSettings& s) {
        s.useBlockedIPs = true;
        s.blockedIPs.loadFromText("127.0.0.1");
    });
    EXPECT_EQ(client.read(), "-closing");
}

TEST_F(ServiceListeningTest, SpeaksUnderTLSFromTheStartOrLater) {
    useTLS();
    start();
    Client implicit(port(1));
    ASSERT_TRUE(implicit.socket.startClientTLS("localhost"));
    EXPECT_THAT(implicit.read(), StartsWith("+hello"));
    EXPECT_EQ(implicit.ask("hi"), "hi");

    Client later(port(0));
    later.read();
    // What came in the clear behind the command is never taken for protected.
    EXPECT_EQ(later.ask("STARTTLS\r\ninjected"), "+go ahead");
    ASSERT_TRUE(later.socket.startClientTLS("localhost"));
    EXPECT_EQ(later.ask("mine"), "mine");

    Client(port(1)).ask("no TLS");
    const std::string refused = "[Port " + std::to_string(port(1)) + ": Implicit SSL initialisation error";
    service.deinit();
    EXPECT_THAT(log(), HasSubstr(refused));
}

TEST_F(ServiceListeningTest, LogsInByChallenge) {
    systems.passwords.all = {{"ann", "tanstaafl"}};
    start();
    Client client(port());
    client.read();
    EXPECT_EQ(client.ask(base64Encode("ann " + hmacMd5Hex("tanstaafl", client.ask("AUTH")))), "+welcome ann");
    const std::string first = client.ask("AUTH");
    EXPECT_EQ(client.ask("*"), "-aborted");
    EXPECT_NE(client.ask("AUTH"), first) << "within the same second";
    EXPECT_EQ(client.ask("no base64"), "-wrong");
}

TEST_F(ServiceListeningTest, HidesSecretsInItsLog) {
    start();
    Client client(port());
    client.read();
    client.ask("LOGIN hunter2");
    client.ask("AUTH");
    client.ask("*");
    client.ask("QUIT");
    service.deinit();
    EXPECT_THAT(log(), HasSubstr("127.0.0.1 -> "));
    EXPECT_THAT(log(), HasSubstr("Action=[Recv Command], Details=[LOGIN ***]"));
    EXPECT_THAT(log(), HasSubstr("Action=[Recv Command], Details=[***]"));
    EXPECT_THAT(log(), Not(HasSubstr("hunter2")));
}

TEST_F(ServiceListeningTest, ALocalProbeThatSaysNothingLeavesNoTraceInTheLog) {
    start();
    {
        Client probe(port());
        probe.read();
    }
    {
        Client client(port());
        client.read();
        client.ask("QUIT");
    }
    service.deinit();
    const std::string text = log();
    EXPECT_THAT(text, HasSubstr("Action=[Accept Connection]"));
    EXPECT_EQ(text.find("Accept Connection"), text.rfind("Accept Connection"));
    EXPECT_EQ(text.find("Close Connection"), text.rfind("Close Connection"));
}

TEST_F(ServiceListeningTest, ASilentClientIsClosedAfterTheIdleTime) {
    service.change([](GreetingSettings& s) { s.idleTimeout = 1; });
    start();
    Client client(port());
    client.read();
    EXPECT_EQ(client.read(), "-closing");
}

TEST_F(ServiceListeningTest, WhoHoldsTheMostGivesWayAndAFullServiceSaysSo) {
    useTLS();
    service.change([](GreetingSettings& s) { s.maxConnections = 3; });
    start();
    Client lone(port(), "127.0.0.2"), silent(port(), "127.0.0.3"), busy(port(), "127.0.0.3");
    for (Client* one : {&lone, &silent, &busy}) EXPECT_THAT(one->read(), StartsWith("+hello"));
    EXPECT_EQ(busy.ask("one\r\nWAIT"), "one");
    EXPECT_EQ(Client(port(), "127.0.0.4").read(), "-full") << "they have just come";

    platform::ClockShift later(11s);
    Client newcomer(port(), "127.0.0.4");
    EXPECT_THAT(newcomer.read(), StartsWith("+hello"));
    EXPECT_EQ(silent.read(), "-closing");
    EXPECT_EQ(newcomer.ask("one\r\nWAIT"), "one");
    EXPECT_EQ(lone.ask("one\r\nWAIT"), "one");
    EXPECT_EQ(Client(port(), "127.0.0.5").read(), "-full");
    EXPECT_THAT(service.statusText(), HasSubstr("Full: \"Maximum connections\" is 3."));
    EXPECT_THAT(log(), HasSubstr("Too many at once: 0 gave way, 1 were refused. 127.0.0.3 holds 2 of 4."));

    const Client first(port(1)), second(port(1)), third(port(1));  // those on TLS ports count apart
    Client secure(port(1));
    EXPECT_TRUE(secure.socket.startClientTLS("localhost")) << "those who never begin it are idle";
    EXPECT_THAT(secure.read(), StartsWith("+hello"));
}

TEST_F(ServiceListeningTest, ReopensItsPortsAndKeepsItsConnections) {
    useTLS();
    start();
    const int before = port();
    Client plain(port(0)), secure(port(1));
    ASSERT_TRUE(secure.socket.startClientTLS("localhost"));
    plain.read();
    secure.read();

    ASSERT_TRUE(service.init());
    EXPECT_EQ(port(), before) << "nothing changed, so nothing was opened";

    service.change([](GreetingSettings& s) { s.useSSLImplicit = false; });
    ASSERT_TRUE(service.init());
    EXPECT_THAT(service.listeningPorts(), SizeIs(1));
    EXPECT_EQ(plain.ask("still"), "still");
    EXPECT_EQ(secure.ask("there"), "there");

    service.change([](GreetingSettings& s) { s.enabled = false; });
    ASSERT_TRUE(service.init());
    EXPECT_FALSE(service.isInitialised());
    EXPECT_EQ(plain.read(), "-closing");
    EXPECT_EQ(service.getTraffic().connections, 0u);
    EXPECT_EQ(service.statusText(), "Offline.");
}

TEST_F(ServiceListeningTest, AnswersOverIPv4AndIPv6) {
    GreetingSettings local;
    service.change([&](const GreetingSettings& s) { local = s; });
    bool isOpen = false;
    for (int tries = 0; tries < 5 && !isOpen; ++tries) {  // somebody else may have that port at another address
        service.deinit();
        service.change([&](GreetingSettings& s) { s = local; });
        start();
        service.change([&](GreetingSettings& s) {
            s.ports = ExtensionList(std::to_string(port()));
            s.bindMethod.value = s.allAddresses;
        });
        isOpen = bool(service.init());
    }
    ASSERT_TRUE(isOpen);
    for (const std::string_view host : {"127.0.0.1", "::1"})
        EXPECT_TRUE(TCPSocket().connect(host, std::uint16_t(port()))) << host;
}

TEST_F(ServiceListeningTest, ATakenPortIsAnErrorAndTheOthersAreOpen) {
    start();
    GreetingService other(systems);
    other.change([&](GreetingSettings& s) { s.ports = ExtensionList(std::to_string(port()) + ";0"); });
    const Status status = other.init();
    ASSERT_FALSE(status);
    EXPECT_EQ(status.error(), MessageId::pop3PortNotOpened);
    EXPECT_TRUE(other.isInitialised());
    ASSERT_THAT(other.listeningPorts(), SizeIs(1));
    EXPECT_THAT(Client(other.listeningPorts().front()).read(), StartsWith("+hello"));
}

TEST_F(ServiceListeningTest, WhatWorkedStaysWhenSomethingNewDoesNot) {
    useTLS();
    start();
    const auto before = service.listeningPorts();
    TCPSocket other;
    ASSERT_TRUE(other.listenOn(0, IPAddress("127.0.0.1")));
    const std::string taken = std::to_string(other.getLocalPort());
    const auto change = [&](std::string_view ports, std::string_view address) {
        service.change([&](GreetingSettings& s) {
            s.ports = ExtensionList(ports);
            s.bindIPs = ExtensionList(address);
        });
        return bool(service.init());
    };
    const auto expectOnceInLog = [&](std::string_view told) {
        const std::string text = log();
        EXPECT_NE(text.find(told), text.npos) << told;
        EXPECT_EQ(text.find(told), text.rfind(told)) << told;
    };
    EXPECT_FALSE(change("0;" + taken, "127.0.0.1"));
    EXPECT_FALSE(change("0;" + taken, "127.0.0.1"));
    expectOnceInLog("Details=[Unable to listen on port " + taken + " of 127.0.0.1.]");
    EXPECT_EQ(service.listeningPorts(), before);
    EXPECT_THAT(Client(port()).read(), StartsWith("+hello"));
    EXPECT_THAT(service.statusText(), HasSubstr("Unable to listen on port " + taken + " of 127.0.0.1."));
    EXPECT_FALSE(change("0", "127.0.0.1;203.0.113.7"));  // an address that is not there
    expectOnceInLog("Details=[Unable to listen on port 0 of 203.0.113.7.]");
    EXPECT_THAT(Client(port()).read(), StartsWith("+hello"));

    // All addresses exclude each single one on the same port, and both are this service's.
    const std::string own = std::to_string(port());
    EXPECT_TRUE(change(own, "127.0.0.1"));
    EXPECT_FALSE(change(own + ";" + taken, "0.0.0.0"));
    EXPECT_THAT(Client(port()).read(), StartsWith("+hello"));
    EXPECT_TRUE(change(own, "0.0.0.0"));
    EXPECT_THAT(Client(port()).read(), StartsWith("+hello"));
    EXPECT_THAT(service.statusText(), Not(HasSubstr("Unable")));

    ASSERT_TRUE(platform::replaceFile(folder / "certs\\own.key", "another"));
    service.checkCertificate();
    service.checkCertificate();
    EXPECT_THAT(service.statusText(), HasSubstr("The former certificate stays in force: own.key: "));
    Client secure(port(1));
    EXPECT_TRUE(secure.socket.startClientTLS("localhost"));
    expectOnceInLog("Details=[The former certificate");

    // A renewal under another name, which only root can read so far. Whoever asked for it hears so.
    service.change([](GreetingSettings& s) { s.sslCertificate = "next"; });
    const Status renewed = service.init();
    EXPECT_EQ(renewed.error(), MessageId::invalidPop3SSLCertificate);
    EXPECT_THAT(renewed.cause(), HasSubstr("next.crt: "));
    EXPECT_THAT(service.statusText(), HasSubstr("The former certificate stays in force: next.crt: "));
    Client former(port(1)), clear(port());
    EXPECT_TRUE(former.socket.startClientTLS("localhost"));
    clear.read();
    EXPECT_EQ(clear.ask("STARTTLS"), "+go ahead");
    EXPECT_TRUE(clear.socket.startClientTLS("localhost"));
    create("next");
    EXPECT_TRUE(service.init());
    EXPECT_THAT(service.statusText(), Not(HasSubstr("certificate")));
}

TEST_F(ServiceListeningTest, OffersNoTLSWithoutACertificate) {
    service.change([](GreetingSettings& s) {
        s.sslCertificate = "own";
        s.useSSLImplicit = s.useSSLExplicit = true;
    });
    EXPECT_EQ(service.init().error(), MessageId::invalidPop3SSLCertificate);
    EXPECT_THAT(log(), HasSubstr("TLS is not offered, since the certificate cannot be used: own.crt: "));
    EXPECT_EQ(service.listeningPorts().size(), 1u);
    Client plain(port());
    EXPECT_THAT(plain.read(), StartsWith("+hello"));
    useTLS();
    EXPECT_TRUE(service.init());
    Client secure(port(1));
    EXPECT_TRUE(secure.socket.startClientTLS("localhost"));
}

TEST_F(ServiceListeningTest, TellsThatItsCertificateHasExpired) {
    useTLS(-1);
    start();
    EXPECT_THAT(service.statusText(), HasSubstr("The certificate has expired."));
    EXPECT_THAT(log(), HasSubstr("The certificate has expired."));
}

TEST_F(ServiceListeningTest, StoppingIsNotHeldUpByAClientThatDoesNotRead) {
    start();
    Client deaf(port());
    deaf.read();
    const std::string flood = std::string(1000, 'x') + "\r\n";
    // Until its own answers fill every buffer on the way and the service waits to send.
    std::string much;
    for (int i = 0; i < 100; ++i) much += flood;
    while (deaf.socket.send(much, 200ms)) continue;
    service.deinit();
    EXPECT_EQ(service.getTraffic().connections, 0u);
    EXPECT_EQ(systems.pool.leftBehindCount(), 0u);
}

TEST_F(ServiceListeningTest, OneOfItsOwnConnectionsMayCloseItAndIsAnswered) {
    start();
    Client asking(port()), other(port());
    asking.read();
    other.read();
    EXPECT_EQ(asking.ask("CLOSE"), "+closed");
    EXPECT_EQ(other.read(), "-closing");
    EXPECT_FALSE(service.isInitialised());
}

TEST_F(ServiceListeningTest, SumsUpItsStatus) {
    start();
    Client client(port());
    client.read();
    EXPECT_EQ(service.statusText(), std::to_string(port()) + " - 1 connections - 0 KB in and 0 KB out.");
    service.closeListeningPorts();
    EXPECT_THAT(service.statusText(), StartsWith("Closed - 1 connections"));
}

}  // namespace
