#include "remoteadmin/api_paths.h"

#include <algorithm>

#include "remoteadmin/status_api.h"
namespace ovx {
namespace {

// clang-format off
constexpr ApiPath paths[] = {
    // path                             GET                             POST
    {"status",                          getStatus,                      nullptr},
    {"reinitialise",                    nullptr,                        postReinitialise},

    // Accounts
};
// clang-format on

}  // namespace

std::span<const ApiPath> allApiPaths() { return paths; }

const ApiPath* findApiPath(std::string_view name) {
    const auto* found = std::ranges::find(paths, name, &ApiPath::name);
    return found == std::end(paths) ? nullptr : found;
}

}  // namespace ovx
