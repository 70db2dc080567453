#pragma once
#include <array>
#include <string_view>
namespace ovx {

// The built-in wording of the message catalogue.
struct CatalogueTemplate {
    std::string_view name;  // also the name of the file that overrides it
    std::string_view text;
};
extern const std::array<CatalogueTemplate, 30> catalogueTemplates;   // numbers 0 to 29
extern const std::array<std::string_view, 505> catalogueFixedTexts;  // numbers 30 to 534; some are free

}  // namespace ovx
