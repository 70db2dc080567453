#pragma once
#include <string>
#include <vector>

#include "core/text/json.h"
#include "net/tcp_socket.h"
#include "testing/access/test_neighbours.h"
#include "testing/accounts/test_service.h"
#include "webmail/web_mail.h"
namespace ovx {

// For tests: keeps the mail that it is given, or refuses it.
struct KeptMail : MessageIntake {
    bool addEmail(std::string_view, bool, EmailPtr mail) override {
        if (!refuses) texts.push_back(TestEmails::textOf(*mail));
        return !refuses;
    }
    std::atomic<bool> refuses = false;
    std::vector<std::string> texts;
};
struct WebMailNeighbours {
    KeptMail sorter;
    Neighbours neighbours;
};

// For tests: WebMail, and one browser that calls it. Queries and forms are given as they are sent.
class TestWebMail : public WebMailNeighbours, public TestService<WebMail> {
public:
    TestWebMail() : TestService(sorter, neighbours) {}

    std::string sessionId;  // goes with every request
    void logIn(const std::string& user) {
        sessionId = post("login", "domain=example.com&password=secret&username=" + user).get("data").get("id").asText();
    }

    JsonValue get(const std::string& name) { return parseJson(fetch(name)).value_or(JsonValue()); }
    JsonValue post(const std::string& name, const std::string& form) {
        const std::string headers =
            "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: " + std::to_string(form.size()) +
            "\r\n";
        return parseJson(call("POST", name, headers, form)).value_or(JsonValue());
    }
    std::string errorOf(const std::string& name, const std::string& form) {
        return post(name, form).get("errors").at(0).asText();
    }
    std::string fetch(const std::string& name) { return call("GET", name, "", ""); }

private:
    std::string call(const std::string& method, const std::string& name, const std::string& headers,
                     const std::string& body) {
        TCPSocket socket;
        std::string answer;
        char block[65536];
        if (socket.connectTo(IPAddress("127.0.0.1"), std::uint16_t(port())) &&
            socket.send(method + " /api/" + name + " HTTP/1.1\r\nAuthorization: " + sessionId + "\r\n" + headers +
                        "\r\n" + body))
            while (const auto count = socket.receive(block, std::chrono::seconds(60))) answer.append(block, *count);
        return answer.erase(0, answer.find("\r\n\r\n") + 4);
    }
};

}  // namespace ovx
