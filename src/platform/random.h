#pragma once
#include <cstdint>
#include <span>
namespace ovx::platform {

// From the system's own source: good for ids, challenges and keys.
void fillRandom(std::span<std::byte> bytes);
std::uint32_t randomBelow(std::uint32_t limit);  // every value equally likely

}  // namespace ovx::platform
