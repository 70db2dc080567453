#pragma once
#include <optional>
#include <string_view>
namespace ovx {

// The languages that a WebMail user can choose, by index.
constexpr unsigned languageCount = 133;
std::string_view getLanguageCode(unsigned index);
std::string_view getLanguageName(unsigned index);
std::optional<unsigned> findLanguageCode(std::string_view code);
std::string_view normalizeLanguageCode(std::string_view code);  // today's code for one of an older release

}  // namespace ovx
