/*
 * Cuts the HTML into tokens in one pass, handing out one text or one whole tag for each call of
 * next(). The methods share the position at_: next() looks at what stands there and lets a helper
 * read or skip it. Names and values of attributes and the content are views into the HTML, which
 * must outlive them, and the single token_ is filled again by later calls.
 */
#include "message/html/html_scanner.h"

#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::size_t longestName = 16, mostAttributes = 1000;

constexpr bool isSpace(char c) { return isBlankOrLineEnd(c) || c == '\f'; }
constexpr bool endsName(char c) { return isSpace(c) || c == '/' || c == '>'; }
bool startsWithLetter(std::string_view text) {
    return !text.empty() && lowerAscii(text[0]) >= 'a' && lowerAscii(text[0]) <= 'z';
}

}  // namespace

const HtmlScanner::Token* HtmlScanner::next() {
    while (at_ < html_.size()) {
        const std::string_view rest = html_.substr(at_), behind = rest.substr(1);
        // readTag() fails just when the HTML ends inside the tag; at_ is then at the end, so the
        // loop stops too.
        if (rest[0] == '<' && startsWithLetter(behind.substr(behind.starts_with('/')))) {
            if (readTag()) return &token_;
        } else if (rest.starts_with("<!--")) {
            skipComment();
        } else if (rest.starts_with("<!") || rest.starts_with("<?") || rest.starts_with("</")) {
            skipBehind('>');
        } else {
            // The name and attributes of the last tag remain in token_, so a caller must look at
            // the kind first.
            token_.kind = Token::text;
            // Searching from 1 lets a "<" that begins no tag be text: "c < d" comes as "c " and "<
            // d".
            token_.content = rest.substr(0, rest.find('<', 1));
            at_ += token_.content.size();
            return &token_;
        }
    }
    return nullptr;
}

template <class Belongs>
std::string_view HtmlScanner::take(Belongs belongs) {
    const std::size_t from = at_;
    while (at_ < html_.size() && belongs(html_[at_])) ++at_;
    return html_.substr(from, at_ - from);
}

bool HtmlScanner::readTag() {
    const std::size_t from = at_;
    const bool closes = html_[++at_] == '/';
    at_ += closes;
    token_.kind = closes ? Token::closingTag : Token::openingTag;
    token_.name = take([](char c) { return !endsName(c); }).substr(0, longestName);
    for (char& c : token_.name) c = lowerAscii(c);
    token_.attributes.clear();
    while (true) {
        // Set again after each attribute, so the last run before ">" decides: "<br/>" closes
        // itself, "<br/ >" does not.
        token_.closesItself = take([](char c) { return isSpace(c) || c == '/'; }).ends_with('/');
        if (at_ == html_.size()) return false;
        if (html_[at_] == '>') break;
        readAttribute();
    }
    ++at_;
    token_.content = html_.substr(from, at_ - from);
    const std::string_view name = token_.name;
    if (!closes && (name == "script" || name == "style" || name == "title" || name == "iframe")) skipRawText();
    return true;
}

void HtmlScanner::readAttribute() {
    const std::size_t from = at_++;  // even "=" can begin a name
    take([](char c) { return !endsName(c) && c != '='; });
    Attribute attribute{html_.substr(from, at_ - from), html_.substr(at_, 0)};
    take(isSpace);
    if (at_ < html_.size() && html_[at_] == '=') {
        ++at_;
        take(isSpace);
        if (at_ < html_.size() && (html_[at_] == '"' || html_[at_] == '\'')) {
            const char quote = html_[at_++];
            attribute.value = take([quote](char c) { return c != quote; });
            // A quote that never ends has taken the rest of the HTML, and at_ must not pass the
            // end.
            at_ += at_ < html_.size();
        } else {
            attribute.value = take([](char c) { return !isSpace(c) && c != '>'; });
        }
    }
    // Attributes past the limit are still read, because a ">" in their quotes must not end the
    // tag.
    if (token_.attributes.size() < mostAttributes) token_.attributes.push_back(attribute);
}

// The dashes that open a comment can also close it: "<!-->".
void HtmlScanner::skipComment() {
    // The opening dashes are included, so "<!-->" gives "-->" and ends at once, while "<!--!>"
    // gives only 4 characters and goes on.
    const std::size_t from = at_ + 2;
    while (at_ < html_.size()) {
        skipBehind('>');
        const std::string_view comment = html_.substr(from, at_ - from);
        if (comment.ends_with("-->") || (comment.size() >= 6 && comment.ends_with("--!>"))) return;
    }
}

void HtmlScanner::skipBehind(char end) {
    const std::size_t found = html_.find(end, at_);
    at_ = found == npos ? html_.size() : found + 1;
}

// Up to the tag that closes the element which has just begun.
void HtmlScanner::skipRawText() {
    const std::size_t length = token_.name.size();
    for (; (at_ = html_.find("</", at_)) != npos; ++at_) {
        const std::string_view rest = html_.substr(at_ + 2);
        // The size is tested first because rest[length] is read; "</scripts>" does not end a
        // script. at_ stays at "</", so that next() delivers the closing tag.
        if (rest.size() > length && startsWithNoCase(rest, token_.name) && endsName(rest[length])) return;
    }
    at_ = html_.size();
}

}  // namespace ovx
