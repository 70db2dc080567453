#pragma once
#include <cstdint>
namespace ovx::platform {

// A moment in nanoseconds since 1970, UTC.
using FileTime = std::int64_t;

}  // namespace ovx::platform
