#pragma once
#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "net/dns_message.h"
#include "net/name_resolution.h"
#include "platform/ascii.h"
#include "platform/wake_up.h"
namespace ovx {

struct DNSOptions {
    bool useCache = true;                    // an answer is stored in any case
    const platform::WakeUp* stop = nullptr;  // ends the query; its failure is not remembered
};

// The server's one memory of what name servers said. Any thread may ask; no lock is held while somebody waits for an
// answer. A server is an address or a host name, with ":port" where that is not 53.
class DNSResolver {
public:
    explicit DNSResolver(IPLookupMode mode = IPLookupMode::ip4ThenIp6);

    void setLookupMode(IPLookupMode mode);  // a new one forgets everything
    IPLookupMode getLookupMode() const;
    std::vector<std::string> getDetectedNameServers();  // the machine's own, looked up anew every 30 seconds

    DNSAnswer queryMX(std::string_view name, std::string_view server, const DNSOptions& options = {});
    DNSAnswer queryTXT(std::string_view name, std::string_view server, const DNSOptions& options = {});
    // Asks the machine's name servers one after the other until one answers.
    DNSAnswer queryMXAnyServer(std::string_view name, const DNSOptions& options = {});
    // Whether a name has answer records at all, when it is asked for its address. Never cached.
    DNSAnswer::Outcome checkAddressRecord(std::string_view name, std::string_view server,
                                          const platform::WakeUp* stop = nullptr);
    DNSAnswer::Outcome checkAddressRecordAnyServer(std::string_view name, const platform::WakeUp* stop = nullptr);

    // The operating system's resolver, remembered for 300 seconds. Empty when nothing was found.
    std::vector<IPAddress> lookupHostAddresses(std::string_view name);
    std::vector<std::string> lookupHostNames(const IPAddress& address);

private:
    using Time = std::chrono::milliseconds;  // of the steady clock
    template <class Value>
    struct Entry {
        Value value;
        Time expiry{0};
    };
    template <class Key, class Value, class Hash, class Equal = std::equal_to<>>
    using Cache = std::unordered_map<Key, Entry<Value>, Hash, Equal>;

    DNSAnswer query(DNSType type, std::string_view name, std::string_view server, const DNSOptions& options);
    DNSAnswer exchange(DNSType type, std::string_view name, std::string_view server,
                       const platform::WakeUp* stop) const;
    template <class Map, class Key>
    auto find(const Map& cache, const Key& key) -> std::optional<decltype(cache.begin()->second.value)>;
    template <class Map, class Key, class Value>
    void store(Map& cache, Key key, Value value, Time life, unsigned generation);
    void purge(Time now);

    mutable std::mutex lock_;  // guards what follows
    IPLookupMode mode_;
    unsigned generation_ = 0;  // goes up when everything is forgotten: answers on their way come too late
    Time nextPurge_{0};
    Cache<std::string, DNSAnswer, HashNoCase, EqualNoCase> answers_;  // by type, server and name
    Cache<std::string, std::vector<IPAddress>, HashNoCase, EqualNoCase> hosts_;
    Cache<IPAddress, std::vector<std::string>, IPAddress::Hash> names_;

    std::mutex serversLock_;  // guards the list, also while it is read from the system
    std::vector<std::string> servers_;
    Time serversExpiry_{0};
};

}  // namespace ovx
