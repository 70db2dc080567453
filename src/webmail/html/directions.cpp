#include "webmail/html/directions.h"

#include <algorithm>
#include <optional>

#include "core/text/strings.h"
#include "message/html/html_scanner.h"
namespace ovx {
namespace {

constexpr std::string_view lists[] = {"ol", "ul"};  // whose marks stand where the text of their items begins
constexpr std::string_view blocks[] = {"article", "blockquote", "body", "center", "dd", "div", "dt",      "h1", "h2",
                                       "h3",      "h4",         "h5",   "h6",     "p",  "pre", "section", "td", "th"};
constexpr std::string_view empty[] = {"br", "col", "hr", "img", "wbr"};

bool isIn(const auto& names, std::string_view name) { return std::ranges::find(names, name) != std::end(names); }

std::optional<std::string_view> directionOf(const HtmlScanner::Token& tag) {
    for (const auto& [name, value] : tag.attributes)
        if (equalsNoCase(name, "dir") || (equalsNoCase(name, "style") && containsTextNoCase(value, "direction:")))
            return value;
    return {};
}

}  // namespace

std::string withDirections(std::string_view html) {
    std::string out;
    std::size_t copied = 0;
    std::string chosenBy;   // the element whose direction holds for all within
    std::size_t depth = 0;  // of those of its name
    HtmlScanner scanner(html);
    while (const HtmlScanner::Token* tag = scanner.next()) {
        if (tag->kind == HtmlScanner::Token::text) continue;
        const bool isOpening = tag->kind == HtmlScanner::Token::openingTag;
        if (depth > 0) {
            if (tag->name == chosenBy) isOpening ? ++depth : --depth;
            continue;
        }
        if (!isOpening || isIn(empty, tag->name)) continue;
        const auto direction = directionOf(*tag);
        const bool isList = isIn(lists, tag->name), isChosen = direction && !equalsNoCase(*direction, "auto");
        if (!direction && (isList || isIn(blocks, tag->name))) {
            const std::size_t behindName = std::size_t(tag->content.data() - html.data()) + 1 + tag->name.size();
            out.append(html.substr(copied, behindName - copied)).append(" dir=\"auto\"");
            copied = behindName;
        }
        if (!isList && !isChosen) continue;
        chosenBy = tag->name;
        depth = 1;
    }
    return out.append(html.substr(copied));
}

}  // namespace ovx
