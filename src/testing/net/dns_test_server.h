#pragma once
#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "core/ip_address.h"
#include "net/tcp_socket.h"
#include "platform/ascii.h"
#include "platform/wake_up.h"
namespace ovx {

// A small name server for tests, on a free port of 127.0.0.1, over TCP and UDP. It knows what it was told; every other
// name does not exist. Give `address()` wherever a DNS server is set, or to `NameServerInstead` for the whole process.
class DNSTestServer {
public:
    DNSTestServer();
    ~DNSTestServer();
    DNSTestServer(const DNSTestServer&) = delete;
    DNSTestServer& operator=(const DNSTestServer&) = delete;

    std::string address() const;  // "127.0.0.1:port"

    void addAddress(std::string_view name, std::string_view ip);
    void addMX(std::string_view name, unsigned preference, std::string_view host);  // an empty host: takes no mail
    void addTXT(std::string_view name, std::string_view text);
    void addReverse(std::string_view ip, std::string_view name);
    void addEmpty(std::string_view name);  // exists and has no records
    // 2: the server failed. For questions of one type when that is given: 1 is an IPv4 address.
    void setCode(std::string_view name, unsigned code, unsigned type = 0);
    void setTimeToLive(unsigned seconds) { life_ = seconds; }
    void setSilent(bool on) { silent_ = on; }  // takes questions and never answers

    unsigned getQueryCount() const { return queries_; }

private:
    struct Name {
        unsigned code = 0, typeOfCode = 0;
        std::vector<std::pair<unsigned, std::string>> records;  // type and data
    };
    void add(std::string_view name, unsigned type, std::string data);
    void serve();
    void serveConnection();
    void serveDatagram();
    std::string answer(std::string_view query);

    platform::WakeUp stop_;
    TCPSocket listener_;
    int datagrams_ = -1;
    std::atomic<unsigned> life_{3600}, queries_{0};
    std::atomic<bool> silent_{false};
    std::mutex lock_;  // guards the names
    std::map<std::string, Name, LessNoCase> names_;
    std::thread thread_;
};

}  // namespace ovx
