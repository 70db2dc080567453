#pragma once
#include <span>
#include <string_view>

#include "remoteadmin/ra_api.h"
namespace ovx {

// Everything that an administrator can ask for, by what follows "\api\" in lower case.
std::span<const ApiPath> allApiPaths();
const ApiPath* findApiPath(std::string_view name);  // null when there is none

}  // namespace ovx
