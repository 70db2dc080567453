#pragma once
#include <string>
#include <string_view>
namespace ovx {

// A name or value out of a query or form: "+" is a blank, "%" and two digits are a byte; an encoded NUL becomes "#".
std::string decodeFormText(std::string_view text);
// A path: "+" stands for itself, and line ends become "#".
std::string decodePathText(std::string_view text);

}  // namespace ovx
