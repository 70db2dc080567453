#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/dns/dns_message.h"
#include "net/dns/expiring_map.h"
#include "net/dns/name_resolution.h"
#include "platform/ascii.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
namespace ovx {
class ThreadPool;

struct DNSOptions {
    bool useCache = true;                                       // an answer is stored in any case
    const platform::WakeUp* stop = nullptr;                     // ends the query; its failure is not remembered
    std::chrono::milliseconds limit = std::chrono::minutes(3);  // for the whole query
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
    // Asks the machine's name servers one after the other until one answers. While none does, the last answer holds on.
    DNSAnswer queryMXAnyServer(std::string_view name, const DNSOptions& options = {});
    // Whether a name has answer records at all, when it is asked for its address. Never cached.
    DNSAnswer::Outcome checkAddressRecord(std::string_view name, std::string_view server,
                                          const platform::WakeUp* stop = nullptr);
    DNSAnswer::Outcome checkAddressRecordAnyServer(std::string_view name, const platform::WakeUp* stop = nullptr);

    // The operating system's resolver, remembered for 300 seconds. What it said holds on for an hour while no name
    // server answers (RFC 8767): a domain's other servers would be strangers, and the mail that they bring refused for
    // good. Later somebody else may have the address, and an address list would let him in.
    std::vector<IPAddress> lookupHostAddresses(std::string_view name);
    // For somebody who cannot wait as long as that resolver may take: it goes on, and the next one knows what it found.
    std::vector<IPAddress> lookupHostAddresses(std::string_view name, ThreadPool& pool, const DNSOptions& options);
    std::optional<std::string> lookupHostName(const IPAddress& address);

private:
    std::optional<DNSAnswer> findAnswer(const std::string& key) const;
    DNSAnswer query(DNSType type, std::string_view name, std::string_view server, const DNSOptions& options);
    template <class Map, class Key, class Value>
    void store(Map DNSResolver::*cache, const Key& key, const Value& value, std::chrono::milliseconds life,
               IPLookupMode mode, std::chrono::milliseconds reserve = {});
    template <class Map, class Key>
    auto holdOn(Map DNSResolver::*cache, const Key& key);  // nothing when nothing is known

    mutable platform::Mutex lock_;
    IPLookupMode mode_ GUARDED_BY(lock_);
    std::chrono::milliseconds nextPurge_ GUARDED_BY(lock_){0};
    ExpiringMap<std::string, DNSAnswer, HashNoCase, EqualNoCase> answers_ GUARDED_BY(lock_);  // by `answerKey`
    ExpiringMap<std::string, std::vector<IPAddress>, HashNoCase, EqualNoCase> hosts_ GUARDED_BY(lock_);
    ExpiringMap<IPAddress, std::optional<std::string>, IPAddress::Hash> names_ GUARDED_BY(lock_);

    platform::Mutex serversLock_;  // held also while the system's is read; taken before lock_
    std::vector<std::string> servers_ GUARDED_BY(serversLock_);
    std::optional<IPLookupMode> serversMode_ GUARDED_BY(serversLock_);  // that they were chosen by
    std::chrono::milliseconds serversExpiry_ GUARDED_BY(serversLock_){0};
};

}  // namespace ovx
