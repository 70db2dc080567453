#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>
namespace ovx {

// A name or value out of a query or form: "+" is a blank, "%" and two digits are a byte; an encoded NUL becomes "#".
std::string decodeFormText(std::string_view text);
// A path: "+" stands for itself, and line ends become "#".
std::string decodePathText(std::string_view text);

// The names and values of "a=1&b=2", in their order. A name ends at the first "=", a value at the next "&".
using QueryParams = std::vector<std::pair<std::string, std::string>>;
QueryParams readQuery(std::string_view query, std::size_t most);
// The first of that name, in whatever letter case; null when there is none.
const std::string* findParam(const QueryParams& params, std::string_view name);

}  // namespace ovx
