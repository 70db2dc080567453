#pragma once
#include <optional>
#include <string_view>
namespace ovx {

// The languages that a WebMail user can choose, by index.
constexpr unsigned languageCount = 133;
std::string_view getLanguageCode(unsigned index);
std::string_view getLanguageName(unsigned index);
std::optional<unsigned> findLanguageCode(std::string_view code);

}  // namespace ovx
