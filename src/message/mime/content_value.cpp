#include "message/mime/content_value.h"

#include <algorithm>
#include <map>

#include "core/text/charsets.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "message/mime/repeated.h"
namespace ovx {
namespace {

constexpr std::size_t mostParameters = 100;

bool isToken(std::string_view text) {
    static constexpr AllowedChars allowed{.extra = "!#$%&'*+-^_`{}|~."};
    return countInvalidChars(text, allowed) == 0;
}

// Reads a structured value from its first character to its last.
class ValueParser {
public:
    explicit ValueParser(std::string_view text) : text_(text) {}

    ContentValue parse() {
        readType();
        while (at_ < text_.size() && found_.size() < mostParameters) readParameter();
        if (at_ < text_.size()) out_.isOdd = true;
        for (Repeated<HeaderParameter>& parameter : found_) {
            out_.repeats.insert(out_.repeats.end(), parameter.others().begin(), parameter.others().end());
            out_.parameters.push_back(std::move(parameter.first()));
        }
        return std::move(out_);
    }

private:
    // Behind the ")" that ends a comment whose "(" was just taken.
    void skipComment() {
        out_.isOdd = true;
        while (at_ < text_.size()) {
            const char c = text_[at_++];
            if (c == '\\') ++at_;
            if (c == ')') break;
        }
        at_ = std::min(at_, text_.size());
    }
    void skipBlanks() {
        while (at_ < text_.size() && isBlankChar(text_[at_])) ++at_;
    }
    void takeEscaped(std::string& into, bool isQuoted = false) {
        if (at_ == text_.size()) return;
        const char c = text_[at_++];
        if (!isQuoted || (c != '"' && c != '\\')) out_.isOdd = true;
        into += c;
    }

    void readType() {
        std::string type;
        bool ended = false;
        for (skipBlanks(); at_ < text_.size() && !ended;) {
            const char c = text_[at_++];
            if (c == ';')
                ended = true;
            else if (c == '(')
                skipComment();
            else if (c == '\\')
                takeEscaped(type);
            else if (!type.empty() || !isBlankChar(c))
                type += c;
        }
        const auto slash = std::min(type.find('/'), type.size());
        out_.main = trim(std::string_view(type).substr(0, slash));
        out_.sub = trim(std::string_view(type).substr(std::min(slash + 1, type.size())));
        const bool hasBlanks = trimRight(type).size() > out_.main.size() + out_.sub.size() + 1;  // besides the "/"
        if (hasBlanks || !isToken(out_.main) || !isToken(out_.sub)) out_.isOdd = true;
        if (!ended) return;  // a lone type is kept as it was written
        if (!isToken(out_.main)) out_.main.clear(), out_.sub.clear();
        if (!isToken(out_.sub)) out_.sub.clear();
    }

    void readParameter() {
        std::string name, value;
        for (;;) {
            if (at_ == text_.size()) return;
            const char c = text_[at_++];
            if (c == ';') return;
            if (c == '=') break;
            if (c == '(')
                skipComment();
            else
                name += c;
        }
        const bool wasQuoted = readValue(value);
        if (!wasQuoted) value = trimRight(value);
        add(trim(name), std::move(value));
    }

    // Reads a value and the ";" behind it. A text that goes on after its closing quote is taken as quoted again.
    bool readValue(std::string& value) {
        enum { plain, quoted, afterQuotes } state = plain;
        const auto quoteAgain = [&] { state = quoted, out_.isOdd = true; };
        while (at_ < text_.size()) {
            const char c = text_[at_++];
            if (state == quoted) {
                if (c == '\\')
                    takeEscaped(value, true);
                else if (c == '"')
                    state = afterQuotes;
                else
                    value += c;
                continue;
            }
            if (c == '(')
                skipComment();
            else if (c == ';')
                break;
            else if (state == plain) {
                if (c == '\\')
                    takeEscaped(value);
                else if (c == '"') {
                    if (!value.empty()) out_.isOdd = true;
                    value.clear(), state = quoted;
                } else if (!value.empty() || !isBlankChar(c))
                    value += c;
            } else if (c == '"')
                quoteAgain();
            else if (c == '\\') {
                const bool drops = at_ == text_.size() || isBlankOrLineEnd(text_[at_]);
                if (drops)
                    at_ = std::min(at_ + 1, text_.size());
                else
                    takeEscaped(value), quoteAgain();
            } else if (!isBlankOrLineEnd(c))
                value += c, quoteAgain();
        }
        if (state == quoted) out_.isOdd = true;
        return state != plain;
    }

    void add(std::string_view name, std::string value) {
        if (name.empty() || !isToken(name)) {
            out_.isOdd = true;
            return;
        }
        for (Repeated<HeaderParameter>& known : found_)
            if (equalsNoCase(known.first().name, name)) return known.add({known.first().name, std::move(value)});
        found_.emplace_back().add({std::string(name), std::move(value)});
    }

    std::string_view text_;
    std::size_t at_ = 0;
    std::vector<Repeated<HeaderParameter>> found_;
    ContentValue out_;
};

}  // namespace

ContentValue parseContentValue(std::string_view value) { return ValueParser(value).parse(); }

std::optional<std::string> findExtendedParameter(const std::vector<HeaderParameter>& parameters,
                                                 std::string_view name) {
    std::map<std::uint32_t, const HeaderParameter*> sections;
    for (const HeaderParameter& parameter : parameters) {
        if (!startsWithNoCase(parameter.name, name)) continue;
        const std::string_view mark = std::string_view(parameter.name).substr(name.size());
        if (mark.starts_with('*')) sections.try_emplace(textToULong(mark.substr(1)), &parameter);
    }
    if (sections.empty()) return {};
    std::string text, charset;
    for (const auto& [number, section] : sections) {
        std::string value = section->value;
        if (section->name.ends_with('*')) {
            const auto charsetEnd = value.find('\''), languageEnd = value.find('\'', charsetEnd + 1);
            if (number == sections.begin()->first && languageEnd != value.npos) {
                charset = value.substr(0, charsetEnd);
                value.erase(0, languageEnd + 1);
            }
            decodeEscapedHex(value, '%');
        }
        text += value;
    }
    (void)convertCharsetToUtf8(text, charset);
    return toUtf8(text);
}

HeaderField splitHeaderField(std::string_view field) {
    const auto colon = field.find(':');
    if (colon == field.npos) return {};
    return {trim(field.substr(0, colon)), trim(field.substr(colon + 1))};
}
bool endsWithComma(std::string_view text) { return trimRight(text).ends_with(','); }

bool looksLikeFieldStart(std::string_view line) {
    const auto colon = line.find(':');
    if (colon == std::string_view::npos || colon == 0) return false;
    return std::all_of(line.begin(), line.begin() + std::ptrdiff_t(colon), [](char c) { return c > 32 && c < 127; });
}

std::string stripParenComments(std::string_view text) {
    std::string out;
    for (std::size_t from = 0; from < text.size();) {
        const auto open = std::min(text.find('(', from), text.size());
        out += text.substr(from, open - from);
        const auto close = text.find(')', open);
        if (close == std::string_view::npos) break;
        from = close + 1;
    }
    return out;
}

}  // namespace ovx
