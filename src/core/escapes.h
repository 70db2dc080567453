#pragma once
#include <string>
#include <string_view>
namespace ovx {

std::string htmlEscape(std::string_view text);  // double quote, &, < and >
std::string urlEscape(std::string_view text);   // letters, digits, ".", "/" and bytes above 127 stay

}  // namespace ovx
