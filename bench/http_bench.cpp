// How many requests a second the web server core answers, each on a connection of its own, beside the barest loop that
// sends the same bytes: accept, read, write, close. Several clients call at once.
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bare_loop.h"
#include "http/service_http_handler.h"
#include "service/service_listening.h"
#include "testing/service/test_systems.h"
#include "testing/test_folder.h"
using namespace ovx;
using namespace std::chrono_literals;

namespace {

constexpr int clientCount = 4;
constexpr int rounds = 10;  // one takes its turn after the other: the machine may have other things to do
constexpr auto roundTime = 300ms;

// Port 0 lets the system pick a free port, which main finds out through listeningPorts(). The
// service is bound to the loopback address alone.
struct WebSettings : ServiceSettingsListening {
    WebSettings() : ServiceSettingsListening({.index = 3, .ports = "0", .sslPorts = "0"}) {
        enabled = true;
        bindMethod.value = ownAddresses;
        bindIPs.add("127.0.0.1");
    }
    bool operator==(const WebSettings&) const = default;
};
// Endpoints answer with an empty envelope, everything else is a file.
class OpenSessions : public HTTPSessions {
public:
    OpenSessions(std::string folder, const Logging& log) : folder_(std::move(folder)), log_(log) {}

private:
    const Logging& log() const override { return log_; }
    // Nobody can log in, so no request is measured with a session.
    std::shared_ptr<HTTPSession> login(HTTPCall&, const Login&) override { return nullptr; }
    void logout(HTTPCall&, HTTPSession&) override {}
    void replyInvalidSession(HTTPCall&, const std::string&) override {}
    std::unique_ptr<HTTPApi> createApi(HTTPCall&, const std::string& name) override {
        return std::make_unique<HTTPApi>(name);
    }
    // Cuts off the leading slash of the path: "/small.html" becomes the folder followed by
    // "small.html". The folder must therefore end with a separator.
    void serveStaticFile(HTTPCall& call) override { call.reply.setFile(folder_ + call.request.getPath().substr(1)); }
    const std::string folder_;
    const Logging log_;
};
class WebService : public WithSettings<ServiceListening, WebSettings> {
public:
    WebService(GenSystems& systems, const std::string& folder)
        : WithSettings({"web", "Web", MessageId::webmailSettingsNotLoaded, MessageId::webmailSettingsNotSaved}, systems,
                       MessageId::webmailPortNotOpened),
          sessions_(folder, log()) {}
    // Has to happen here and not in a base class: the handlers are made with sessions_, which is
    // destroyed before the bases are, and createHandler can no longer be reached once this
    // destructor is done.
    ~WebService() override { deinit(); }

private:
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override {
        return std::make_shared<ServiceHTTPHandler>(std::move(connection), sessions_);
    }
    OpenSessions sessions_;
};

// Makes one connection for one request and collects what comes until receive yields no more. If
// connecting or sending fails, the answer is empty.
std::string answerOf(int port, const std::string& path) {
    TCPSocket client;
    std::string answer;
    char block[65536];
    if (client.connectTo(IPAddress("127.0.0.1"), std::uint16_t(port)) &&
        client.send("GET " + path + " HTTP/1.1\r\n\r\n"))
        while (const auto count = client.receive(block, 10s)) answer.append(block, *count);
    return answer;
}

// Lets the clients call without a pause for one round and counts their good answers. An answer
// counts only if it has exactly the expected size, so failed or cut off requests don't raise the
// number.
double requestsInARound(int port, const std::string& path, std::size_t answerSize) {
    std::atomic<unsigned> answered{0};
    std::atomic<bool> over{false};
    std::vector<std::thread> clients;
    for (int i = 0; i < clientCount; ++i)
        clients.emplace_back([&] {
            while (!over)
                if (answerOf(port, path).size() == answerSize) ++answered;
        });
    std::this_thread::sleep_for(roundTime);
    // The clients look at this between two requests. Those under way are finished and still
    // counted, in the service's rounds as in those of the bare loop.
    over = true;
    for (auto& client : clients) client.join();
    return answered;
}

}  // namespace

int main() {
    TestFolder folder;
    if (!platform::replaceFile(folder / "small.html", std::string(2000, 'x'))) return 1;
    TestSystems systems;
    WebService service(systems, folder.path());
    service.setBaseFolder(folder.path());
    if (!service.init()) return 1;

    std::printf("%-12s %16s %16s %8s\n", "", "service, req/s", "bare loop", "ratio");
    for (const std::string path : {"/small.html", "/api/x"}) {
        const int port = service.listeningPorts()[0];
        // Recorded once from the service itself. The bare loop sends these very bytes, and their
        // number is the measure of a good answer for both sides.
        const std::string answer = answerOf(port, path);
        const BareLoop bare([&](TCPSocketSSL& connection) {
            char request[1000];
            // The request is read but not looked at. It is far shorter than the buffer and is sent
            // in one piece.
            if (connection.receive(request, 10s)) (void)connection.send(answer);
        });
        double core = 0, loop = 0;
        for (int round = 0; round < rounds; ++round) {
            core += requestsInARound(port, path, answer.size());
            loop += requestsInARound(bare.port, path, answer.size());
        }
        // Ten rounds of 300 ms are 3 seconds, so 1500 answers would be shown as 500 requests a
        // second.
        const double seconds = std::chrono::duration<double>(roundTime * rounds).count();
        std::printf("%-12s %16.0f %16.0f %8.2f\n", path.c_str(), core / seconds, loop / seconds, core / loop);
    }
    return 0;
}
