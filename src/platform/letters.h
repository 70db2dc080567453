#pragma once
#include <string>
#include <string_view>
namespace ovx::platform {

// For comparisons of what people read and type: all forms of a letter become one, in every alphabet ("Ü" and "ü"; "Σ",
// "σ" and "ς"). The text is UTF-8; bytes that are none stay.
std::string foldCase(std::string_view text);
bool containsInAnyCase(std::string_view text, std::string_view part);  // false for an empty part

}  // namespace ovx::platform
