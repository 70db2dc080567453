/*
 * Finds addresses for host names and names for addresses through the system's resolver, and maps
 * its error codes to a few of its own. A forward look-up asks for one family or both, in the order
 * of the mode, and joins the results in one list with one error. Before either kind of question
 * `followNameServerInstead` is called, and `systemNameServers` reports that same server where one
 * is set. The step from a domain to its parent works on the text alone.
 */
#include "net/name_resolution.h"

#include <netdb.h>

#include <algorithm>
#include <array>

#include "core/strings.h"
#include "net/name_server_instead.h"
#include "net/socket_address.h"
#include "platform/system.h"
namespace ovx {
namespace {
// Counts for the whole list: if the first family fills it, the second adds nothing.
constexpr std::size_t mostAddresses = 50;

LookupError errorOf(int code) {
    switch (code) {
        case 0: return LookupError::none;
        case EAI_NONAME: return LookupError::hostNotFound;
        case EAI_AGAIN: return LookupError::tryAgain;
        case EAI_NODATA: return LookupError::noData;
        default: return LookupError::failed;
    }
}

// Adds the addresses of one family.
LookupError lookUp(const std::string& host, int family, std::vector<IPAddress>& out) {
    addrinfo wanted{};
    wanted.ai_family = family;
    wanted.ai_socktype = SOCK_STREAM;  // or each address comes once for every kind of socket
    addrinfo* results = nullptr;
    const int code = ::getaddrinfo(host.c_str(), nullptr, &wanted, &results);
    // After a failure there is no list to free.
    if (code != 0) return errorOf(code);
    for (const addrinfo* one = results; one && out.size() < mostAddresses; one = one->ai_next)
        out.push_back(SocketAddress::from(one->ai_addr).address());
    ::freeaddrinfo(results);
    return LookupError::none;
}
}  // namespace

IPLookupMode ipLookupModeFromSetting(unsigned value) {
    // A number beyond the last mode falls back to IPv4 first.
    return value <= unsigned(IPLookupMode::ip6ThenIp4) ? IPLookupMode(value) : IPLookupMode::ip4ThenIp6;
}

HostAddresses resolveHostAddresses(IPLookupMode mode, std::string_view host, Literals literals) {
    HostAddresses out;
    // A literal is returned whatever the mode, so a caller that asked for IPv4 may get an IPv6
    // address and has to check the family. Where literals are not accepted, the list stays empty
    // and nobody is asked.
    if (IPAddress literal; literal.parse(host)) {
        if (literals == Literals::accepted) out.addresses.push_back(literal);
        return out;
    }
    followNameServerInstead();
    const std::string name(host);
    LookupError ip4 = LookupError::failed, ip6 = LookupError::failed;  // as if failed while not made
    // The order of these calls is the order of the addresses, and callers that want one address
    // take the first.
    if (mode == IPLookupMode::ip6 || mode == IPLookupMode::ip6ThenIp4) ip6 = lookUp(name, AF_INET6, out.addresses);
    if (mode != IPLookupMode::ip6) ip4 = lookUp(name, AF_INET, out.addresses);
    if (mode == IPLookupMode::ip4ThenIp6) ip6 = lookUp(name, AF_INET6, out.addresses);

    // One family that answered is enough, and the other's error is dropped. If both failed, the
    // one for IPv4 is reported: "host not found" there hides a "try again" for IPv6.
    if (ip4 != LookupError::none && ip6 != LookupError::none)
        out.error = ip4;
    else if (out.addresses.empty())
        out.error = LookupError::failed;
    return out;
}

std::optional<IPAddress> resolveHostAddress(IPLookupMode mode, std::string_view host) {
    const auto found = resolveHostAddresses(mode, host);
    return found ? std::optional(found.addresses.front()) : std::nullopt;
}

HostNames reverseLookupNames(const IPAddress& address) {
    HostNames out;
    if (address.isZero()) return out;
    followNameServerInstead();
    const SocketAddress target(address, 0);
    std::array<char, NI_MAXHOST> name{};
    // With NI_NAMEREQD an address without a name is an error; otherwise its digits would come back
    // as if they were a name.
    const int code = ::getnameinfo(target.get(), target.size(), name.data(), name.size(), nullptr, 0, NI_NAMEREQD);
    out.error = errorOf(code);
    if (code == 0) out.names.emplace_back(name.data());
    return out;
}

std::optional<std::string> reverseLookupName(const IPAddress& address) {
    auto found = reverseLookupNames(address);
    return found ? std::optional(std::move(found.names.front())) : std::nullopt;
}

// Cuts off the first label, or returns false and leaves the domain as it is. "mail.example.org"
// becomes "example.org", which goes no further. Under an ending that is not in the list two dots
// must remain: "a.mail.example.de" becomes "mail.example.de", and that stays.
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
    // Comes last, because `rest` and `ending` point into this string.
    domain.erase(0, first + 1);
    return true;
}

std::vector<std::string> systemNameServers() {
    const std::string instead = nameServerInstead();
    return instead.empty() ? platform::nameServers() : std::vector{instead};
}

}  // namespace ovx
