#include "address/string_compare.h"

#include <algorithm>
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

char separatorIn(std::string_view alternatives) { return alternatives.find('\n') == alternatives.npos ? ';' : '\n'; }
// Hands over each until `take` answers true.
template <class Take>
bool anyAlternative(std::string_view texts, const Take& take) {
    const char separator = separatorIn(texts);
    while (!texts.empty()) {
        std::string_view entry = texts.substr(0, texts.find(separator));
        texts.remove_prefix(std::min(entry.size() + 1, texts.size()));
        if (separator == '\n' && entry.ends_with('\r')) entry.remove_suffix(1);
        if (!entry.empty() && take(entry)) return true;
    }
    return false;
}
bool testAny(unsigned type, bool caseSensitive, std::string_view value, std::string_view texts) {
    return anyAlternative(texts, [&](std::string_view text) { return test(type, caseSensitive, value, text); });
}

}  // namespace

bool StringCompare::matches(std::string_view value) const {
    const auto compare = useStringList ? testAny : test;
    if (caseSensitive || !(containsNonAscii(text.text) || containsNonAscii(value)))
        return compare(type.value, caseSensitive, value, text.text);
    return compare(type.value, true, platform::foldCase(value), platform::foldCase(text.text));
}

bool StringCompare::matchesAddress(const EmailAddress& address) const { return matches(address.formatForHeader()); }

std::string_view StringCompare::typeName(unsigned type) {
    return type < typeTexts.size() ? typeTexts[type].name : "Invalid Match Type";
}

std::string StringCompare::describe() const {
    std::string out(type.value < typeTexts.size() ? typeTexts[type.value].phrase : "");
    std::string shown = text.text;
    if (useStringList) {
        out += "one of the strings ";
        replaceAll(shown, "\n", "\", \"");
    }
    out += '"' + shown + '"';
    if (caseSensitive) out += " (case sensitive)";
    return out + '.';
}

Status StringCompare::validate() const { return text.text.empty() ? Status(MessageId::invalidString) : Status(); }

std::vector<std::string> StringCompare::getAlternatives() const {
    if (!useStringList) return {text.text};
    std::vector<std::string> all;
    anyAlternative(text.text, [&](std::string_view one) {
        all.emplace_back(one);
        return false;
    });
    return all;
}
void StringCompare::setAlternatives(const std::vector<std::string>& texts) {
    useStringList = texts.size() > 1;
    const bool needsLines = std::ranges::any_of(texts, [](const auto& one) { return containsText(one, ";"); });
    text.text.clear();
    for (std::size_t i = 0; i < texts.size(); ++i) {
        if (i > 0) text.text += needsLines ? '\n' : ';';
        text.text += texts[i];
    }
}

std::string StringCompare::getEditText() const {
    return useStringList ? ExtensionList(text.text, separatorIn(text.text)).join('\n') : text.text;
}
void StringCompare::setEditText(std::string_view given) {
    std::string lines;
    for (const std::string& line : splitString(stripCarriageReturns(given), '\n'))
        lines.append(trim(line)).append("\n");
    setAlternatives(ExtensionList(lines, '\n').items());
}

}  // namespace ovx
