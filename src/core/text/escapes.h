#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Makes a text safe to stand in a web page or an address.
std::string htmlEscape(std::string_view text);  // double quote, &, < and >
std::string urlEscape(std::string_view text);   // letters, digits, ".", "/" and bytes above 127 stay

}  // namespace ovx
