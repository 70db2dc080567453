#include "access/imap4/imap4_command.h"

#include <algorithm>
#include <limits>
#include <utility>
namespace ovx {
namespace {

// Where a word ends that has no quotes.
std::size_t wordEnd(std::string_view text) { return std::min(text.find(' '), text.size()); }

// Whether a quote ends its string: then a blank follows, or what closes lists and sections. Mail programs that forget
// to escape a quote are understood all the same.
bool isClosed(std::string_view behindQuote) {
    if (behindQuote.empty() || behindQuote[0] == ' ') return true;
    if (behindQuote[0] != ')' && behindQuote[0] != ']') return false;
    const std::size_t end = behindQuote.find_first_not_of(")]<>.0123456789");
    return end == behindQuote.npos || behindQuote[end] == ' ';
}

// Takes a string off the front of a line; `opening` is the place of its quote. Nothing when it does not end.
std::optional<IMAP4Argument> takeQuoted(std::string_view& line, std::size_t opening) {
    IMAP4Argument word{.kind = IMAP4Argument::quoted, .text = {}, .before = std::string(line.substr(0, opening))};
    for (std::size_t i = opening + 1; i < line.size(); ++i) {
        if (line[i] == '"' && isClosed(line.substr(i + 1))) {
            line.remove_prefix(i + 1);
            word.after = line.substr(0, wordEnd(line));
            line.remove_prefix(word.after.size());
            return word;
        }
        if (line[i] == '\\' && i + 1 < line.size() && (line[i + 1] == '"' || line[i + 1] == '\\')) ++i;
        word.text += line[i];
    }
    return {};
}

// The next word of a line; nothing at its end. A string that is never closed is dropped.
std::optional<IMAP4Argument> takeWord(std::string_view& line) {
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    if (line.empty()) return {};
    const std::size_t opening = line.find_first_not_of('(');
    if (opening != line.npos && line[opening] == '"') return takeQuoted(line, opening);
    IMAP4Argument word{.text = std::string(line.substr(0, wordEnd(line)))};
    line.remove_prefix(word.text.size());
    return word;
}

}  // namespace

std::optional<IMAP4CommandReader::Literal> IMAP4CommandReader::findLiteral(std::string_view line) {
    const std::size_t word = line.rfind(' ') + 1;  // 0 when there is no blank
    line.remove_prefix(std::min(line.find_first_not_of('(', word), line.size()));
    if (line.size() < 3 || line.front() != '{' || line.back() != '}') return {};
    line = line.substr(1, line.size() - 2);
    Literal literal;
    literal.isOnItsWay = line.ends_with('+');
    if (literal.isOnItsWay) line.remove_suffix(1);
    if (line.empty() || !isAllDigits(line)) return {};
    constexpr auto most = std::numeric_limits<std::uint64_t>::max();
    for (const char digit : line)
        literal.size = literal.size > most / 10 - 1 ? most : literal.size * 10 + std::uint64_t(digit - '0');
    return literal;
}

void IMAP4CommandReader::reset() { *this = {}; }

IMAP4CommandReader::Outcome IMAP4CommandReader::refuse(std::string_view text) const {
    return {Outcome::refused, {}, command_.tag + " BAD Protocol Error: " + std::string(text)};
}

IMAP4CommandReader::Outcome IMAP4CommandReader::addLine(std::string_view line) {
    const bool closesLiteral = std::exchange(afterLiteral_, false);
    if (!closesLiteral && isBlank(line)) return {Outcome::refused, {}, "* BAD Protocol Error: Empty command."};
    bytes_ += line.size();
    if (bytes_ > mostBytes) return {Outcome::refused, {}, std::string(tooLong)};

    const auto literal = findLiteral(line);
    if (literal) line = line.substr(0, line.rfind('{'));
    if (closesLiteral && !isBlank(line) && line.find_first_of(" )]") != 0)  // only these end its word
        return refuse("Unexpected additional characters received.");
    const std::size_t end = literal ? line.find_last_not_of('(') + 1 : line.size();
    if (!addWords(line.substr(0, end))) return refuse("Argument limit exceeded.");
    if (command_.tag.empty() || (command_.word.empty() && !literal)) return refuse("No command following tag.");
    if (!literal) return {Outcome::complete};

    const bool isMessage = command_.is("APPEND") && !command_.args.empty();
    if (isMessage) return {Outcome::message, *literal};
    if (literal->size > mostBytes - bytes_) return {Outcome::refused, {}, std::string(tooLong)};
    bytes_ += literal->size;
    if (!command_.word.empty()) {  // else it is the command's word
        if (command_.args.size() == mostArguments) return refuse("Argument limit exceeded.");
        command_.args.push_back({.kind = IMAP4Argument::literal, .text = {}, .before = std::string(line.substr(end))});
    }
    afterLiteral_ = true;
    return {Outcome::literal, *literal};
}

void IMAP4CommandReader::addOctets(std::string_view octets) {
    (command_.args.empty() ? command_.word : command_.args.back().text).append(octets);
}

bool IMAP4CommandReader::addWords(std::string_view line) {
    while (auto word = takeWord(line)) {
        if (command_.tag.empty())
            command_.tag = word->joined();
        else if (command_.word.empty())
            command_.word = word->joined();
        else if (command_.args.size() == mostArguments)
            return false;
        else
            command_.args.push_back(std::move(*word));
    }
    return true;
}

}  // namespace ovx
