/*
 * Speaks just enough HTTP over one TCP connection to drive the administration API from a
 * benchmark. The constructor connects and logs in, and the id from that reply goes into the
 * Authorization header of the later requests. Requests run strictly one after the other, each
 * reading its reply to the end before it returns. A failed connection or send ends the program.
 */
#pragma once
#include <cstdlib>
#include <string>

#include "core/text/json.h"
#include "core/text/strings.h"
#include "net/tcp_socket.h"
namespace ovx {

// The administrator "admin" with the password "secret", on a kept connection to Remote Admin.
class Browser {
public:
    explicit Browser(int port) {
        if (!socket_.connectTo(IPAddress("127.0.0.1"), std::uint16_t(port))) std::abort();
        // During this first post id_ is still empty, so the login goes out with an empty
        // Authorization header.
        id_ = parseJson(post("login", "username=admin&password=secret"))->get("data").get("id").asText();
    }
    // Each answers the beginning of the reply's body.
    std::string get(const std::string& path) { return ask("GET /api/" + path, {}); }
    std::string post(const std::string& path, const std::string& form = {}) { return ask("POST /api/" + path, form); }

private:
    std::string ask(const std::string& line, const std::string& form) {
        if (!socket_.send(line + " HTTP/1.1\r\nConnection: keep-alive\r\nAuthorization: " + id_ +
                          "\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: " +
                          uintToString(form.size()) + "\r\n\r\n" + form))
            std::abort();
        char block[65536];
        const std::string first(block, socket_.receive(block, patience).value());
        const std::size_t body = first.find("\r\n\r\n") + 4,
                          length = textToULong(first.substr(first.find("Content-Length:") + 15, 12));
        // With the body at 200 and a length of 100,000 it reads on to byte 100,200. The rest is
        // dropped, but has to be read, or the next reply would start with it.
        for (std::size_t got = first.size(); got < body + length;) got += socket_.receive(block, patience).value();
        return first.substr(body);
    }
    static constexpr std::chrono::minutes patience{10};
    TCPSocket socket_;
    std::string id_;
};

}  // namespace ovx
