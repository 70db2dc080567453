#pragma once
#include <span>
#include <string_view>

#include "remoteadmin/ra_api.h"
namespace ovx {

// What an administrator's session answers, by what follows "\api\" in lower case. "status" needs no session's data:
// `RASessions` answers that.
std::span<const ApiPath> allApiPaths();
const ApiPath* findApiPath(std::string_view name);  // null when there is none

}  // namespace ovx
