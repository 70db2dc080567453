#include "address/string_compare.h"

#include <array>

#include "core/text/strings.h"
#include "platform/letters.h"

namespace ovx {
namespace {

struct TypeTexts {
    std::string_view name, phrase;
};
constexpr std::array<TypeTexts, 5> typeTexts{{
    {"Matches", "matches "},
    {"Contains", "contains "},
    {"Starts With", "starts with "},
    {"Ends With", "ends with "},
    {"Does Not Contain", "does not contain "},
}};

bool test(unsigned type, bool caseSensitive, std::string_view value, std::string_view text) {
    switch (type) {
        case StringCompare::equals: return caseSensitive ? value == text : equalsNoCase(value, text);
        case StringCompare::contains:
            return caseSensitive ? containsText(value, text) : containsTextNoCase(value, text);
        case StringCompare::startsWith: return caseSensitive ? value.starts_with(text) : startsWithNoCase(value, text);
        case StringCompare::endsWith: return caseSensitive ? value.ends_with(text) : endsWithNoCase(value, text);
        case StringCompare::doesNotContain: return !test(StringCompare::contains, caseSensitive, value, text);
        default: return false;
    }
}

bool testAny(unsigned type, bool caseSensitive, std::string_view value, std::string_view texts) {
    for (std::string_view rest = texts; !rest.empty();) {
        const std::string_view entry = rest.substr(0, rest.find(';'));
        if (!entry.empty() && test(type, caseSensitive, value, entry)) return true;
        rest.remove_prefix(std::min(entry.size() + 1, rest.size()));
    }
    return false;
}

}  // namespace

bool StringCompare::matches(std::string_view value) const {
    const auto compare = useStringList ? testAny : test;
    if (caseSensitive || !containsNonAscii(text.text) || !containsNonAscii(value))
        return compare(type.value, caseSensitive, value, text.text);
    return compare(type.value, true, platform::foldCase(value), platform::foldCase(text.text));
}

bool StringCompare::matchesAddress(const EmailAddress& address) const { return matches(address.formatForHeader()); }

std::string_view StringCompare::typeName(unsigned type) {
    return type < typeTexts.size() ? typeTexts[type].name : "Invalid Match Type";
}

std::string StringCompare::describe() const {
    std::string out(type.value < typeTexts.size() ? typeTexts[type.value].phrase : "");
    if (useStringList) out += "one of the strings ";
    out += '"' + text.text + '"';
    if (caseSensitive) out += " (case sensitive)";
    return out + '.';
}

Status StringCompare::validate() const { return text.text.empty() ? Status(MessageId::invalidString) : Status(); }

std::string StringCompare::getEditText() const {
    return useStringList ? listToLines(ExtensionList(text.text)) : text.text;
}

void StringCompare::setEditText(std::string_view lines) {
    const ExtensionList list = linesToList(lines);
    useStringList = list.getItemCount() > 1;
    text.text = list.join(';');
}

}  // namespace ovx
