/*
 * Turns the text of a policy into terms and modifiers, and fills in macros. SPFRecord::parse()
 * cuts the text at blanks and gives each word to addWord(), which keeps modifiers itself and has
 * SPFTerm::parse() read the rest with the help of a table of rules. Macros stay in the values as
 * written, because what they stand for depends on the client and sender; expandSPFMacros()
 * replaces them during a check, asking its caller for the value of each letter.
 */
#include "smtp/antispam/spf_record.h"

#include <algorithm>
#include <array>

#include "core/text/escapes.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
using Mechanism = SPFTerm::Mechanism;

// With "one" a single length is allowed, for the mechanism's own kind of address; "both" also
// takes a second one for IPv6.
enum class Prefixes { none, one, both };
struct MechanismRule {
    std::string_view name;
    Mechanism mechanism;
    bool needsValue;
    Prefixes prefixes;
};
// Names are compared as a whole, so "a" does not catch "all" and the order is free.
constexpr MechanismRule rules[] = {
    {"all", Mechanism::all, false, Prefixes::none}, {"include", Mechanism::include, true, Prefixes::none},
    {"a", Mechanism::a, false, Prefixes::both},     {"mx", Mechanism::mx, false, Prefixes::both},
    {"ptr", Mechanism::ptr, false, Prefixes::none}, {"ip4", Mechanism::ip4, true, Prefixes::one},
    {"ip6", Mechanism::ip6, true, Prefixes::one},   {"exists", Mechanism::exists, true, Prefixes::none},
};

// The position of a sign here is the index of its result in the next array, so both must keep the
// same order: "~" is at 2, and so is softFail.
constexpr std::string_view qualifiers = "+-~?", blanks = " \t";
constexpr std::array outcomes{SPFResult::pass, SPFResult::fail, SPFResult::softFail, SPFResult::neutral};

int prefixLength(std::string_view text) { return int(std::min(textToULong(text), 128u)); }

// "24", or "24//64" and "/64" where both kinds of addresses are meant.
bool readPrefixes(std::string_view text, Prefixes allowed, SPFTerm& term) {
    // The text begins after the first slash of the word. Of "24//64" the first number is 24 and
    // the one after the last slash 64. Of "/64", from "a//64", the first is empty, so IPv4 keeps
    // its 32.
    const auto slash = text.find('/');
    const auto first = text.substr(0, slash);
    if (allowed == Prefixes::none || text.empty()) return false;
    if (!first.empty()) (term.mechanism == Mechanism::ip6 ? term.ip6Prefix : term.ip4Prefix) = prefixLength(first);
    if (slash == text.npos) return true;
    const auto second = text.substr(text.rfind('/') + 1);
    term.ip6Prefix = prefixLength(second);
    // A second length is wrong for "ip4" and "ip6", and so is a slash with nothing after it.
    return allowed == Prefixes::both && !second.empty();
}

// --- Macros

constexpr std::size_t partsByDefault = 128, enoughText = 1024;
constexpr std::size_t longestText = 253;  // of a name (RFC 7208 7.3)

// Empty parts are kept: "a..b" gives three, and an empty text gives one. The parts point into the
// text, which must live as long as they do.
std::vector<std::string_view> splitAtAny(std::string_view text, std::string_view delimiters) {
    std::vector<std::string_view> parts;
    for (;;) {
        const auto end = text.find_first_of(delimiters);
        parts.push_back(text.substr(0, end));
        if (end == text.npos) return parts;
        text.remove_prefix(end + 1);
    }
}

// What stands between the braces: a letter, how many parts to keep, "r" to reverse them, what separates them.
std::optional<std::string> expandMacro(std::string_view macro, const SPFMacroValues& valueOf) {
    if (macro.empty()) return std::nullopt;
    const char letter = lowerAscii(macro[0]);
    // A capital letter asks for the value in URL form.
    const bool isEscaped = letter != macro[0];
    macro.remove_prefix(1);
    const auto digits = macro.substr(0, macro.find_first_not_of("0123456789"));
    macro.remove_prefix(digits.size());
    const bool isReversed = !macro.empty() && lowerAscii(macro[0]) == 'r';
    if (isReversed) macro.remove_prefix(1);
    // Only separators may be left by now; anything else makes the macro invalid.
    if (macro.find_first_not_of("+,-./=_") != macro.npos) return std::nullopt;
    const auto value = valueOf(letter);
    if (!value) return std::nullopt;

    auto parts = splitAtAny(*value, macro.empty() ? "." : macro);
    // Reversing comes before counting: "%{d1r}" of mail.example.org is "mail", while "%{d1}" is
    // "org".
    if (isReversed) std::ranges::reverse(parts);
    const std::size_t wanted = digits.empty() ? partsByDefault : textToULong(digits);
    std::string out;
    for (std::size_t i = parts.size() - std::min(wanted, parts.size()); i < parts.size(); ++i)
        out.append(parts[i]).append(i + 1 < parts.size() ? "." : "");
    return isEscaped ? urlEscape(out) : out;
}

std::string lastLabels(std::string_view text) {
    while (text.size() > longestText) {
        const auto dot = text.find('.');
        // Whole labels go from the front. A text without a dot is cut to its last 253 bytes, so
        // each round makes it shorter and the loop ends.
        text.remove_prefix(dot == text.npos ? text.size() - longestText : dot + 1);
    }
    return std::string(text);
}

}  // namespace

std::optional<SPFTerm> SPFTerm::parse(std::string_view word) {
    SPFTerm term;
    // The word must not be empty, since at() would throw; SPFRecord::parse() passes none that is.
    // Without a sign the outcome stays at pass.
    if (const auto sign = qualifiers.find(word.at(0)); sign != qualifiers.npos) {
        term.outcome = outcomes[sign];
        word.remove_prefix(1);
    }
    const auto slash = word.find('/');
    // The first colon ends the name, and later ones belong to the value: "ip6:2001:db8::/32" has
    // the name "ip6", the value "2001:db8::" and the prefix 32.
    const auto colon = word.substr(0, slash).find(':');
    const auto name = word.substr(0, std::min(slash, colon));
    const auto* rule = std::ranges::find_if(rules, [&](const MechanismRule& r) { return equalsNoCase(name, r.name); });
    if (rule == std::end(rules)) return std::nullopt;
    term.mechanism = rule->mechanism;
    if (colon != word.npos) term.value = word.substr(0, slash).substr(colon + 1);
    if (rule->needsValue && term.value.empty()) return std::nullopt;
    if (slash != word.npos && !readPrefixes(word.substr(slash + 1), rule->prefixes, term)) return std::nullopt;
    return term;
}

std::optional<SPFRecord> SPFRecord::parse(std::string_view text) {
    SPFRecord record;
    // The start is cut off by its length without a comparison; the caller has to pick a text that
    // begins with it, as checkHost() does.
    text.remove_prefix(std::min(start.size(), text.size()));
    for (;;) {
        // When only blanks are left nothing is found, and the smaller number, the size, empties
        // the text and ends the loop.
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        if (text.empty()) return record;
        const auto word = text.substr(0, text.find_first_of(blanks));
        if (!record.addWord(word)) return std::nullopt;
        text.remove_prefix(word.size());
    }
}

// A modifier has a "=". Those that nobody knows are for others.
bool SPFRecord::addWord(std::string_view word) {
    if (const auto equals = word.find('='); equals != word.npos) {
        const auto name = word.substr(0, equals);
        auto* const known = equalsNoCase(name, "redirect") ? &redirect : equalsNoCase(name, "exp") ? &exp : nullptr;
        if (!known) return true;
        // A second "redirect" or "exp" makes the whole record invalid, while unknown modifiers may
        // repeat.
        if (*known) return false;
        *known = word.substr(equals + 1);
        return true;
    }
    auto term = SPFTerm::parse(word);
    if (!term) return false;
    terms.push_back(*std::move(term));
    return true;
}

std::string expandSPFMacros(std::string_view text, const SPFMacroValues& valueOf) {
    std::string out;
    while (!text.empty()) {
        const auto percent = std::min(text.find('%'), text.size());
        out += text.substr(0, percent);
        text.remove_prefix(percent);
        // A single "%" at the end stays as it is.
        if (text.size() < 2) {
            out += text;
            break;
        }
        std::size_t size = 2;
        switch (text[1]) {
            case '%': out += '%'; break;
            case '_': out += ' '; break;
            case '-': out += "%20"; break;
            case '{': {
                // Without a closing brace all the remaining text counts as the macro.
                const auto brace = std::min(text.find('}'), text.size());
                size = std::min(brace + 1, text.size());
                const auto value = expandMacro(text.substr(2, brace - 2), valueOf);
                // A policy can name long values many times. Once the result has 1024 bytes further
                // values are dropped, so that it cannot grow without measure.
                if (!value)
                    out += text.substr(0, size);
                else if (out.size() < enoughText)
                    out += *value;
                break;
            }
            default: out += text.substr(0, 2);
        }
        text.remove_prefix(size);
    }
    return lastLabels(out);
}

}  // namespace ovx
