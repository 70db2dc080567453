#pragma once
#include <optional>
#include <string_view>
namespace ovx {

// The system's own list of countries, by index.
constexpr unsigned countryCount = 242, defaultCountry = 224;  // US
std::string_view getCountryCode(unsigned index);
std::string_view getCountryName(unsigned index);
std::optional<unsigned> findCountryCode(std::string_view code);
std::optional<unsigned> findCountryName(std::string_view name);

}  // namespace ovx
