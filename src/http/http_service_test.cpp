// A small web service, called by a plain connection, curl and Python.
#include <gmock/gmock.h>

#include <cstdio>
#include <filesystem>
#include <future>

#include "core/crypto/certificates.h"
#include "http/front_end.h"
#include "http/service_http_handler.h"
#include "service/service_listening.h"
#include "testing/service/test_systems.h"
#include "testing/test_folder.h"

using namespace ovx;
using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

namespace {

struct WebSettings : ServiceSettingsListening {
    WebSettings() : ServiceSettingsListening({.index = 3, .ports = "0", .sslPorts = "0"}) {
        enabled = true;
        bindMethod.value = ownAddresses;
        bindIPs.add("127.0.0.1");
    }
    bool operator==(const WebSettings&) const = default;
};

struct SlowAnswer {
    platform::WakeUp begun, letGo;
};

// Answers with what was posted; "slow" waits until it is let go.
class EchoApi : public HTTPApi {
public:
    EchoApi(std::string name, SlowAnswer& slow) : HTTPApi(std::move(name)), slow_(slow) {}

private:
    Reply xGet() override {
        if (name() == "slow") {
            slow_.begun.set();
            (void)slow_.letGo.wait(20s);
        }
        auto reply = std::make_unique<BaseVM>();
        reply->data["name"] = name();
        return reply;
    }
    Reply xPost(const POSTReader& posted) override {
        auto reply = std::make_unique<BaseVM>();
        for (std::size_t i = 0; i < posted.getFieldCount(); ++i)
            reply->data[posted.getFieldName(i)] = posted.getFieldAt(i).size();
        for (std::size_t i = 0; i < posted.body().getUploadCount(); ++i)
            reply->data[posted.body().getUpload(i).fileName] = posted.body().getUpload(i).size;
        return reply;
    }
    SlowAnswer& slow_;
};

class WebSession : public HTTPSession {
public:
    WebSession(std::string id, std::string user, const IPAddress& ip, SlowAnswer& slow)
        : HTTPSession(std::move(id), {std::move(user)}, ip), slow_(slow) {}

private:
    std::unique_ptr<HTTPApi> createApi(const std::string& name) override {
        return std::make_unique<EchoApi>(name, slow_);
    }
    std::uint64_t getFormLimit(const std::string& name) const override {
        return name == "small" ? 300'000 : UINT64_MAX;
    }
    SlowAnswer& slow_;
};

class WebSessions : public HTTPSessions {
public:
    WebSessions(std::string folder, const Logging& log) : folder_(std::move(folder)), log_(log) {}
    SlowAnswer slow;

private:
    const Logging& log() const override { return log_; }
    std::shared_ptr<HTTPSession> login(HTTPCall& call, const Login& login) override {
        if (login.user != "ann@example.org" || login.password != "secret") {
            call.reply.setJsonError("errorLoginFailed");
            return nullptr;
        }
        call.reply.setJson(SessionVM(login.id));
        return std::make_shared<WebSession>(login.id, login.user, call.remoteIp, slow);
    }
    void logout(HTTPCall& call, HTTPSession&) override { call.reply.setJson(BaseVM()); }
    void replyInvalidSession(HTTPCall& call, const std::string& id) override {
        BaseVM reply;
        reply.invalidSessionId = id;
        call.reply.setJson(reply);
    }
    std::unique_ptr<HTTPApi> createApi(HTTPCall&, const std::string& name) override {
        ++apisMade;
        return std::make_unique<EchoApi>(name, slow);
    }
    std::unique_ptr<HTTPApi> createAnytimeApi(const std::string& name) override {
        return name == "look" ? std::make_unique<EchoApi>(name, slow) : nullptr;
    }
    void serveStaticFile(HTTPCall& call) override {
        if (call.request.getPath() == "\\old") return call.reply.setRedirect("\\new page");
        serveFrontEnd(call, call.request.getHostName() == "bare.example" ? "" : folder_);
    }
    const std::string folder_;
    const Logging log_;

public:
    std::atomic<int> apisMade{0};
};

class WebService : public WithSettings<ServiceListening, WebSettings> {
public:
    WebService(GenSystems& systems, const std::string& folder)
        : WithSettings({"web", "Web", MessageId::webmailSettingsNotLoaded, MessageId::webmailSettingsNotSaved}, systems,
                       MessageId::webmailPortNotOpened),
          sessions(folder, log()) {}
    ~WebService() override { deinit(); }
    WebSessions sessions;

private:
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override {
        return std::make_shared<ServiceHTTPHandler>(std::move(connection), sessions);
    }
};

class HTTPServiceTest : public ::testing::Test {
protected:
    HTTPServiceTest() {
        EXPECT_TRUE(platform::replaceFile(folder / "index.html", "<p>hello</p>"));
        EXPECT_TRUE(platform::replaceFile(folder / "large.bin", std::string(1000000, 'L')));
        EXPECT_TRUE(platform::makeFolder(folder / "logs") && platform::makeFolder(folder / "temp"));
        std::filesystem::current_path(platform::nativePath(folder.path()));  // large bodies go to "temp\\" there
        service.setBaseFolder(folder.path());
        service.applyLogSettings(0, 500, LogFile::Level::normal, 0);
        EXPECT_TRUE(service.init());
        url = "http://127.0.0.1:" + std::to_string(service.listeningPorts()[0]);
    }
    ~HTTPServiceTest() override { std::filesystem::current_path(before); }
    // Sends all of it on one connection and answers what comes until the service closes that.
    std::string call(const std::string& bytes, std::string_view from = "127.0.0.1") {
        TCPCommand client;
        EXPECT_TRUE(client.connect("127.0.0.1", std::uint16_t(service.listeningPorts()[0]), {.localHost = from}));
        EXPECT_TRUE(client.send(bytes));
        std::string answer;
        char block[65536];
        while (const auto count = client.receive(block, 20s)) answer.append(block, *count);
        return answer;
    }
    // What the sessions answer to a client that has this address.
    std::string answerTo(std::string_view address, const std::string& bytes) {
        HTTPReq request("temp\\", 1'000'000);
        EXPECT_EQ(request.feed(bytes), bytes.size());
        HTTPResp reply(request, systems.messages);
        const platform::WakeUp never;
        HTTPCall call{.request = request, .reply = reply, .remoteIp = IPAddress(address), .localIp = {}, .stop = never};
        service.sessions.handleRequest(call);
        std::string answer;
        for (auto part = reply.next(); !part.empty(); part = reply.next()) answer += part;
        return answer;
    }
    std::string get(const std::string& path, const std::string& headers = "") {
        return call("GET " + path + " HTTP/1.1\r\n" + headers + "\r\n");
    }
    std::string logIn(std::string_view from = {}) {
        const std::string form = "username=ann&domain=example.org&password=secret";
        const std::string request =
            "POST /LogIn HTTP/1.1\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: " +
            std::to_string(form.size()) + "\r\n\r\n" + form;
        const std::string answer = from.empty() ? call(request) : answerTo(from, request);
        return parseJson(answer.substr(answer.find("\r\n\r\n")))->get("data").get("id").asText();
    }

    const std::filesystem::path before = std::filesystem::current_path();
    TestFolder folder;
    TestSystems systems;
    WebService service{systems, folder.path()};
    std::string url;
};

TEST_F(HTTPServiceTest, RunsNoEndpointForABodyThatCannotBeReadBack) {
    const std::string form = "text=" + std::string(100'000, 'x');
    HTTPReq request("temp\\", 1'000'000);
    const std::string bytes =
        "POST /api/save HTTP/1.1\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: " +
        std::to_string(form.size()) + "\r\n\r\n" + form;
    ASSERT_EQ(request.feed(bytes), bytes.size());
    const UnreachableFolder away(folder / "temp");
    HTTPResp reply(request, systems.messages);
    const platform::WakeUp never;
    HTTPCall call{.request = request, .reply = reply, .remoteIp = {}, .localIp = {}, .stop = never};
    service.sessions.handleRequest(call);
    EXPECT_EQ(service.sessions.apisMade, 0);
    EXPECT_EQ(reply.describeStatus(), "Bad Request: too many levels of symbolic links");
    EXPECT_THROW(POSTReader(*request.getBody()).getField("text"), POSTReader::Unreadable);
}

TEST_F(HTTPServiceTest, ServesFiles) {
    const std::string page = get("/index.html");
    EXPECT_THAT(page, AllOf(StartsWith("HTTP/1.1 200 OK\r\nDate: "), HasSubstr("Content-Length: 12\r\n"),
                            HasSubstr("Content-Type: text/html\r\n"), HasSubstr("Connection: close\r\n"),
                            HasSubstr("Cache-Control: no-cache\r\n"), EndsWith("\r\n\r\n<p>hello</p>")));
    const auto from = page.find("Last-Modified: ") + 15;
    const std::string modified = page.substr(from, page.find("\r\n", from) - from);
    EXPECT_THAT(modified, EndsWith(" GMT"));
    EXPECT_THAT(get("/index.html", "If-Modified-Since: " + modified + "\r\n"),
                AllOf(StartsWith("HTTP/1.1 304 Not Modified\r\n"), EndsWith("\r\n\r\n"), Not(HasSubstr("HTML"))));
    EXPECT_THAT(call("HEAD /index.html HTTP/1.1\r\n\r\n"),
                AllOf(HasSubstr("Content-Length: 12\r\n"), EndsWith("\r\n\r\n")));
    EXPECT_THAT(get("/large.bin"), EndsWith("\r\n\r\n" + std::string(1000000, 'L')));
    EXPECT_THAT(get("/LARGE.bin"), EndsWith("LLL"));
    for (const char* route : {"/", "/none/at/all", "/logs", "/../../../etc/passwd", "//etc/passwd"})
        EXPECT_THAT(get(route), EndsWith("<p>hello</p>")) << route;
    EXPECT_THAT(get("/_private"), HasSubstr("\r\nLocation: /\r\n"));
    EXPECT_THAT(get("/index.html", "Host: bare.example:8000\r\n"), StartsWith("HTTP/1.1 404 Not Found\r\n"));
    EXPECT_THAT(get("/old"), HasSubstr("\r\nLocation: /new%20page\r\n"));
}

// A proxy slows down who guesses at an endpoint, by the name that it sees in the path.
TEST_F(HTTPServiceTest, AnEndpointHasNoNameThatAProxyDoesNotSee) {
    for (const char* path : {"/api/reset", "/API/Reset", "/api//%72eset", "/api/x/../reset?/x"})
        EXPECT_THAT(get(path), HasSubstr("\"reset\"")) << path;
    for (const char* path : {"/api/re/api/set", "/x/api/reset", "/api/reset/a\\b/../..", "/api/reset/a%5Cb/../..",
                             "/api/api/reset", "/api/reset ./../../x"})
        EXPECT_THAT(get(path), Not(HasSubstr("\"reset\""))) << path;
}

// Else it would seem to change nothing, successfully.
TEST_F(HTTPServiceTest, WhatIsPostedIsReadOrRefused) {
    const std::string part = "--b\r\nContent-Disposition: form-data; name=\"size\"",
                      form = "multipart/form-data; boundary=b";
    struct {
        std::string type, body, answer;
    } const cases[] = {
        {form, part + "\r\n\r\nfive\r\n--b--\r\n", "\"size\" : 4"},
        {form, part + "; filename=\"a.txt\"\r\n\r\nfive\r\n--b--\r\n", "\"a.txt\" : 4"},
        {form, "--b\nContent-Disposition: form-data; name=\"size\"\n\nfive\n--b--\n", "400 Bad Request"},
        {"multipart/form-data", part + "\r\n\r\nfive\r\n--b--\r\n", "errorSaveFailed"},
        {"application/json", R"({"size":4})", "errorSaveFailed"},
        {"application/x-www-form-urlencoded", R"({"size":4})", "errorSaveFailed"},
        {"application/x-www-form-urlencoded", "", "\"data\" : null"},
    };
    for (const std::string& session : {std::string(), "Authorization: " + logIn() + "\r\n"})
        for (const auto& [type, body, answer] : cases)
            EXPECT_THAT(call("POST /api/x HTTP/1.1\r\n" + session + "Content-Type: " + type +
                             "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body),
                        HasSubstr(answer))
                << type << body;
}

TEST_F(HTTPServiceTest, KeepsAConnectionInStep) {
    const std::string keep = "Connection: keep-alive\r\n";
    const std::string answer =
        call("GET /api/one HTTP/1.1\r\n" + keep + "Content-Length: 4\r\n\r\nGET POST /api/x HTTP/1.1\r\n" + keep +
             "Content-Type: multipart/form-data; boundary=b\r\nContent-Length: 14\r\n\r\n--b--\r\nignoredGET /api/two "
             "HTTP/1.1\r\n\r\nGET /api/three HTTP/1.1\r\n\r\n");
    EXPECT_THAT(answer, AllOf(HasSubstr("\"one\""), HasSubstr("\"two\""), Not(HasSubstr("\"three\""))));
    EXPECT_THAT(call("POST /api/x HTTP/1.1\r\n" + keep +
                     "Transfer-Encoding: chunked\r\n\r\n5\r\nGET /api/evil HTTP/1.1\r\n\r\n"),
                AllOf(StartsWith("HTTP/1.1 400 Bad Request\r\n"), Not(HasSubstr("200 OK"))));
}

TEST_F(HTTPServiceTest, StrangersFillNoLog) {
    std::string requests;
    for (int i = 0; i < 2000; ++i) requests += "HEAD /none HTTP/1.1\r\nConnection: keep-alive\r\n\r\n";
    EXPECT_THAT(call(requests + "HEAD / HTTP/1.1\r\n\r\n"), HasSubstr("Connection: close"));
    const std::string log = platform::readFile(folder / "logs\\web_0.txt").value();
    EXPECT_LE(std::ranges::count(log, '\n'), 1001);  // with that of the port
}

TEST_F(HTTPServiceTest, ABrowsersQuestionRunsNothing) {
    EXPECT_THAT(call("OPTIONS /api/one HTTP/1.1\r\nAccess-Control-Request-Method: POST\r\n\r\n"),
                HasSubstr("Access-Control-Allow-Origin: *\r\n"));
    EXPECT_EQ(service.sessions.apisMade, 0);
}

TEST_F(HTTPServiceTest, ASessionLastsFromLoginToLogout) {
    const std::string id = logIn();
    ASSERT_EQ(id.size(), 50u);
    const std::string header = "Authorization: " + id + "\r\n";
    EXPECT_THAT(get("/API/Folders/List", header), HasSubstr("\"folders\\\\list\""));
    EXPECT_THAT(get("/api/x?id=" + id), HasSubstr("\"x\""));
    EXPECT_THAT(get("/api/x?id=other"), HasSubstr("\"invalidSessionId\" : \"other\""));
    EXPECT_THAT(call("GET /api/x HTTP/1.1\r\n" + header + "\r\n", "127.0.0.2"), HasSubstr("invalidSessionId"));
    EXPECT_THAT(get("/LogOut", header), HasSubstr("\"data\" : null"));
    EXPECT_THAT(get("/api/x", header), HasSubstr("invalidSessionId"));
    service.deinit();
    EXPECT_THAT(platform::readFile(folder / "logs\\web_0.txt").value(), Not(HasSubstr(id)));
}

TEST_F(HTTPServiceTest, ASessionHasAnAddressOfEachKind) {
    std::string id;
    const auto isKnownAt = [&](std::string_view address) {
        return answerTo(address, "GET /api/x?id=" + id + " HTTP/1.1\r\n\r\n").find("invalidSessionId") == id.npos;
    };
    id = logIn("2001:db8::1");
    EXPECT_TRUE(isKnownAt("2001:db8::2")) << "a computer changes that by itself";
    EXPECT_FALSE(isKnownAt("2001:db8:0:1::1"));
    EXPECT_FALSE(isKnownAt("127.0.0.1"));
    EXPECT_TRUE(isKnownAt("192.0.2.1"));
    EXPECT_FALSE(isKnownAt("192.0.2.2"));
    EXPECT_TRUE(isKnownAt("2001:db8::1") && isKnownAt("192.0.2.1"));
    id = logIn("127.0.0.1");
    EXPECT_FALSE(isKnownAt("2001:db8::1")) << "who is at the machine itself stays there";
    EXPECT_TRUE(isKnownAt("::1"));
}

TEST_F(HTTPServiceTest, ALinkOpensOneThingUntilItsSessionEnds) {
    const std::string id = logIn(), header = "Authorization: " + id + "\r\n", allowed = "Access-Control-Allow-Origin";
    const std::string link = SessionLinks(id).make("/api/picture", {{"uid", "1"}, {"name", "a b&c"}});
    EXPECT_THAT(link, Not(HasSubstr(id)));
    EXPECT_THAT(get(link), AllOf(HasSubstr("\"picture\""), Not(HasSubstr(allowed))));
    EXPECT_THAT(get(link, header), AllOf(HasSubstr("\"picture\""), HasSubstr(allowed)));
    EXPECT_THAT(get(link, "Authorization: other\r\n"), Not(HasSubstr(allowed)));

    std::string other = link, more = link + "&uid=2";
    other.replace(other.find("uid=1"), 5, "uid=2");
    for (const std::string& wrong : {other, more, "/api/mails" + link.substr(12), SessionLinks("x").make("/api/a", {})})
        EXPECT_THAT(get(wrong, header), StartsWith("HTTP/1.1 404")) << wrong;
    EXPECT_THAT(call("POST " + link + " HTTP/1.1\r\n\r\n"), StartsWith("HTTP/1.1 404"));
    EXPECT_THAT(call("GET " + link + " HTTP/1.1\r\n\r\n", "127.0.0.2"), StartsWith("HTTP/1.1 404"));

    get("/LogOut", header);
    EXPECT_THAT(get(link), StartsWith("HTTP/1.1 404"));
    service.deinit();
    EXPECT_THAT(platform::readFile(folder / "logs\\web_0.txt").value(), Not(HasSubstr(link.substr(17, 48))));
}

TEST_F(HTTPServiceTest, ASlowRequestStopsNobodyElse) {
    const std::string id = logIn();
    auto slow = std::async(std::launch::async, [&] { return get("/api/slow", "Authorization: " + id + "\r\n"); });
    (void)service.sessions.slow.begun.wait(20s);
    EXPECT_THAT(get("/api/look", "Authorization: " + id + "\r\n"), HasSubstr("\"look\""));
    // Logged out while it runs: the session answers no one any more, and ends when the slow request has.
    const std::string other = logIn();
    EXPECT_THAT(get("/api/x", "Authorization: " + other + "\r\n"), HasSubstr("\"x\""));
    get("/LogOut", "Authorization: " + id + "\r\n");
    EXPECT_THAT(get("/api/x", "Authorization: " + id + "\r\n"), HasSubstr("invalidSessionId"));
    service.sessions.slow.letGo.set();
    slow.get();
    service.sessions.expireSessions();
    EXPECT_EQ(service.sessions.sessionCount(), 1u);
}

TEST_F(HTTPServiceTest, SessionsHaveALimitAndAnEnd) {
    service.sessions.setLimits(1, 600s, true);
    const std::string first = logIn();
    platform::ClockShift later(1s);
    const std::string second = logIn();
    EXPECT_THAT(get("/api/x?id=" + first), HasSubstr("invalidSessionId")) << "it has idled longest";
    auto slow = std::async(std::launch::async, [&] { return get("/api/slow?id=" + second); });
    (void)service.sessions.slow.begun.wait(20s);
    EXPECT_EQ(logIn(), "") << "all are at work";
    service.sessions.slow.letGo.set();
    EXPECT_THAT(slow.get(), HasSubstr("slow"));
    later.advance(601s);
    EXPECT_THAT(get("/api/x?id=" + second), HasSubstr("invalidSessionId"));
}

TEST_F(HTTPServiceTest, OnlyASessionPostsMuch) {
    const std::string start = "POST /api/x HTTP/1.1\r\n", length = "Content-Length: 65537\r\n";
    const std::string type = "Content-Type: application/x-www-form-urlencoded\r\n",
                      body = "a=" + std::string(65535, 'x');
    EXPECT_THAT(call(start + type + length + "\r\n"), StartsWith("HTTP/1.1 400")) << "nobody waits for the body";
    EXPECT_THAT(call(start + type + length + "Authorization: old\r\n\r\n" + body), HasSubstr("invalidSessionId"));
    const std::string session = "Authorization: " + logIn() + "\r\n";
    EXPECT_THAT(call(start + type + length + session + "\r\n" + body), HasSubstr("65535"));
    EXPECT_THAT(call(start + session + "Content-Length: 999999999\r\n\r\n"), HasSubstr("errorTooLarge"));
    EXPECT_THAT(call("POST /api/small HTTP/1.1\r\n" + session + "Content-Length: 300001\r\n\r\n"),
                HasSubstr("errorTooLarge"));
}

TEST_F(HTTPServiceTest, UploadsThatNeverEndMakeRoomForOthers) {
    const std::string start = "POST /api/x HTTP/1.1\r\nAuthorization: " + logIn() + "\r\nContent-Length: ";
    std::vector<std::future<std::string>> endless(1 + HTTPSessions::roomForBodies / 100'000'000);
    for (auto& one : endless)
        one = std::async(std::launch::async, [&] { return call(start + "100000000\r\n\r\nhalf"); });
    const auto hasEnded = [](const auto& one) { return one.wait_for(1ms) == std::future_status::ready; };
    while (std::ranges::none_of(endless, hasEnded)) continue;
    EXPECT_EQ(std::ranges::count_if(endless, hasEnded), 1);
    EXPECT_THAT(call(start + "300000\r\nConnection: close\r\n\r\n" + std::string(300000, 'x')),
                StartsWith("HTTP/1.1 200"));
    service.deinit();
}

std::string outputOf(const std::string& command) {
    std::string output;
    FILE* pipe = ::popen((command + " 2>&1").c_str(), "r");
    char block[4096];
    for (std::size_t count; (count = std::fread(block, 1, sizeof block, pipe)) > 0;) output.append(block, count);
    ::pclose(pipe);
    return output;
}

TEST_F(HTTPServiceTest, CurlAndPythonCall) {
    const std::string large = platform::nativePath(folder / "large.bin");
    EXPECT_EQ(outputOf("curl -s " + url + "/index.html"), "<p>hello</p>");
    EXPECT_THAT(outputOf("curl -s -H 'Authorization: " + logIn() + "' -F 'one=@" + large + "' -F 'one=@" + large +
                         ";filename=again' " + url + "/api/x"),
                AllOf(HasSubstr("\"again\" : 1000000"), HasSubstr("\"large.bin\" : 1000000")));
    const std::string script = R"(
import sys, urllib.request, urllib.parse, json
form = urllib.parse.urlencode({"username": "ann", "domain": "@example.org", "password": "secret"}).encode()
id = json.load(urllib.request.urlopen(sys.argv[1] + "/LogIn", form))["data"]["id"]
big = urllib.parse.urlencode({"text": "\u00e9" * 100000}).encode()
request = urllib.request.Request(sys.argv[1] + "/api/save", big, {"Authorization": id})
print(json.load(urllib.request.urlopen(request)))
)";
    ASSERT_TRUE(platform::replaceFile(folder / "client.py", script));
    EXPECT_EQ(outputOf("python3 " + platform::nativePath(folder / "client.py") + " " + url),
              "{'data': {'text': 200000}}\n");
}

}  // namespace
