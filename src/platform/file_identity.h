#pragma once
#include <cstdint>
#include <string_view>
#include <utility>

#include "platform/outcome.h"
namespace ovx::platform {

// Which file it is, whatever its name: a renamed or moved one keeps it, one that takes its place has another.
using FileIdentity = std::pair<std::uint64_t, std::uint64_t>;
Outcome<FileIdentity> identifyFile(std::string_view path);

}  // namespace ovx::platform
