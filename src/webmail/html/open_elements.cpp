#include "webmail/html/open_elements.h"

#include <algorithm>
#include <ranges>
namespace ovx {
namespace {

constexpr std::size_t mostOpen = 400, mostRepeated = 20'000;
constexpr unsigned mostTimesClosed = 10;

bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
}

}  // namespace

OpenElements::Kind OpenElements::kindOf(std::string_view name) {
    if (isOneOf(name, {"body", "br", "hr", "img", "wbr"})) return Kind::alone;
    if (isOneOf(name, {"caption", "col", "colgroup", "tbody", "td", "tfoot", "th", "thead", "tr"})) return Kind::cell;
    if (isOneOf(name,
                {"a", "b", "big", "code", "em", "font", "i", "nobr", "s", "small", "strike", "strong", "tt", "u"}))
        return Kind::formatting;
    if (isOneOf(name, {"dd", "dt", "li"})) return Kind::item;
    if (name == "p") return Kind::paragraph;
    if (name == "table") return Kind::table;
    if (isOneOf(name, {"abbr", "acronym", "bdi", "bdo", "cite", "del", "dfn", "ins", "kbd", "mark", "q", "samp", "span",
                       "sub", "sup", "time", "var"}))
        return Kind::phrase;
    return Kind::block;
}

std::size_t OpenElements::startOfCell() const {
    const auto table = std::ranges::find(open_ | std::views::reverse, Kind::table, &Element::kind);
    return std::size_t(open_.rend() - table);
}

void OpenElements::end(std::size_t at) {
    open_.erase(open_.begin() + std::ptrdiff_t(at));
    const auto isGone = [](const Element& element) { return element.kind != Kind::formatting; };
    open_.erase(std::remove_if(open_.begin() + std::ptrdiff_t(at), open_.end(), isGone), open_.end());
    for (; at < open_.size(); ++at) open_[at].isLeftOver = true;
}

void OpenElements::endParagraph() {
    const std::size_t start = startOfCell();
    for (std::size_t at = open_.size(); at-- > start;)
        if (open_[at].kind == Kind::paragraph) return end(at);
}

// The one that the next item follows, unless that begins a list of its own.
void OpenElements::endItem() {
    const std::size_t start = startOfCell();
    for (std::size_t at = open_.size(); at-- > start;) {
        if (open_[at].kind == Kind::item) return end(at);
        if (open_[at].kind == Kind::block && open_[at].name != "div" && open_[at].name != "address") return;
    }
}

std::size_t OpenElements::countLeftOver() const {
    return std::size_t(std::count_if(open_.begin() + std::ptrdiff_t(startOfCell()), open_.end(),
                                     [](const Element& element) { return element.isLeftOver; }));
}

OpenElements::Answer OpenElements::open(std::string_view name) {
    const Kind kind = kindOf(name);
    if (kind == Kind::alone) return Answer::fits;
    if (kind == Kind::cell) {
        open_.resize(startOfCell());
        return Answer::fits;
    }
    if (timesClosed_ > mostTimesClosed) return Answer::tooMuch;

    if (name == "a" || name == "nobr") close(name);
    if (kind == Kind::item) endItem();
    if (kind == Kind::item || kind == Kind::paragraph || kind == Kind::block) endParagraph();
    const std::size_t leftOver = countLeftOver();
    if (open_.size() == mostOpen || repeated_ + leftOver > mostRepeated) return Answer::closeAllFirst;
    repeated_ += leftOver;
    open_.push_back({name, kind});
    return Answer::fits;
}

void OpenElements::close(std::string_view name) {
    closeLast(name, kindOf(name));
    if (repeated_ > 0 && countLeftOver() == 0) repeated_ = 0;
}

void OpenElements::closeLast(std::string_view name, Kind kind) {
    const std::size_t start = startOfCell();
    if (kind == Kind::cell) return open_.resize(start);
    if (kind == Kind::table) return open_.resize(start - (start > 0));
    for (std::size_t at = open_.size(); at-- > start;) {
        if (open_[at].name == name) {
            if (kind != Kind::formatting) return end(at);
            open_.erase(open_.begin() + std::ptrdiff_t(at));
            return;
        }
        const bool isInline = open_[at].kind == Kind::phrase || open_[at].kind == Kind::formatting;
        if (kind == Kind::phrase && !isInline) return;
    }
}

std::string OpenElements::closeAll() {
    std::string tags;
    for (const Element& element : open_ | std::views::reverse) tags.append("</").append(element.name).append(">");
    open_.clear();
    repeated_ = 0;
    ++timesClosed_;
    return tags;
}

}  // namespace ovx
