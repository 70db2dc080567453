#include "net/dns/dns_resolver.h"

#include <algorithm>
#include <array>

#include "core/jobs/thread_pool.h"
#include "core/text/strings.h"
#include "net/tcp_socket.h"
#include "platform/clock.h"
namespace ovx {
using std::chrono::milliseconds;
using std::chrono::seconds;
using Outcome = DNSAnswer::Outcome;
namespace {
constexpr seconds refreshPeriod(30);
constexpr seconds longestAnswerLife(7200);
constexpr seconds systemLookupLife(300), longestOutage(3600);
constexpr seconds longestSilence(60);
constexpr std::size_t mostEntries = 10000, mostBytes = 16 << 20;
constexpr std::uint16_t dnsPort = 53;

// "10.0.0.1", "10.0.0.1:5300", "::1", "[::1]:5300", "dns.example.org:5300"
std::pair<std::string_view, std::uint16_t> splitPort(std::string_view server) {
    const auto colon = server.rfind(':');
    if (colon == server.npos || IPAddress().parse(server)) return {server, dnsPort};
    auto host = server.substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    return {host, std::uint16_t(textToULong(server.substr(colon + 1), true))};
}

bool receiveAll(TCPSocket& from, std::span<char> into, milliseconds end) {
    while (!into.empty()) {
        const auto got = from.receive(into, std::clamp<milliseconds>(end - platform::steadyNow(), {}, longestSilence));
        if (!got || *got == 0) return false;
        into = into.subspan(*got);
    }
    return true;
}

std::string answerKey(DNSType type, std::string_view name, std::string_view server) {
    return uintToString(unsigned(type)) + ' ' + std::string(server) + ' ' + std::string(name);
}

// What a value takes in memory beside itself.
std::size_t bytesIn(const DNSAnswer& answer) {
    std::size_t bytes = 0;
    for (const auto& record : answer.records) bytes += sizeof record + record.text.size();
    for (const auto& text : answer.texts) bytes += sizeof text + text.size();
    return bytes;
}
std::size_t bytesIn(const std::vector<IPAddress>& addresses) { return addresses.size() * sizeof(IPAddress); }
std::size_t bytesIn(const std::optional<std::string>& name) { return name ? name->size() : 0; }

// One question and its answer, over a connection of their own.
DNSAnswer exchange(DNSType type, std::string_view name, std::string_view server, IPLookupMode mode,
                   const DNSOptions& options) {
    const auto query = writeDNSQuery(name, type);
    if (!query) return {};
    const milliseconds end = platform::steadyNow() + options.limit;
    TCPSocket connection(mode, options.stop);
    const auto [host, port] = splitPort(server);
    const std::string length{char(query->size() >> 8), char(query->size())};
    if (!connection.connect(host, port, {.limit = std::min(ConnectOptions().limit, options.limit)}) ||
        !connection.send(length + *query, longestSilence))
        return {};
    std::array<char, 2> announced;
    if (!receiveAll(connection, announced, end)) return {};
    const auto size = std::size_t{std::uint8_t(announced[0])} << 8 | std::uint8_t(announced[1]);
    std::string reply(size, '\0');
    if (!receiveAll(connection, reply, end)) return {};
    return readDNSReply(reply);
}

// The system's resolver cannot be interrupted.
class AddressQuery : public SingleThreadByPool {
public:
    AddressQuery(ThreadPool& pool, DNSResolver& dns, std::string_view name)
        : SingleThreadByPool(pool), dns_(dns), name_(name) {}
    std::optional<std::vector<IPAddress>> wait(const DNSOptions& options) {  // nothing when it takes too long
        if (options.stop)
            platform::waitForAny({&done_, options.stop}, options.limit);
        else
            (void)done_.wait(options.limit);
        const bool isDone = done_.isSet();
        stop(isDone ? seconds(1) : seconds(0));  // one that is done has only to get back to its thread
        return isDone ? std::optional(found_) : std::nullopt;
    }

private:
    void run() override {
        found_ = dns_.lookupHostAddresses(name_);
        done_.set();
    }
    DNSResolver& dns_;
    const std::string name_;
    std::vector<IPAddress> found_;
    platform::WakeUp done_;
};
}  // namespace

DNSResolver::DNSResolver(IPLookupMode mode) : mode_(mode) {}

void DNSResolver::setLookupMode(IPLookupMode mode) {
    std::scoped_lock hold(lock_);
    if (std::exchange(mode_, mode) == mode) return;
    answers_.clear();
    hosts_.clear();
    names_.clear();
}
IPLookupMode DNSResolver::getLookupMode() const {
    std::scoped_lock hold(lock_);
    return mode_;
}

std::vector<std::string> DNSResolver::getDetectedNameServers() {
    std::scoped_lock hold(serversLock_);
    const IPLookupMode mode = getLookupMode();
    if (serversMode_ == mode && platform::steadyNow() < serversExpiry_) return servers_;
    servers_.clear();
    const auto found = systemNameServers();
    const auto add = [&](IPAddress::Family family) NEEDS_LOCK(serversLock_) {
        for (const auto& server : found)
            if (IPAddress(splitPort(server).first).family() == family && std::ranges::count(servers_, server) == 0)
                servers_.push_back(server);
    };
    if (mode == IPLookupMode::ip6 || mode == IPLookupMode::ip6ThenIp4) add(IPAddress::Family::v6);
    if (mode != IPLookupMode::ip6) add(IPAddress::Family::v4);
    if (mode == IPLookupMode::ip4ThenIp6) add(IPAddress::Family::v6);
    serversMode_ = mode;
    serversExpiry_ = platform::steadyNow() + refreshPeriod;
    return servers_;
}

template <class Map, class Key, class Value>
void DNSResolver::store(Map DNSResolver::*cache, const Key& key, const Value& value, std::chrono::milliseconds life,
                        IPLookupMode mode, std::chrono::milliseconds reserve) {
    std::scoped_lock hold(lock_);
    if (mode != mode_) return;  // everything was forgotten meanwhile
    if (const auto now = platform::steadyNow(); now >= nextPurge_) {
        nextPurge_ = now + refreshPeriod;
        answers_.dropExpired();
        hosts_.dropExpired(hosts_.size() < mostEntries);  // what merely holds on makes room
        names_.dropExpired(names_.size() < mostEntries);
    }
    Map& known = this->*cache;  // strangers who fill one push nobody out of the others
    const std::size_t bytes = bytesIn(value);
    if (known.size() < mostEntries && known.bytes() + bytes <= mostBytes) known.store(key, value, life, bytes, reserve);
}

template <class Map, class Key>
auto DNSResolver::holdOn(Map DNSResolver::*cache, const Key& key) {
    std::scoped_lock hold(lock_);
    const auto* const last = (this->*cache).holdOn(key, systemLookupLife);
    return last ? std::make_optional(*last) : std::nullopt;
}

std::optional<DNSAnswer> DNSResolver::findAnswer(const std::string& key) const {
    std::scoped_lock hold(lock_);
    const DNSAnswer* const known = answers_.find(key);
    return known ? std::optional(*known) : std::nullopt;
}

DNSAnswer DNSResolver::query(DNSType type, std::string_view name, std::string_view server, const DNSOptions& options) {
    const std::string key = answerKey(type, name, server);
    if (options.useCache)
        if (auto known = findAnswer(key)) return *std::move(known);
    const IPLookupMode mode = getLookupMode();
    const DNSAnswer answer = exchange(type, name, server, mode, options);
    const bool stopped = !answer && options.stop && options.stop->wait(std::chrono::milliseconds(0));
    const seconds life = answer ? std::clamp(answer.timeToLive, refreshPeriod, longestAnswerLife) : refreshPeriod;
    if (!stopped) store(&DNSResolver::answers_, key, answer, life, mode);
    return answer;
}

DNSAnswer DNSResolver::queryMX(std::string_view name, std::string_view server, const DNSOptions& options) {
    return query(DNSType::mx, name, server, options);
}
DNSAnswer DNSResolver::queryTXT(std::string_view name, std::string_view server, const DNSOptions& options) {
    return query(DNSType::txt, name, server, options);
}

DNSAnswer DNSResolver::queryMXAnyServer(std::string_view name, const DNSOptions& options) {
    const auto servers = getDetectedNameServers();
    for (const auto& server : servers)  // what one has said already spares asking another that may be out of reach
        if (auto known = options.useCache ? findAnswer(answerKey(DNSType::mx, name, server)) : std::nullopt;
            known && *known)
            return *std::move(known);
    DNSAnswer last;
    for (const auto& server : servers) {
        DNSAnswer answer = queryMX(name, server, options);
        const bool tellsMore = answer || answer.outcome == Outcome::noSuchName || last.outcome == Outcome::failed;
        if (tellsMore) last = std::move(answer);
        if (last) break;
    }
    // What any of them said holds on as the addresses of hosts do.
    const std::string lastKey = answerKey(DNSType::mx, name, {});
    if (last.outcome != Outcome::failed) {
        const seconds life = std::clamp(last.timeToLive, refreshPeriod, longestAnswerLife) + longestOutage;
        store(&DNSResolver::answers_, lastKey, last, life, getLookupMode());
    } else if (const auto held = options.useCache ? findAnswer(lastKey) : std::nullopt; held && *held) {
        return *held;
    }
    return last;
}

Outcome DNSResolver::checkAddressRecord(std::string_view name, std::string_view server, const platform::WakeUp* stop) {
    return exchange(DNSType::a, name, server, getLookupMode(), {.stop = stop}).outcome;
}
Outcome DNSResolver::checkAddressRecordAnyServer(std::string_view name, const platform::WakeUp* stop) {
    Outcome last = Outcome::failed;
    for (const auto& server : getDetectedNameServers()) {
        const Outcome outcome = checkAddressRecord(name, server, stop);
        if (outcome == Outcome::found || outcome == Outcome::noSuchName) return outcome;
        if (outcome == Outcome::noRecords) last = outcome;
    }
    return last;
}

std::vector<IPAddress> DNSResolver::lookupHostAddresses(std::string_view name) {
    const std::string key(name);
    IPLookupMode mode;
    {
        std::scoped_lock hold(lock_);
        mode = mode_;
        if (const auto* known = hosts_.find(key)) return *known;
    }
    bool isWhole = true;
    auto found = IPAddress().parse(name) ? std::vector<IPAddress>() : tryToResolveName(mode, name, &isWhole);
    if (auto last = isWhole ? std::nullopt : holdOn(&DNSResolver::hosts_, key)) {
        const auto isKnown = [&](const IPAddress& one) { return std::ranges::count(*last, one) > 0; };
        if (!found || std::ranges::all_of(*found, isKnown)) return *std::move(last);
        // It has moved. What nobody could say of its addresses of the other family holds on.
        const auto family = found->front().family();
        const bool isFirst = last->empty() || last->front().family() == family;
        std::erase_if(*last, [&](const IPAddress& one) { return one.family() == family; });
        found->insert(isFirst ? found->end() : found->begin(), last->begin(), last->end());
    }
    const auto addresses = found.value_or(std::vector<IPAddress>());
    store(&DNSResolver::hosts_, key, addresses, found ? systemLookupLife : refreshPeriod, mode,
          isWhole || !addresses.empty() ? longestOutage : seconds(0));
    return addresses;
}
std::vector<IPAddress> DNSResolver::lookupHostAddresses(std::string_view name, ThreadPool& pool,
                                                        const DNSOptions& options) {
    {
        std::scoped_lock hold(lock_);
        if (const auto* known = hosts_.find(std::string(name))) return *known;
    }
    const bool mayWait = options.limit > milliseconds(0) && !(options.stop && options.stop->isSet());
    const auto query = std::make_shared<AddressQuery>(pool, *this, name);
    auto found = mayWait && query->start() ? query->wait(options) : std::nullopt;
    if (!found) found = holdOn(&DNSResolver::hosts_, std::string(name));
    return std::move(found).value_or(std::vector<IPAddress>());
}
std::optional<std::string> DNSResolver::lookupHostName(const IPAddress& address) {
    IPLookupMode mode;
    {
        std::scoped_lock hold(lock_);
        mode = mode_;
        if (const auto* known = names_.find(address)) return *known;
    }
    const auto found = tryToNameAddress(address);
    if (!found)
        if (auto last = holdOn(&DNSResolver::names_, address)) return *std::move(last);
    const auto name = found && !found->empty() ? found : std::nullopt;
    store(&DNSResolver::names_, address, name, found ? systemLookupLife : refreshPeriod, mode,
          found ? longestOutage : seconds(0));
    return name;
}

}  // namespace ovx
