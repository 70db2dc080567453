#pragma once
#include <string>
#include <string_view>

#include "accounts/registry/registry.h"
#include "accounts/server_places.h"
namespace ovx {

// Where the files of accounts and mailing lists are, and whose they are.

inline const RecordKey noRecord{{}, {}};

std::string getDomainFolder(const Registry& registry, std::string_view domain);
// A free folder for a new user, and a free file for a new list, below one of the domain's folders. Empty when the name
// is none, or nobody can look there.
std::string allocateUserFolder(const Registry& registry, const Domain& domain, std::string_view name);
std::string allocateListFileName(const Registry& registry, const Domain& domain, std::string_view name);

// Where the mailbox of a user, or the members of a list, most likely are, when the record does not say that any more:
// what stands under his name and is nobody's. Empty when that is nothing, or could be several.
std::string findUserFolder(const Registry& registry, const Domain& domain, std::string_view name);
std::string findListFile(const Registry& registry, const Domain& domain, std::string_view name);

// Whether the folder holds more than one account can own: the root, or all that a domain has.
bool isSharedFolder(const Registry& registry, std::string_view folder);
// Whether it is an account's folder, or lies in one or around one; the account `except` does not count. Like
// `allocateUserFolder` it costs the same however many users there are.
bool isAccountFolder(const Registry& registry, std::string_view folder, const RecordKey& except = noRecord);
// The address of the list that keeps its members there; empty when there is none but `except`.
std::string findListOfFile(const Registry& registry, std::string_view file, const RecordKey& except = noRecord);

// What deleted records leave behind. The server's own places are never touched; what another account or list uses
// stays too, like whatever lies in a mailbox's folder and is not its own, and that is a failure.
platform::Done deleteAccountFolder(const Registry& registry, const ServerPlaces& places, const std::string& folder);
platform::Done deleteListFile(const Registry& registry, const ServerPlaces& places, const std::string& file);

}  // namespace ovx
