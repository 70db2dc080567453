#pragma once
#include <gmock/gmock.h>

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "core/files/folders.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "remoteadmin/fields.h"
#include "remoteadmin/ra_server.h"
#include "testing/test_folder.h"
#include "testing/test_waiting.h"
namespace ovx {

// For tests: what Remote Admin answered.
struct AdminReply {
    int status = 0;
    std::string body;
    JsonValue json;

    const JsonValue& data() const { return json.get("data"); }
    const JsonValue& operator[](std::string_view key) const { return data().get(key); }
    std::string error() const { return json.get("errors").at(0).asText(); }  // the first; empty when there is none
    std::string text() const { return writeCompactJson(json); }
};

// For tests: a browser that hands its requests straight to the service. Paths are those below "/api/".
class AdminClient {
public:
    using Form = std::vector<std::pair<std::string, std::string>>;
    struct Upload {
        std::string field, fileName, content;
    };
    explicit AdminClient(MailSystem& system, std::string_view address = "127.0.0.1")
        : system_(system), address_(address) {}

    AdminReply logIn(std::string user = "admin", std::string password = "secret") {
        AdminReply reply = post("login", {{"username", user}, {"password", password}});
        id = reply["id"].asText();
        return reply;
    }
    AdminReply get(std::string_view path, const Form& query = {}) {
        return send("GET /api/" + std::string(path) + "?" + encode(query));
    }
    AdminReply post(std::string_view path, const Form& form = {}) {
        return send("POST /api/" + std::string(path), "application/x-www-form-urlencoded", encode(form));
    }
    AdminReply upload(std::string_view path, const std::vector<Upload>& files, const Form& query = {}) {
        std::string body;
        for (const Upload& file : files)
            body += "--cut\r\nContent-Disposition: form-data; name=\"" + file.field + "\"; filename=\"" +
                    file.fileName + "\"\r\n\r\n" + file.content + "\r\n";
        return send("POST /api/" + std::string(path) + "?" + encode(query), "multipart/form-data; boundary=cut",
                    body + "--cut--\r\n");
    }
    // Asks for a job's status until it is done.
    AdminReply waitForJob(std::string_view path) {
        AdminReply reply;
        EXPECT_TRUE(waitUntil([&] { return (reply = get(path))["done"].asBool(); })) << reply.body;
        return reply;
    }

    AdminReply send(const std::string& methodAndTarget, const std::string& type = {}, const std::string& body = {}) {
        std::string head = methodAndTarget + " HTTP/1.1\r\nContent-Length: " + uintToString(body.size()) + "\r\n";
        if (!type.empty()) head += "Content-Type: " + type + "\r\n";
        if (!id.empty()) head += "Authorization: " + id + "\r\n";
        HTTPReq request(httpTempFolder, UINT32_MAX);
        request.feed(head + "\r\n" + body);
        HTTPResp response(request, system_.server().getContext().messages);
        HTTPCall call{request, response, address_, IPAddress("127.0.0.1"), false, closing};
        dynamic_cast<RAServer&>(*system_.server().getRemoteAdmin()).sessions().handleRequest(call);

        std::string bytes;
        for (auto more = response.next(); !more.empty(); more = response.next()) bytes += more;
        AdminReply reply{textToInt(bytes.substr(9, 3)), bytes.substr(bytes.find("\r\n\r\n") + 4), {}};
        reply.json = parseJson(reply.body).value_or(JsonValue());
        return reply;
    }

    std::string id;            // of its session
    platform::WakeUp closing;  // its connection is told to stop

private:
    static std::string encode(const Form& form) {
        std::string out;
        for (const auto& [name, value] : form) {
            out += (out.empty() ? "" : "&") + name + "=";
            for (const char c : value)
                out += isDigit(c) || (c >= 'a' && c <= 'z') ? std::string(1, c) : "%" + byteToHex(c);
        }
        return out;
    }
    MailSystem& system_;
    const IPAddress address_;
};

// For tests: a running engine in a program folder of its own, which is the current one, and an administrator who has
// logged in. No service is switched on.
struct RemoteAdminTest : testing::Test {
    RemoteAdminTest() {
        EXPECT_TRUE(createFolderPath("config") && createFolderPath("temp") && createFolderPath("scan"));
        write("config\\mailserver.ini",
              "primarydomain=example.org\nadminemail=admin@example.org\nadminuser=admin\nadminpass=secret\n");
        system.setBaseFolder("config\\");
        MailSystem::Errors errors;
        EXPECT_TRUE(system.loadSettings(errors) && system.initServer(errors));
        EXPECT_EQ(admin.logIn().error(), "");
    }
    static void write(std::string_view file, std::string_view text) { EXPECT_TRUE(platform::replaceFile(file, text)); }
    static std::string read(std::string_view file) { return platform::readFile(file).value_or(""); }
    static std::string log() { return read("config\\logs\\remoteadmin_0.txt"); }

    struct ProgramFolder : TestFolder {
        const std::filesystem::path before = std::filesystem::current_path();
        ProgramFolder() { std::filesystem::current_path(platform::nativePath(path())); }
        ~ProgramFolder() { std::filesystem::current_path(before); }
    } folder;
    platform::ClockShift clock{std::chrono::seconds(0)};
    ThreadPool pool;
    MailSystem system{pool, RAServer::create};
    MailServer& server = system.server();
    AdminClient admin{system};
};

}  // namespace ovx
