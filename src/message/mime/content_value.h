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

// The value of a structured field: "main/sub; name=value; ...". Parameters stay as written, without their quotes. 100
// at the most.
struct ContentValue {
    std::string main, sub;
    std::vector<HeaderParameter> parameters;  // each name once
    std::vector<HeaderParameter> repeats;     // of those, that say something else
    // It breaks the rules, or has comments, which not every program knows: others may read something else in it.
    bool isOdd = false;

    bool operator==(const ContentValue&) const = default;
    bool isAmbiguous() const { return isOdd || !repeats.empty(); }
};
ContentValue parseContentValue(std::string_view value);
// What a parameter says in its extended form, in UTF-8: "name*=utf-8''a%20b", or in sections, "name*0=a; name*1*=%20b".
std::optional<std::string> findExtendedParameter(const std::vector<HeaderParameter>& parameters, std::string_view name);

// A field as it stands in a header, unfolded. Blanks around its colon belong to neither; without one it is no field,
// and has no name.
struct HeaderField {
    std::string_view name, value;
    bool isCut = false;    // it was longer
    bool isLoose = false;  // it was folded or ended in blanks, which not every program takes away
};
HeaderField splitHeaderField(std::string_view field);

bool endsWithComma(std::string_view text);              // blanks after it do not count
bool looksLikeFieldStart(std::string_view line);        // "Name:"
std::string stripParenComments(std::string_view text);  // from "(" to the next ")"; an open one takes the rest

}  // namespace ovx
