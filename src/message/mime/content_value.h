#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// How the texts of header fields are taken apart.

struct HeaderParameter {
    std::string name, value;
    bool operator==(const HeaderParameter&) const = default;
};

// The value of a structured field: "main/sub; name=value; ...". Parameters stay as written, without their quotes; a
// repeated name keeps its place and takes the later value. 100 parameters at the most.
struct ContentValue {
    std::string main, sub;
    std::vector<HeaderParameter> parameters;
};
ContentValue parseContentValue(std::string_view value);
// What a parameter says in its extended form, in UTF-8: "name*=utf-8''a%20b", or in sections, "name*0=a; name*1*=%20b".
std::optional<std::string> findExtendedParameter(const std::vector<HeaderParameter>& parameters, std::string_view name);

bool endsWithComma(std::string_view text);              // blanks after it do not count
bool looksLikeFieldStart(std::string_view line);        // "Name:"
std::string stripParenComments(std::string_view text);  // from "(" to the next ")"; an open one takes the rest

}  // namespace ovx
