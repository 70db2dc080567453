#include "core/text/extension_list.h"

#include <algorithm>
#include <unordered_set>

#include "core/text/strings.h"

namespace ovx {

// Long lists come this way, so what is there already is looked up in a set.
void ExtensionList::addFromText(std::string_view text, char separator, bool trimLeading) {
    items_.reserve(items_.size() + std::size_t(std::count(text.begin(), text.end(), separator)) +
                   1);  // the set looks into it
    std::unordered_set<std::string_view, HashNoCase, EqualNoCase> known(items_.begin(), items_.end());
    while (!text.empty()) {
        const auto end = std::min(text.find(separator), text.size());
        const std::string_view piece = trimLeading ? trimLeft(text.substr(0, end)) : text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (!piece.empty() && known.insert(piece).second) items_.emplace_back(piece);
    }
}
void ExtensionList::add(std::string_view text) {
    if (!text.empty() && !contains(text)) items_.emplace_back(text);
}
std::size_t ExtensionList::remove(std::string_view text) {
    std::erase_if(items_, [&](const std::string& item) { return equalsNoCase(item, text); });
    return items_.size();
}
bool ExtensionList::contains(std::string_view text) const { return listContainsNoCase(items_, text); }
bool ExtensionList::matchesAny(std::string_view text) const {
    return std::any_of(items_.begin(), items_.end(),
                       [&](const std::string& item) { return matchWildcard(text, item); });
}
std::string ExtensionList::join(char separator) const {
    std::string out;
    for (const auto& item : items_) {
        if (!out.empty()) out += separator;
        out += item;
    }
    return out;
}

ExtensionList linesToList(std::string_view text) {
    std::string lines, given = stripCarriageReturns(text);
    replaceChar(given, ';', '\n');  // as the next look at the file would part them
    for (const std::string& line : splitString(given, '\n')) lines.append(trim(line)).append("\n");
    return ExtensionList(lines, '\n');
}
std::string listToLines(const ExtensionList& list) { return list.join('\n'); }

}  // namespace ovx
