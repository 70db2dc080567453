/*
 * Decides whether a client's address fits one of a gate's entries. Entries that can be judged from
 * the addresses alone are tried over the whole list first; those that need the resolver follow, in
 * list order, until one fits. Entries for senders, recipients and the like fit no address here.
 */
#include <algorithm>

#include "core/text/strings.h"
#include "net/dns/dns_resolver.h"
#include "net/ip_gate.h"
namespace ovx {
namespace {
using Type = IPGateEntry::Type;

bool contains(const std::vector<IPAddress>& addresses, const IPAddress& one) {
    return std::ranges::find(addresses, one) != addresses.end();
}

// Without a name server.
bool matchesAddress(const IPGateEntry& entry, const IPAddress& remote, const IPAddress& local) {
    switch (entry.type) {
        case Type::address: return remote == entry.lower;
        case Type::range:
            // Both ends belong to the range. The family is compared first, so that an IPv6 client
            // is not measured against IPv4 bounds.
            return remote.family() == entry.lower.family() && entry.lower <= remote && remote <= entry.upper;
        case Type::localAddress: return remote == local;
        default: return false;
    }
}

bool matchesLookup(const IPGateEntry& entry, DNSResolver& dns, const IPAddress& remote, GatePurpose purpose) {
    if (entry.type == Type::hostAddresses) return contains(dns.lookupHostAddresses(entry.host), remote);
    if (entry.type != Type::reverseName) return false;
    const auto name = dns.lookupHostName(remote);
    // A gate that blocks takes the client's name at its word; otherwise the name must also lead
    // back to the same address.
    return name && matchWildcard(*name, entry.host) &&
           (purpose == GatePurpose::blocks || contains(dns.lookupHostAddresses(*name), remote));
}
}  // namespace

bool IPGate::matchesIP(DNSResolver& dns, const IPAddress& remote, const IPAddress& local, GatePurpose purpose) const {
    static const IPAddress ip4("127.0.0.1"), ip6("::1");  // a program that says "localhost" means either
    const auto isListed = [&](const IPAddress& client) {
        return std::ranges::any_of(entries_, [&](const auto& entry) { return matchesAddress(entry, client, local); });
    };
    // What the list itself knows comes first: look-ups take time.
    return isListed(remote) || (remote == ip6 && isListed(ip4)) ||
           std::ranges::any_of(entries_, [&](const auto& entry) { return matchesLookup(entry, dns, remote, purpose); });
}

}  // namespace ovx
