#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/ip_address.h"
namespace ovx {

// Which kinds of addresses a host name may stand for, and which come first.
enum class IPLookupMode { ip4, ip6, ip4ThenIp6, ip6ThenIp4 };
// What the setting "iplookupmode" means: values that nobody knows count as both kinds, IPv4 first.
IPLookupMode ipLookupModeFromSetting(unsigned value);

// These ask the operating system's resolver, and may take as long as that takes: hold no lock. An address written as
// text is its own answer, unless only names will do.
enum class Literals { accepted, refused };
std::vector<IPAddress> resolveHostAddresses(IPLookupMode mode, std::string_view host,
                                            Literals literals = Literals::accepted);    // 50 at the most
std::optional<IPAddress> resolveHostAddress(IPLookupMode mode, std::string_view host);  // the first of them
// The addresses of a name. Nothing when nobody can say just now, which is not the same as none. `isWhole` is false also
// when a name server failed for one kind of addresses alone.
std::optional<std::vector<IPAddress>> tryToResolveName(IPLookupMode mode, std::string_view name,
                                                       bool* isWhole = nullptr);
std::optional<std::string> reverseLookupName(const IPAddress& address);
std::optional<std::string> tryToNameAddress(const IPAddress& address);  // empty when it has none

// "a.b.example.org" becomes "b.example.org", then "example.org", then stays: false. Never a country's ending alone, nor
// what people register names under ("co.uk").
bool toParentDomain(std::string& domain);

// The machine's name servers, as texts; where a port follows ("127.0.0.1:5300", "[::1]:5300") it is not 53.
std::vector<std::string> systemNameServers();

// Everything in this process that asks a name server asks this one while the object lives: "address:port", IPv4. It is
// for tests, which bring a name server of their own.
class NameServerInstead {
public:
    explicit NameServerInstead(std::string_view server);
    ~NameServerInstead();
    NameServerInstead(const NameServerInstead&) = delete;
    NameServerInstead& operator=(const NameServerInstead&) = delete;
};

}  // namespace ovx
