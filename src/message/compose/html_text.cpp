#include "message/compose/html_text.h"

#include <algorithm>
#include <utility>

#include "core/text/strings.h"

// `htmlToText` works in steps, each over the whole result of the one before. What a step takes away is thereby gone for
// the next, which decides what odd markup comes out as; so they stay apart.
namespace ovx {
namespace {

constexpr auto npos = std::string_view::npos;

std::size_t skipBlanks(std::string_view text, std::size_t at) {
    while (at < text.size() && isBlankChar(text[at])) ++at;
    return at;
}
// Behind the line end at `at`; npos when there is none.
std::size_t behindLineEnd(std::string_view text, std::size_t at) {
    if (at < text.size() && text[at] == '\r') ++at;
    return at < text.size() && text[at] == '\n' ? at + 1 : npos;
}

// From `open` to the next `close`, contents included.
void removeBlocks(std::string& text, std::string_view open, std::string_view close, bool openIsTag) {
    std::string out;
    out.reserve(text.size());
    std::size_t from = 0;
    while (true) {
        const std::size_t begin = text.find(open, from);
        const std::size_t inside = begin != npos && openIsTag ? text.find('>', begin) : begin;
        const std::size_t end = inside == npos ? npos : text.find(close, openIsTag ? inside + 1 : begin + open.size());
        if (end == npos) break;
        out.append(text, from, begin - from);
        from = end + close.size();
    }
    if (from > 0) text = std::move(out.append(text, from));
}

// Tells what follows the next ">", for places in rising order. Each stretch is looked at once, however many tags begin
// in front of it.
class TagEnds {
public:
    explicit TagEnds(std::string_view text) : text_(text) {}
    // For a tag that begins at `at` and has nothing but blanks behind it: behind its line. Else npos.
    std::size_t behindLine(std::size_t at) {
        if (end_ != npos && end_ <= at) {
            end_ = text_.find('>', at);
            behind_ = end_ == npos ? npos : behindLineEnd(text_, skipBlanks(text_, end_ + 1));
        }
        return behind_;
    }

private:
    std::string_view text_;
    std::size_t end_ = 0, behind_ = npos;
};

// A line with one tag and nothing else goes, and so do the line ends around it.
void removeTagLines(std::string& text) {
    TagEnds tagEnds(text);
    std::string out;
    out.reserve(text.size());
    std::size_t from = 0;
    for (std::size_t newline = text.find('\n'); newline != npos;) {
        const std::size_t tag = skipBlanks(text, newline + 1);
        const std::size_t end = tag < text.size() && text[tag] == '<' ? tagEnds.behindLine(tag) : npos;
        if (end != npos) {
            const bool hasReturn = newline > from && text[newline - 1] == '\r';
            out.append(text, from, newline - from - (hasReturn ? 1 : 0));
            from = end;
        }
        newline = text.find('\n', end != npos ? end : newline + 1);
    }
    if (from > 0) text = std::move(out.append(text, from));

    const std::size_t first = skipBlanks(text, 0);
    if (first == text.size() || text[first] != '<') return;
    const std::size_t end = TagEnds(text).behindLine(first);
    if (end != npos) text.erase(0, end);
}

bool startsNewLine(std::string_view tag) {
    const bool isHeading = tag.size() > 2 && tag[1] == 'h' && isDigit(tag[2]);
    return isHeading || tag.starts_with("<p") || tag.starts_with("<br") || tag.starts_with("<hr");
}
template <class Choose>
void replaceTags(std::string& text, std::string_view with, Choose isChosen) {
    std::string out;
    out.reserve(text.size());
    std::size_t from = 0;
    for (std::size_t tag = text.find('<'); tag != npos;) {
        if (!isChosen(std::string_view(text).substr(tag, 3))) {
            tag = text.find('<', tag + 1);
            continue;
        }
        const std::size_t end = text.find('>', tag);
        if (end == npos) break;
        out.append(text, from, tag - from).append(with);
        from = end + 1;
        tag = text.find('<', from);
    }
    if (from > 0) text = std::move(out.append(text, from));
}

// Four or more line ends in a row, with whatever blanks, become two empty lines.
void joinEmptyLines(std::string& text) {
    std::string out;
    out.reserve(text.size());
    for (std::size_t at = 0; at < text.size();) {
        int lineEnds = 0;
        std::size_t end = at, next;
        std::size_t behindBlanks = skipBlanks(text, at);
        while ((next = behindLineEnd(text, behindBlanks)) != npos) {
            ++lineEnds;
            end = next;
            behindBlanks = skipBlanks(text, end);
        }
        if (lineEnds >= 4) {
            out += "\n\n\n";
            at = behindBlanks;
            continue;
        }
        // On to where the next run can begin.
        const std::size_t run = std::min(text.find_first_of(" \t\r\n", std::max(end, behindBlanks) + 1), text.size());
        out.append(text, at, run - at);
        at = run;
    }
    text = std::move(out);
}

}  // namespace

std::string htmlToText(std::string_view html) {
    std::string text(html);
    removeBlocks(text, "<!--", "-->", false);
    removeBlocks(text, "<script", "</script>", true);
    removeBlocks(text, "<style", "</style>", true);
    removeTagLines(text);
    replaceTags(text, "\n", startsNewLine);
    replaceTags(text, "", [](std::string_view) { return true; });
    joinEmptyLines(text);
    constexpr std::pair<std::string_view, std::string_view> entities[] = {
        {"&lt;", "<"}, {"&gt;", ">"}, {"&amp;", "&"}, {"&quot;", "\""}, {"&apos;", "'"}, {"&nbsp;", " "}};
    for (const auto& [entity, character] : entities) replaceAll(text, entity, character);
    return text;
}

std::string textToHtml(std::string_view text) {
    std::string html = "<div>";
    bool isAfterReturn = false;
    for (const char c : text) {
        if (c == '\r') {
            isAfterReturn = true;
            continue;
        }
        if (isAfterReturn) {
            if (c == '\n') html += "<br>";
            isAfterReturn = false;
            continue;
        }
        switch (c) {
            case '"': html += "&quot;"; break;
            case '&': html += "&amp;"; break;
            case '<': html += "&lt;"; break;
            case '>': html += "&gt;"; break;
            default: html += c;
        }
    }
    return html + "</div>";
}

}  // namespace ovx
