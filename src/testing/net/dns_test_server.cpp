/*
 * Answers DNS questions from a map of names that the test fills. One thread polls the stop signal,
 * the UDP socket and the TCP listener, which share a port number. Queries of both kinds go through
 * answer(), which builds the whole reply; over TCP a two-byte length goes before it. The map is
 * guarded by lock_, as tests may change it while the thread answers. Queries are served one after
 * the other.
 */
#include "testing/net/dns_test_server.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <stdexcept>

#include "core/text/hex.h"
#include "core/text/strings.h"
#include "net/socket_address.h"
namespace ovx {
namespace {
constexpr unsigned typeA = 1, typePTR = 12, typeMX = 15, typeTXT = 16, typeAAAA = 28;
constexpr std::size_t headerSize = 12;
constexpr std::chrono::seconds patience(10);

// High byte first, as DNS wants it: 300 becomes the bytes 1 and 44. Bits above the lowest sixteen
// are dropped.
std::string number16(unsigned value) { return {char(value >> 8), char(value)}; }
// Each label follows its length, and a zero byte ends the name: "a.example" becomes 1, "a", 7,
// "example", 0.
std::string encodeName(std::string_view name) {
    std::string out;
    for (const auto& label : splitString(name, '.')) out += char(label.size()) + label;
    return out + '\0';
}
// The question's name; `at` moves behind it.
std::string decodeName(std::string_view message, std::size_t& at) {
    std::string out;
    while (at < message.size() && message[at] != 0) {
        const auto length = std::size_t(message[at]);
        out += (out.empty() ? "" : ".") + std::string(message.substr(at + 1, length));
        at += length + 1;
    }
    // Steps over the closing zero. In a message that was cut short this lands behind its end,
    // which answer() checks.
    ++at;
    return out;
}
// TCP may deliver the bytes in pieces, so this reads on until the span is full. Zero bytes mean
// that the other side has closed.
bool receiveAll(TCPSocket& from, std::span<char> into) {
    while (!into.empty()) {
        const auto got = from.receive(into, patience);
        if (!got || *got == 0) return false;
        into = into.subspan(*got);
    }
    return true;
}
}  // namespace

DNSTestServer::DNSTestServer() : listener_(IPLookupMode::ip4, &stop_) {
    const IPAddress loopback("127.0.0.1");
    // The system picks a free TCP port, but the same number may be taken for UDP. Then both are
    // tried anew with another one.
    for (int attempt = 0; attempt < 50 && datagrams_ < 0; ++attempt) {  // until one port is free for both
        if (!listener_.listenOn(0, loopback)) continue;
        const int fd = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        const SocketAddress same(loopback, listener_.getLocalPort());
        if (::bind(fd, same.get(), same.size()) == 0)
            datagrams_ = fd;
        else
            ::close(fd);
    }
    if (datagrams_ < 0) throw std::runtime_error("no port for the name server");
    // Started last, since serve() uses both sockets at once.
    thread_ = std::thread([this] { serve(); });
}
DNSTestServer::~DNSTestServer() {
    // The poll in serve() has no time limit, so the signal must come before the join. The UDP
    // socket is closed only when the thread no longer uses it.
    stop_.set();
    thread_.join();
    ::close(datagrams_);
}
std::string DNSTestServer::address() const { return "127.0.0.1:" + std::to_string(listener_.getLocalPort()); }

void DNSTestServer::add(std::string_view name, unsigned type, std::string data) {
    std::scoped_lock hold(lock_);
    names_[std::string(name)].records.emplace_back(type, std::move(data));
}
void DNSTestServer::addAddress(std::string_view name, std::string_view ip) {
    const IPAddress address(ip);
    const auto* bytes = reinterpret_cast<const char*>(address.rawBytes());
    add(name, address.isIPv4() ? typeA : typeAAAA, std::string(bytes, address.isIPv4() ? 4 : 16));
}
void DNSTestServer::addMX(std::string_view name, unsigned preference, std::string_view host) {
    add(name, typeMX, number16(preference) + encodeName(host));
}
void DNSTestServer::addTXT(std::string_view name, std::string_view text) {
    std::string data;
    // A TXT record consists of pieces of at most 255 bytes, each after its length: 300 bytes
    // become 255 and 45. The loop runs at least once, so an empty text still gives one empty
    // piece.
    do {
        const auto piece = text.substr(0, 255);
        data += char(piece.size()) + std::string(piece);
        text.remove_prefix(piece.size());
    } while (!text.empty());
    add(name, typeTXT, data);
}
void DNSTestServer::addReverse(std::string_view ip, std::string_view name) {
    const IPAddress address(ip);
    std::string place = address.isIPv4() ? address.toReversedText() + ".in-addr.arpa" : "ip6.arpa";
    // Each hex digit is put in front of the earlier ones, which reverses them: an address that
    // begins with the bytes 0x20 0x01 ends in "1.0.0.2.ip6.arpa".
    for (std::size_t i = 0; i < 16 && !address.isIPv4(); ++i)
        for (const char digit : byteToHex(address.getByte(i))) place = std::string(1, digit) + "." + place;
    add(place, typePTR, encodeName(name));
}
// The entry alone makes the difference: the reply is code 0 without records, where an unknown name
// gets code 3.
void DNSTestServer::addEmpty(std::string_view name) { setCode(name, 0); }
void DNSTestServer::setCode(std::string_view name, unsigned code, unsigned type) {
    std::scoped_lock hold(lock_);
    // Creates the name if it is new and leaves its records alone. Type 0 applies the code to all
    // questions.
    Name& known = names_[std::string(name)];
    known.code = code;
    known.typeOfCode = type;
}

void DNSTestServer::serve() {
    for (;;) {
        std::array<pollfd, 3> all{
            {{stop_.descriptor(), POLLIN, 0}, {datagrams_, POLLIN, 0}, {listener_.descriptor(), POLLIN, 0}}};
        ::poll(all.data(), all.size(), -1);
        if (all[0].revents) return;
        if (all[1].revents) serveDatagram();
        if (all[2].revents) serveConnection();
    }
}

void DNSTestServer::serveDatagram() {
    std::array<char, 1500> query;
    SocketAddress from;
    socklen_t size = SocketAddress::mostSize;
    const ssize_t got = ::recvfrom(datagrams_, query.data(), query.size(), 0, from.get(), &size);
    const std::string reply = got > 0 ? answer({query.data(), std::size_t(got)}) : "";
    if (!reply.empty()) ::sendto(datagrams_, reply.data(), reply.size(), 0, from.get(), from.size());
}

void DNSTestServer::serveConnection() {
    TCPSocket connection(IPLookupMode::ip4, &stop_);
    std::array<char, 2> length;
    if (!listener_.accept(connection) || !receiveAll(connection, length)) return;
    // The casts keep bytes from 0x80 on from turning negative where char is signed.
    const auto size = std::size_t{std::uint8_t(length[0])} << 8 | std::uint8_t(length[1]);
    std::string query(size, '\0');
    if (!receiveAll(connection, query)) return;
    const std::string reply = answer(query);
    // The connection stays open without a word, so the client meets its own time limit and not a
    // closed connection. The stop signal ends the wait early.
    if (reply.empty())
        (void)stop_.wait(std::chrono::hours(1));
    else if (connection.send(number16(unsigned(reply.size())) + reply, patience))
        connection.shutdownAndClose();
}

std::string DNSTestServer::answer(std::string_view query) {
    // Counted before anything is checked, so questions that stay unanswered count too.
    ++queries_;
    std::size_t end = headerSize;
    const std::string name = decodeName(query, end);
    // Type and class, two bytes each, must follow the name.
    if (silent_ || end + 4 > query.size()) return {};
    const unsigned type = unsigned(std::uint8_t(query[end])) << 8 | std::uint8_t(query[end + 1]);
    const auto question = query.substr(headerSize, end + 4 - headerSize);

    std::scoped_lock hold(lock_);
    const auto known = names_.find(name);
    const bool isMeant = known != names_.end() && (known->second.typeOfCode == 0 || known->second.typeOfCode == type);
    // After setCode(name, 2, 1) a question for type 1 gets code 2, while one for MX gets code 0
    // and the MX records, if there are some.
    const unsigned code = known == names_.end() ? 3 : isMeant ? known->second.code : 0;
    unsigned count = 0;
    std::string records;
    if (code == 0) {
        for (const auto& [kind, data] : known->second.records) {
            if (kind != type) continue;
            ++count;
            const unsigned life = life_;
            // 0xC00C points back to the name in the question, which begins at byte 12, right
            // behind the header. Type, class 1, the life in two halves and the data's length
            // follow.
            records += number16(0xC000 | headerSize) + number16(kind) + number16(1) + number16(life >> 16) +
                       number16(life) + number16(unsigned(data.size())) + data;
        }
    }
    // The query's ID comes first, so the client can match the reply. 0x8180 marks a response with
    // recursion, and the code fills the lowest bits: 0x8183 for an unknown name.
    return std::string(query.substr(0, 2)) + number16(0x8180 | code) + number16(1) + number16(count) + number16(0) +
           number16(0) + std::string(question) + records;
}

}  // namespace ovx
