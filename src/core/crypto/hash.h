#pragma once
#include <cstdint>
#include <string_view>
namespace ovx {

// Bob Jenkins' lookup2. Its values stand in stored files.
std::uint32_t lookup2Hash(std::string_view bytes, std::uint32_t initial);
std::uint32_t hashText(std::string_view text);  // 0 for an empty text

}  // namespace ovx
