#pragma once
#include <optional>
#include <vector>

#include "core/ip_address.h"
#include "core/text/extension_list.h"
#include "net/dns/name_resolution.h"
namespace ovx {

// On which kinds of addresses a server listens that listens on all. Where both will do, those that the machine has.
std::vector<IPAddress::Family> familiesToListenOn(IPLookupMode mode);

// Whether a connection to that address ends on this machine.
bool isOfThisMachine(const IPAddress& address);

// Which of the server's own addresses a connection to `remote` should come from, for others who look up the name of
// whoever calls. Nothing: the one that the machine takes by itself, which is among them, or none of them leads there.
std::optional<IPAddress> chooseLocalAddress(const ExtensionList& own, const IPAddress& remote);

}  // namespace ovx
