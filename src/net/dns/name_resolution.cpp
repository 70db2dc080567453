#include "net/dns/name_resolution.h"

#include <netdb.h>

#include <algorithm>
#include <array>

#include "core/text/strings.h"
#include "net/dns/name_server_instead.h"
#include "net/socket_address.h"
#include "platform/system.h"
namespace ovx {
namespace {
constexpr std::size_t mostAddresses = 50;

// Adds the addresses of one family. False when the answer is neither addresses nor that there are none.
bool lookUp(const std::string& host, int family, std::vector<IPAddress>& out) {
    addrinfo wanted{};
    wanted.ai_family = family;
    wanted.ai_socktype = SOCK_STREAM;  // or each address comes once for every kind of socket
    addrinfo* results = nullptr;
    const int error = ::getaddrinfo(host.c_str(), nullptr, &wanted, &results);
    if (error != 0) return error == EAI_NONAME || error == EAI_NODATA || error == EAI_ADDRFAMILY;
    for (const addrinfo* one = results; one && out.size() < mostAddresses; one = one->ai_next)
        out.push_back(SocketAddress::from(one->ai_addr).address());
    ::freeaddrinfo(results);
    return true;
}
}  // namespace

IPLookupMode ipLookupModeFromSetting(unsigned value) {
    return value <= unsigned(IPLookupMode::ip6ThenIp4) ? IPLookupMode(value) : IPLookupMode::ip4ThenIp6;
}

std::vector<IPAddress> resolveHostAddresses(IPLookupMode mode, std::string_view host, Literals literals) {
    if (IPAddress literal; literal.parse(host))
        return literals == Literals::accepted ? std::vector{literal} : std::vector<IPAddress>();
    return tryToResolveName(mode, host).value_or(std::vector<IPAddress>());
}

std::optional<std::vector<IPAddress>> tryToResolveName(IPLookupMode mode, std::string_view name, bool* isWhole) {
    followNameServerInstead();
    const std::string host(trim(name));  // one that was copied may have a blank at its end
    std::vector<IPAddress> out;
    bool isAnswered = true;
    if (mode == IPLookupMode::ip6 || mode == IPLookupMode::ip6ThenIp4) isAnswered &= lookUp(host, AF_INET6, out);
    if (mode != IPLookupMode::ip6) isAnswered &= lookUp(host, AF_INET, out);
    if (mode == IPLookupMode::ip4ThenIp6) isAnswered &= lookUp(host, AF_INET6, out);
    if (isWhole) *isWhole = isAnswered;
    if (out.empty() && !isAnswered) return {};
    return out;
}

std::optional<IPAddress> resolveHostAddress(IPLookupMode mode, std::string_view host) {
    const auto found = resolveHostAddresses(mode, host);
    return found.empty() ? std::nullopt : std::optional(found.front());
}

std::optional<std::string> tryToNameAddress(const IPAddress& address) {
    if (address.isZero()) return "";
    followNameServerInstead();
    const SocketAddress target(address, 0);
    std::array<char, NI_MAXHOST> name{};
    const int error = ::getnameinfo(target.get(), target.size(), name.data(), name.size(), nullptr, 0, NI_NAMEREQD);
    if (error != 0 && error != EAI_NONAME) return {};
    return name.data();
}
std::optional<std::string> reverseLookupName(const IPAddress& address) {
    auto name = tryToNameAddress(address);
    return name && !name->empty() ? name : std::nullopt;
}

bool toParentDomain(std::string& domain) {
    // Endings under which names with one dot are registered.
    static constexpr std::string_view generic[] = {"aero", "biz",    "cat",  "com", "coop", "info", "jobs",
                                                   "mobi", "museum", "name", "net", "org",  "pro",  "travel",
                                                   "gov",  "edu",    "mil",  "int", "tv"};
    const auto inside = [](std::string_view text, std::size_t dot) {
        return dot != std::string_view::npos && dot > 0 && dot + 1 < text.size();
    };
    const std::size_t first = domain.find('.');
    if (domain.size() < 3 || !inside(domain, first)) return false;
    const std::string_view rest = std::string_view(domain).substr(first + 1);
    const std::size_t last = rest.rfind('.');
    if (!inside(rest, last)) return false;
    const auto ending = rest.substr(last + 1);
    const bool isGeneric = std::ranges::any_of(generic, [&](auto known) { return equalsNoCase(ending, known); });
    if (!isGeneric && rest.find('.') == last) return false;
    domain.erase(0, first + 1);
    return true;
}

std::vector<std::string> systemNameServers() {
    const std::string instead = nameServerInstead();
    return instead.empty() ? platform::nameServers() : std::vector{instead};
}

}  // namespace ovx
