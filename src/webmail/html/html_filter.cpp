#include "webmail/html/html_filter.h"

#include <algorithm>
#include <array>
#include <bitset>

#include "core/text/strings.h"
#include "message/html/html_entities.h"
#include "message/html/html_scanner.h"
#include "webmail/html/open_elements.h"
namespace ovx {
namespace {

using Token = HtmlScanner::Token;
constexpr std::size_t longestTag = 10240, pieceSize = 32768;

// clang-format off
constexpr std::string_view elements[] = {
    "a", "abbr", "acronym", "address", "article", "aside", "b", "bdi", "bdo", "big", "blockquote", "body", "br",
    "caption", "center", "cite", "code", "col", "colgroup", "dd", "del", "dfn", "dir", "div", "dl", "dt", "em",
    "figcaption", "figure", "font", "footer", "h1", "h2", "h3", "h4", "h5", "h6", "header", "hr", "i", "img", "ins",
    "kbd", "li", "main", "mark", "nav", "nobr", "ol", "p", "pre", "q", "s", "samp", "section", "small", "span",
    "strike", "strong", "sub", "sup", "table", "tbody", "td", "tfoot", "th", "thead", "time", "tr", "tt", "u", "ul",
    "var", "wbr"};
// The scanner itself passes over what script, style, title and iframe hold.
constexpr std::string_view goneWithContent[] = {"math", "object", "svg", "template"};
constexpr std::string_view attributes[] = {
    "align", "alink", "alt", "background", "bgcolor", "border", "bordercolor", "cellpadding", "cellspacing", "clear",
    "color", "colspan", "dir", "face", "frame", "height", "href", "hspace", "lang", "link", "noshade", "nowrap",
    "reversed", "rowspan", "rules", "size", "span", "src", "start", "style", "text", "title", "type", "valign", "value",
    "vlink", "vspace", "width"};
// clang-format on
static_assert(std::ranges::is_sorted(elements) && std::ranges::is_sorted(goneWithContent) &&
              std::ranges::is_sorted(attributes));

// Every tag is looked up, and a hostile text is nothing but tags: only names of the same first letter are compared.
template <const auto& sorted>
const std::string_view* findIn(std::string_view name) {
    static constexpr auto starts = [] {
        std::array<const std::string_view*, 27> first{};
        for (std::size_t i = 0; i < first.size(); ++i)
            first[i] = std::ranges::lower_bound(sorted, char('a' + i), {}, [](auto listed) { return listed[0]; });
        return first;
    }();
    if (name.empty() || name[0] < 'a' || name[0] > 'z') return nullptr;
    const auto letter = std::size_t(name[0] - 'a');
    const auto found = std::find(starts[letter], starts[letter + 1], name);
    return found == starts[letter + 1] ? nullptr : found;
}

// Entities stay as they are, unless the text was judged: then the browser must read just what was read here.
enum class Ampersand { stays, escaped };
void appendEscaped(std::string& out, std::string_view text, bool inValue, Ampersand ampersand = Ampersand::stays) {
    const auto isSpecial = [&](char c) {
        return c == '<' || c == '>' || c == '\0' || (c == '"' && inValue) ||
               (c == '&' && ampersand == Ampersand::escaped);
    };
    while (!text.empty()) {
        const auto plain = std::size_t(std::find_if(text.begin(), text.end(), isSpecial) - text.begin());
        out += text.substr(0, plain);
        if (plain == text.size()) return;
        switch (text[plain]) {
            case '<': out += "&lt;"; break;
            case '>': out += "&gt;"; break;
            case '"': out += "&quot;"; break;
            case '&': out += "&amp;"; break;
        }
        text.remove_prefix(plain + 1);
    }
}

// As a browser takes it: without control characters, and without blanks around it or in its scheme.
std::string cleanAddress(std::string_view value) {
    std::string decoded = decodeHtmlEntities(value), address;
    std::erase_if(decoded, [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7F'; });
    bool inScheme = true;
    for (const char c : trim(decoded)) {
        if (c != ' ')
            address += c;
        else if (!inScheme)
            address += "%20";
        inScheme = inScheme && c != ':' && c != '/';
    }
    return address;
}

// Without its slashes an address would lead to the server itself.
bool isOnTheWeb(std::string_view address) {
    return startsWithNoCase(address, "http://") || startsWithNoCase(address, "https://");
}

// Nothing may lie over the page around it, fetch anything, or hide that it does.
bool isHarmlessDeclaration(std::string_view declaration) {
    const std::size_t colon = declaration.find(':');
    if (colon == declaration.npos) return false;
    const std::string_view property = trim(declaration.substr(0, colon));
    return isMadeOf(property, "-_") && !equalsNoCase(property, "position") &&
           declaration.find_first_of("\\{}") == declaration.npos && !containsTextNoCase(declaration, "url(") &&
           !containsTextNoCase(declaration, "image-set(");
}

std::string cleanStyle(std::string_view value) {
    std::string style;
    for (const std::string& declaration : splitString(controlCharactersToBlanks(decodeHtmlEntities(value)), ';'))
        if (isHarmlessDeclaration(declaration)) style.append(style.empty() ? "" : ";").append(trim(declaration));
    return style;
}

// A browser ignores these names, so the mail cannot move the page that it is shown in.
void renameMargins(std::string& style) {
    constexpr std::string_view names[] = {"marginheight", "marginwidth", "leftmargin",    "rightmargin",
                                          "margin-left",  "margin-top",  "margin-bottom", "margin-right",
                                          "padding-left", "padding-top", "margin"};
    for (std::size_t i = 0; i < std::size(names); ++i)
        replaceAllNoCase(style, names[i], "qbwebmail_ignore" + uintToString(i + 1));
}

class Filter {
public:
    Filter(std::string_view html, const HtmlFilterOptions& options, const HtmlSink& sink, OpenElements& open)
        : scanner_(html), open_(open), options_(options), sink_(sink) {}

    bool run() {
        while (const Token* token = scanner_.next()) {
            if (token->kind != Token::text)
                handleTag(*token);
            else if (!writeText(token->content))
                return false;
            if (!flush(pieceSize)) return false;
        }
        return flush(1);
    }
    // One of several texts: what it leaves open ends with it, and its page is a block with its own colours.
    bool runAsBlock() {
        isBlock_ = true;
        if (makeRoomFor("div")) out_ += "<div>";
        return run() && sink_(open_.closeAll());
    }

private:
    bool flush(std::size_t least) {
        if (out_.size() < least) return true;
        const bool goesOn = sink_(out_);
        out_.clear();
        return goesOn;
    }

    bool writeText(std::string_view text) {
        if (!isBlank(text)) makeRoomFor("");
        for (; text.size() > pieceSize; text.remove_prefix(pieceSize)) {
            appendEscaped(out_, text.substr(0, pieceSize), false);
            if (!flush(1)) return false;
        }
        appendEscaped(out_, text, false);
        return true;
    }

    void handleTag(const Token& tag) {
        if (isBlock_ && !options_.isQuote && tag.name == "body") {
            if (tag.kind == Token::openingTag) openPage(tag);
            return;
        }
        const std::string_view* element = findIn<elements>(tag.name);
        if (element && !(options_.isQuote && tag.name == "body")) {
            if (tag.kind == Token::openingTag) {
                if (makeRoomFor(*element, tag.content)) writeOpeningTag(tag);
            } else {
                if (tag.name == "br") makeRoomFor(*element);  // browsers break the line there, too
                if (open_.close(*element)) out_.append("</").append(tag.name) += '>';
            }
        } else if (tag.kind == Token::openingTag && !tag.closesItself && findIn<goneWithContent>(tag.name)) {
            skipElement(std::string(tag.name));
        }
    }

    void openPage(Token page) {
        constexpr std::pair<std::string_view, std::string_view> properties[] = {
            {"bgcolor", "background-color:"}, {"text", "color:"}, {"style", ""}};
        std::string style;
        for (const auto& [attribute, property] : properties)
            for (const auto& [name, value] : page.attributes)
                if (equalsNoCase(name, attribute)) style.append(property).append(value) += ';';
        page.attributes.insert(page.attributes.begin(), {"style", style});  // the first counts
        page.name = "div";
        handleTag(page);
    }

    bool makeRoomFor(std::string_view element, std::string_view tag = {}) {
        OpenElements::Answer answer = open_.open(element, tag);
        if (answer == OpenElements::Answer::closeAllFirst) {
            out_ += open_.closeAll();
            answer = open_.open(element, tag);
        }
        return answer == OpenElements::Answer::fits;
    }

    void skipElement(const std::string& name) {
        for (std::size_t depth = 1; depth > 0;) {
            const Token* token = scanner_.next();
            if (!token) return;
            if (token->kind == Token::text || token->name != name) continue;
            if (token->kind == Token::closingTag)
                --depth;
            else if (!token->closesItself)
                ++depth;
        }
    }

    void writeOpeningTag(const Token& tag) {
        constexpr std::string_view toNewWindow = " target=\"_blank\"", toThePage = " target=\"_parent\"";
        const bool isLink = tag.name == "a";
        const std::size_t end = out_.size() + longestTag - (isLink ? toThePage.size() : 0);
        (out_ += '<') += tag.name;
        const std::size_t behindName = out_.size();
        bool leadsToMail = false;
        std::bitset<std::size(attributes)> seen;  // of two alike a browser takes the first
        for (const auto& [written, value] : tag.attributes) {
            const std::string_view* name = findIn<attributes>(toLowerCase(written.substr(0, 16)));
            if (!name || seen[std::size_t(name - attributes)]) continue;
            seen.set(std::size_t(name - attributes));
            const std::size_t before = out_.size();
            if (value.size() <= longestTag) writeAttribute(tag.name, *name, value);
            if (out_.size() >= end) out_.resize(before);
            if (*name == "href" && out_.size() > before) leadsToMail = startsWithNoCase(cleanAddress(value), "mailto:");
        }
        if (isLink) out_.insert(behindName, leadsToMail ? toThePage : toNewWindow);
        out_ += '>';
    }

    void writeAttribute(std::string_view element, std::string_view name, std::string_view value) {
        std::string judged;
        if (name == "href") {
            if (element == "a") judged = linkAddress(cleanAddress(value));
        } else if (name == "src" || name == "background") {
            if ((name == "src") == (element == "img")) judged = pictureAddress(cleanAddress(value));
        } else if (name == "style") {
            judged = cleanStyle(value);
            if (element == "body") renameMargins(judged);
        } else {
            return write(name, value, Ampersand::stays);
        }
        if (!judged.empty()) write(name, judged, Ampersand::escaped);
    }

    void write(std::string_view name, std::string_view value, Ampersand ampersand) {
        out_.append(" ").append(name).append("=\"");
        appendEscaped(out_, value, true, ampersand);
        out_ += '"';
    }

    // Both answer an empty address for one that does not pass.
    std::string linkAddress(const std::string& address) const {
        if (!startsWithNoCase(address, "mailto:")) return isOnTheWeb(address) ? address : std::string();
        return options_.linkMailto ? options_.linkMailto(std::string_view(address).substr(7)) : address;
    }
    std::string pictureAddress(const std::string& address) const {
        if (options_.linkOwnPicture)
            if (auto own = options_.linkOwnPicture(address)) return std::move(*own);
        if (startsWithNoCase(address, "cid:"))
            return options_.linkContentId ? options_.linkContentId(std::string_view(address).substr(4)) : address;
        if (isOnTheWeb(address)) return options_.linkWebPicture ? options_.linkWebPicture(address) : address;
        return startsWithNoCase(address, "data:image/") ? address : std::string();
    }

    HtmlScanner scanner_;
    OpenElements& open_;  // of all texts: a browser takes ages over many as over one
    const HtmlFilterOptions& options_;
    const HtmlSink& sink_;
    std::string out_;
    bool isBlock_ = false;
};

}  // namespace

bool filterHtml(std::string_view html, const HtmlFilterOptions& options, const HtmlSink& sink) {
    OpenElements open;
    return Filter(html, options, sink, open).run();
}

bool filterHtml(const std::vector<std::string>& texts, const HtmlFilterOptions& options, const HtmlSink& sink) {
    if (texts.size() == 1) return filterHtml(texts.front(), options, sink);
    OpenElements open;
    return std::ranges::all_of(texts,
                               [&](const std::string& text) { return Filter(text, options, sink, open).runAsBlock(); });
}

std::string filterHtml(std::string_view html, const HtmlFilterOptions& options) {
    std::string filtered;
    (void)filterHtml(html, options, [&](std::string_view piece) { return filtered += piece, true; });
    return filtered;
}

}  // namespace ovx
