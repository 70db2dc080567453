/*
 * Converts between HTML and plain text. For htmlToText() the scanner's tokens go one by one into
 * TextLayout, which notes blanks and line ends as due and writes them only when more text or a
 * forced line end follows, so none that are merely due remain at the end. textToHtml() goes
 * through the text byte by byte, keeping the column for tabs and whether a browser would drop the
 * next ordinary blank.
 */
#include "message/html/html_text.h"

#include <algorithm>

#include "core/text/strings.h"
#include "message/html/html_entities.h"
#include "message/html/html_scanner.h"
namespace ovx {
namespace {

// clang-format off
constexpr std::string_view blocks[] = {
    "address", "article", "aside", "blockquote", "body", "caption", "center", "dd", "details", "dir", "div", "dl", "dt",
    "fieldset", "figcaption", "figure", "footer", "form", "header", "legend", "li", "main", "menu", "nav", "ol",
    "option", "pre", "section", "summary", "table", "tbody", "tfoot", "thead", "tr", "ul"};
constexpr std::string_view paragraphs[] = {"h1", "h2", "h3", "h4", "h5", "h6", "hr", "p"};
// clang-format on

// Word writes each line as a paragraph, and takes their distance away in a style sheet.
bool isLineOfWord(const HtmlScanner::Token& paragraph) {
    // The name may be in any case, but the value must begin with exactly "Mso", as in "MsoNormal".
    return std::ranges::any_of(paragraph.attributes, [](const HtmlScanner::Attribute& attribute) {
        return equalsNoCase(attribute.name, "class") && attribute.value.starts_with("Mso");
    });
}

// Lays text out as a browser does: blanks and line ends of the source are one blank, blocks begin and end lines.
class TextLayout {
public:
    void handle(const HtmlScanner::Token& token) {
        if (token.kind == HtmlScanner::Token::text) return write(decodeHtmlEntities(token.content));
        const bool isOpening = token.kind == HtmlScanner::Token::openingTag;
        if (token.name == "br") endLine();
        if (token.name == "pre") isPreformatted_ = isOpening;
        if (token.name == "td" || token.name == "th") {
            // Drops the line end left by a block inside the cell, as in "<td><p>a</p></td>". An
            // empty cell keeps what is due, since that is the line end of the row before.
            if (!isOpening && !isAtCellStart_) lineEndsDue_ = 0;  // the next cell stands in the same line
            isBlankDue_ = isBlankDue_ || isOpening;
            // Until the cell has text or closes, blocks other than "tr" are ignored, so
            // "<td><div>b" does not move b to a new line.
            isAtCellStart_ = isOpening;
        } else if (!isAtCellStart_ || token.name == "tr") {
            const auto isIn = [&](const auto& names) {
                return std::ranges::find(names, token.name) != std::end(names);
            };
            const bool isParagraph = isIn(paragraphs);
            // An opening paragraph asks for 2 line ends, which make an empty line; a closing one,
            // a line of Word or another block asks for 1, and other tags for 0.
            const int lineEnds = isParagraph && isOpening && !isLineOfWord(token) ? 2 : isParagraph || isIn(blocks);
            // The larger demand wins, they do not add up: "</div><div>" gives 1 line end and
            // "</p><p>" gives 2.
            lineEndsDue_ = std::max(lineEndsDue_, lineEnds);
        }
    }
    std::string take() { return std::move(out_); }

private:
    void write(std::string_view text) {
        constexpr std::string_view hardBlank = "\xC2\xA0";
        for (std::size_t at = 0; at < text.size(); ++at) {
            const char c = text[at] == '\f' ? ' ' : text[at];
            // With CR LF in preformatted text the CR is dropped below and the LF alone ends the
            // line.
            if (c == '\n' && isPreformatted_)
                endLine();
            else if (c == '\r' || c == '\0')
                isBlankDue_ = isBlankDue_ || !isPreformatted_;
            else if (isBlankOrLineEnd(c) && !isPreformatted_)
                isBlankDue_ = true;
            else if (text.substr(at).starts_with(hardBlank))
                put(' '), ++at;
            else
                put(c);
        }
    }
    void put(char c) {
        beginText();
        // beginText() must run first: if it adds a line end, the blank due is dropped and none
        // starts the new line.
        if (isBlankDue_ && lineEnds_ == 0 && !out_.empty()) out_ += ' ';
        isBlankDue_ = isAtCellStart_ = false;
        out_ += c;
        lineEnds_ = 0;
    }
    // Two empty lines are enough.
    void endLine() {
        beginText();
        // Three line ends in a row make two empty lines; further ones are dropped.
        if (lineEnds_ < 3) addLineEnd();
    }
    void beginText() {
        while (!out_.empty() && lineEnds_ < lineEndsDue_) addLineEnd();
        // Line ends already written count: after "b<br></div>" the one due is there, and nothing
        // is added.
        lineEndsDue_ = 0;
    }
    void addLineEnd() {
        out_ += "\r\n";
        ++lineEnds_;
        isBlankDue_ = false;
    }

    std::string out_;
    int lineEnds_ = 0;     // at the end of it
    int lineEndsDue_ = 0;  // before more text comes
    bool isBlankDue_ = false, isPreformatted_ = false, isAtCellStart_ = false;
};

}  // namespace

std::string htmlToText(std::string_view html) {
    HtmlScanner scanner(html);
    TextLayout layout;
    while (const HtmlScanner::Token* token = scanner.next()) layout.handle(*token);
    return layout.take();
}

std::string textToHtml(std::string_view text) {
    constexpr std::size_t tabWidth = 8;
    constexpr std::string_view hardBlank = "\xC2\xA0";
    std::string html = "<div>";
    std::size_t roomForTabs = 1024 + 4 * text.size();  // a mail of nothing but tabs would take too much memory
    std::size_t column = 0;
    // A browser shows one blank of many, and none at the beginning of a line.
    bool isBlankLost = true;
    const auto addBlanks = [&](std::size_t count) {
        column += count;
        // Hard and ordinary blanks alternate, so no ordinary blank follows another and long rows
        // can still wrap. At the start of a line the first one is hard.
        for (; count > 0; --count, isBlankLost = !isBlankLost) html += isBlankLost ? hardBlank : " ";
    };
    const auto startLine = [&](std::string_view lineEnd) {
        html += lineEnd;
        column = 0;
        isBlankLost = true;
    };
    bool isAfterReturn = false;
    for (const char c : text) {
        if (c == '\r') {
            // Further CRs keep this set, so CR CR LF gives a single "<br>".
            isAfterReturn = true;
            continue;
        }
        if (isAfterReturn) {
            if (c == '\n') startLine("<br>");
            isAfterReturn = false;
            continue;
        }
        if (c == '\n') {
            startLine("\n");
            continue;
        }
        if (isBlankChar(c)) {
            // Reaches the next multiple of 8: at column 3 a tab is 5 blanks wide, at column 8 it
            // is 8.
            const std::size_t width = tabWidth - column % tabWidth;
            // Once the room is used up, a tab counts as one blank.
            const bool isTab = c == '\t' && width <= roomForTabs;
            if (isTab) roomForTabs -= width;
            addBlanks(isTab ? width : 1);
            continue;
        }
        isBlankLost = false;
        column += (c & 0xC0) != 0x80;  // of a character in UTF-8 the first byte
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
