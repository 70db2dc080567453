#pragma once
#include <string>
#include <string_view>
namespace ovx {

// A text or the value of an attribute with its references resolved as browsers do: "&eacute;" and "&#233;" are "é".
// What is none stays.
std::string decodeHtmlEntities(std::string_view text);

}  // namespace ovx
