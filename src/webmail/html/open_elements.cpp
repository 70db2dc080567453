#include "webmail/html/open_elements.h"

#include <algorithm>
#include <ranges>
namespace ovx {
namespace {

constexpr std::size_t mostOpen = 400, fewOpen = 20, mostRepeated = 20'000, mostRepeatedInAll = 60'000,
                      mostMoved = 50'000, mostBlocksMoved = 8, mostAlike = 3;
constexpr unsigned mostTimesClosed = 10;

bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
}
bool isHeading(std::string_view name) { return name.size() == 2 && name[0] == 'h' && name[1] < '7'; }

}  // namespace

OpenElements::Kind OpenElements::kindOf(std::string_view name) {
    if (isOneOf(name, {"", "body", "br", "hr", "img", "wbr"})) return Kind::alone;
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

std::size_t OpenElements::behindLast(Kind one, Kind other) const {
    const auto isIt = [&](const Element& element) { return element.kind == one || element.kind == other; };
    return std::size_t(open_.rend() - std::ranges::find_if(open_ | std::views::reverse, isIt));
}
std::size_t OpenElements::startOfCell() const { return behindLast(Kind::cell, Kind::table); }
bool OpenElements::isBetweenCells() const {
    const std::size_t start = startOfCell();
    return start > 0 && open_[start - 1].kind == Kind::table;
}

void OpenElements::endCell() {
    if (const std::size_t start = startOfCell(); start > 0 && open_[start - 1].kind == Kind::cell)
        open_.resize(start - 1);
    if (isBetweenCells()) end(startOfCell());
}

void OpenElements::end(std::size_t at) {
    const auto isGone = [](const Element& element) { return element.kind != Kind::formatting; };
    open_.erase(std::remove_if(open_.begin() + std::ptrdiff_t(at), open_.end(), isGone), open_.end());
    leaveOver(at);
}
void OpenElements::leaveOver(std::size_t from) {
    for (; from < open_.size(); ++from) open_[from].isLeftOver = open_[from].kind == Kind::formatting;
}

void OpenElements::endParagraph() {
    const std::size_t start = startOfCell();
    for (std::size_t at = open_.size(); at-- > start;)
        if (open_[at].kind == Kind::paragraph) return end(at);
}

// The one that the next item follows, unless that begins a list of its own.
void OpenElements::endItem(std::string_view next) {
    const std::size_t start = startOfCell();
    for (std::size_t at = open_.size(); at-- > start;) {
        const bool isItem = open_[at].kind == Kind::item;
        if (isItem && (open_[at].name == "li") == (next == "li")) return end(at);
        if ((isItem || open_[at].kind == Kind::block) && open_[at].name != "div" && open_[at].name != "address") return;
    }
}

std::size_t OpenElements::countLeftOver() const {
    return std::size_t(std::count_if(open_.begin() + std::ptrdiff_t(behindLast(Kind::cell, Kind::cell)), open_.end(),
                                     [](const Element& element) { return element.isLeftOver; }));
}

// A browser keeps the last of those that are alike.
void OpenElements::forgetAlike(std::string_view tag) {
    const auto isAlike = [&](const Element& one) { return one.kind == Kind::formatting && one.tag == tag; };
    const auto cell = open_.begin() + std::ptrdiff_t(behindLast(Kind::cell, Kind::cell));
    if (std::size_t(std::count_if(cell, open_.end(), isAlike)) < mostAlike) return;
    const auto first = std::find_if(cell, open_.end(), isAlike);
    if (first->isLeftOver)
        open_.erase(first);
    else
        first->kind = Kind::phrase;  // it ends with what it stands in
}

OpenElements::Answer OpenElements::open(std::string_view name, std::string_view tag) {
    ++tags_;
    const Kind kind = kindOf(name);
    if (name == "hr") endParagraph();
    if (kind == Kind::alone && !isBetweenCells()) return Answer::fits;
    if (kind == Kind::cell) {
        endCell();
        if (!isBetweenCells()) return Answer::fits;
        std::string_view& rows = open_[startOfCell() - 1].rows;
        if (isOneOf(name, {"tbody", "tfoot", "thead"}))
            rows = name;
        else if (!isOneOf(name, {"td", "th", "tr"}))
            rows = {};
        else if (rows.empty())
            rows = "tbody";
        if (isOneOf(name, {"caption", "td", "th"})) open_.push_back({name, kind});
        return Answer::fits;
    }
    if (timesClosed_ > mostTimesClosed) return Answer::tooMuch;

    if ((name == "a" || name == "nobr" || (kind == Kind::table && isBetweenCells())) && !close(name))
        return Answer::tooMuch;
    if (kind == Kind::item) endItem(name);
    if (kind == Kind::item || kind == Kind::paragraph || kind == Kind::block) endParagraph();
    const std::size_t leftOver = countLeftOver();
    if (leftOver == 0) repeated_ = 0;
    const bool isTooMuch = repeated_ + leftOver > mostRepeated || repeatedInAll_ + leftOver > mostRepeatedInAll;
    if (open_.size() >= mostOpen || (leftOver > 0 && isTooMuch)) {
        if (open_.size() > fewOpen) ++timesClosed_;  // else it costs nothing, as often as a careless sender needs it
        return Answer::closeAllFirst;
    }
    repeated_ += leftOver;
    repeatedInAll_ += leftOver;
    if (kind == Kind::formatting) forgetAlike(tag);
    if (kind != Kind::alone) open_.push_back({.name = name, .kind = kind, .tag = tag, .start = tags_});
    return Answer::fits;
}

bool OpenElements::close(std::string_view name) {
    const Kind kind = kindOf(name);
    const std::size_t start = startOfCell();
    if (kind == Kind::cell || kind == Kind::table) {
        if (start == 0) return true;
        const std::string_view cell = open_[start - 1].name;
        std::string_view& rows = open_[behindLast(Kind::table, Kind::table) - 1].rows;
        const bool endsRow = name == "tr" || name == rows;
        if (name == "tr" && cell == "table")
            leaveOver(start);  // if there is a row, else all stays
        else if (kind == Kind::table || name == cell || (endsRow && cell != "caption"))
            endCell();
        if (name == rows) rows = {};
        if (kind == Kind::table) end(startOfCell() - 1);
        return true;
    }
    std::size_t blocks = 0;
    for (std::size_t at = open_.size(); at-- > start;) {
        if (open_[at].name == name || (isHeading(name) && isHeading(open_[at].name))) {
            if (kind != Kind::formatting) {
                end(at);
                return true;
            }
            const std::size_t moved = blocks > 0 ? tags_ - open_[at].start : 0;
            if (moved_ + moved > mostMoved) return false;
            moved_ += moved;
            if (blocks < mostBlocksMoved) open_.erase(open_.begin() + std::ptrdiff_t(at));
            leaveOver(at);
            return true;
        }
        const bool isInline = open_[at].kind == Kind::phrase || open_[at].kind == Kind::formatting;
        blocks += !isInline;
        if (kind == Kind::phrase && !isInline) return true;
        if (name == "li" && (open_[at].name == "ol" || open_[at].name == "ul")) return true;
    }
    return true;
}

std::string OpenElements::closeAll() {
    std::string tags;
    for (const Element& element : open_ | std::views::reverse) tags.append("</").append(element.name).append(">");
    open_.clear();
    repeated_ = 0;
    return tags;
}

}  // namespace ovx
