#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Editors never see a stored password. They see this in its place, and handing it back keeps the stored one.
constexpr std::string_view passwordMask = "**********";

constexpr std::string_view maskPassword(std::string_view stored) { return stored.empty() ? "" : passwordMask; }
inline std::string unmaskPassword(std::string_view given, std::string_view stored) {
    return std::string(given == passwordMask ? stored : given);
}

}  // namespace ovx
