#pragma once
#include "accounts/registry/registry.h"
#include "platform/files.h"
namespace ovx {

// Addresses that led to somebody here, and now to nobody. Mail still comes for them, so no visitor who signs up gets
// one; an administrator gives it to whom he likes. A file beside the accounts has a line for each: whoever deletes one
// there gives that address away to visitors as well.

inline constexpr std::string_view formerAddressesFile = "formeraddresses.txt";

// Adds those that a change of the registry takes from a user, an alias or a mailing list.
platform::Done noteFormerAddresses(const Registry& before, const Registry& after);
platform::Outcome<bool> isFormerAddress(const Registry& registry, const EmailAddress& address);

}  // namespace ovx
