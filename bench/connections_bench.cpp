// How many connections a second a listening service serves, beside the barest loop that holds the same conversation:
// accept, read a line, write it back, close. Several clients call at once, each one connection after the other.
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bare_loop.h"
#include "core/crypto/certificates.h"
#include "platform/system.h"
#include "service/service_listening.h"
#include "testing/service/test_systems.h"
#include "testing/test_folder.h"
using namespace ovx;
using namespace std::chrono_literals;

namespace {

constexpr int clientCount = 4;
constexpr int rounds = 10;  // one takes its turn after the other: the machine may have other things to do
// Ten rounds of 300 ms give each side three seconds of calls for plain connections and three for
// TLS.
constexpr auto roundTime = 300ms, idleTime = 3000ms;

struct EchoSettings : ServiceSettingsListening {
    // Both ports are 0, so the system picks free ones and main() asks the service for them.
    EchoSettings() : ServiceSettingsListening({.index = 0, .ports = "0", .sslPorts = "0"}) {
        bindMethod.value = ownAddresses;
        bindIPs.add("127.0.0.1");
        enabled = useSSLImplicit = true;
        // Leaves room for the 1,000 silent clients of measureIdleness().
        maxConnections = 2000;
        // The name under which main() creates the key and the certificate.
        sslCertificate = "own";
    }
    bool operator==(const EchoSettings&) const = default;
};
class EchoHandler : public ServiceListeningHandler {
public:
    explicit EchoHandler(Connection connection) : ServiceListeningHandler(std::move(connection), 1024) {}

private:
    void replyIpBlocked() override {}
    void replyTooManyConnections() override {}
    // Has to stay empty: the client takes the first line that it receives for the echo of its
    // ping.
    void sendGreeting() override {}
    void sendClosing() override {}
    // The line goes back as it came, which is what the clients compare with.
    void handleLine(const std::string& line) override { queueLine(line); }
};
class EchoService : public WithSettings<ServiceListening, EchoSettings> {
public:
    explicit EchoService(GenSystems& systems)
        : WithSettings({"echo", "Echo", MessageId::smtpSettingsNotLoaded, MessageId::smtpSettingsNotSaved}, systems,
                       MessageId::smtpPortNotOpened) {}

private:
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override {
        return std::make_shared<EchoHandler>(std::move(connection));
    }
};

// Each client thread opens one connection after the other until the time is up; one that has begun
// by then is still finished and counted.
double connectionsInARound(int port, bool tls) {
    std::atomic<unsigned> served{0};
    std::atomic<bool> over{false};
    std::vector<std::thread> clients;
    for (int i = 0; i < clientCount; ++i)
        clients.emplace_back([&] {
            while (!over) {
                TCPCommand client;
                std::string line;
                // The order is that of the conversation, and && ends it at the first step that
                // fails. Only a connection that got its own line back counts, so refused or broken
                // ones do not raise the rate. The client is destroyed at the end of each pass, and
                // the next one connects anew.
                if (client.connectTo(IPAddress("127.0.0.1"), std::uint16_t(port)) &&
                    (!tls || client.startClientTLS("")) && client.send("ping\r\n") &&
                    client.receiveLine(line, 100, 10s) && line == "ping")
                    ++served;
            }
        });
    std::this_thread::sleep_for(roundTime);
    over = true;
    for (auto& client : clients) client.join();
    return served;
}

// A service with many silent clients costs no processor time.
void measureIdleness(int port) {
    // Keeps all the connections open until the measurement is over.
    std::vector<std::unique_ptr<TCPCommand>> silent;
    for (int i = 0; i < 1000; ++i) {
        silent.push_back(std::make_unique<TCPCommand>());
        std::string line;
        // The answered ping shows that the service has taken up this connection, so none of that
        // work is left for the time that is measured.
        if (!silent.back()->connectTo(IPAddress("127.0.0.1"), std::uint16_t(port)) ||
            !silent.back()->send("ping\r\n") || !silent.back()->receiveLine(line, 100, 10s))
            std::abort();
    }
    // On POSIX systems std::clock counts the processor time of the whole process, with the
    // service's threads; this thread adds next to nothing, as it sleeps.
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(idleTime);
    const double used = double(std::clock() - before) * 1000 / CLOCKS_PER_SEC;
    std::printf("%zu idle connections: %.2f ms of processor time in %d s\n", silent.size(), used, int(idleTime / 1s));
}

}  // namespace

int main() {
    // Both ends of each connection are in this process, so 1,000 silent clients alone need 2,000
    // descriptors.
    platform::raiseDescriptorLimit();
    TestFolder folder;
    SSLCertificateControl::Subject subject;
    subject.commonName = "localhost";
    // The folder has to be there before the key is written into it; a text that is not empty means
    // that the creation failed.
    if (!platform::makeFolder(folder / "certs") ||
        !SSLCertificateControl::createKeyAndCertificate("own", folder / "certs\\", subject, 30, 2048).empty())
        return 1;
    TestSystems systems;
    EchoService service(systems);
    // Has to come before init(), as the certificate lies below this folder.
    service.setBaseFolder(folder.path());
    if (!service.init()) return 1;

    std::printf("%-8s %16s %16s %8s\n", "", "service, conn/s", "bare loop", "ratio");
    for (const bool tls : {false, true}) {
        const std::string certificate = folder / "certs\\own";
        // A new loop for each kind of connection; what its function refers to is declared earlier
        // and so outlives its thread.
        const BareLoop bare([&](TCPSocketSSL& connection) {
            if (tls && !connection.startServerTLS(certificate + ".crt", certificate + ".key")) return;
            char line[100];
            // Sends back what one receive brings, without looking for the end of the line; the
            // ping of six bytes fits into the buffer.
            if (const auto count = connection.receive(line, 10s)) (void)connection.send({line, *count});
        });
        double framework = 0, loop = 0;
        for (int round = 0; round < rounds; ++round) {
            // The flag serves as the index: 0 is the plain port, 1 the one for TLS.
            framework += connectionsInARound(service.listeningPorts()[tls], tls);
            loop += connectionsInARound(bare.port, tls);
        }
        // 300 ms × 10 = 3 s, so 30,000 connections would be shown as 10,000 a second.
        const double seconds = std::chrono::duration<double>(roundTime * rounds).count();
        std::printf("%-8s %16.0f %16.0f %8.2f\n", tls ? "TLS" : "plain", framework / seconds, loop / seconds,
                    framework / loop);
    }
    measureIdleness(service.listeningPorts()[0]);
    return 0;
}
