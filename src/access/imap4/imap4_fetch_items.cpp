#include "access/imap4/imap4_fetch_items.h"

#include <algorithm>
#include <utility>

#include "core/text/strings.h"
namespace ovx {
namespace {

using Item = IMAP4FetchItem;

struct KnownWord {
    std::string_view word;
    std::vector<Item> items;
};
// clang-format off
const KnownWord knownWords[] = {
    {"ALL",           {{Item::flags}, {Item::internalDate}, {Item::size}, {Item::envelope}}},
    {"BODY",          {{Item::body}}},
    {"BODYSTRUCTURE", {{Item::bodyStructure}}},
    {"ENVELOPE",      {{Item::envelope}}},
    {"FAST",          {{Item::flags}, {Item::internalDate}, {Item::size}}},
    {"FLAGS",         {{Item::flags}}},
    {"FULL",          {{Item::flags}, {Item::internalDate}, {Item::size}, {Item::envelope}, {Item::body}}},
    {"INTERNALDATE",  {{Item::internalDate}}},
    {"RFC822",        {{.kind = Item::bodySection, .name = "RFC822", .marksSeen = true}}},
    {"RFC822.HEADER", {{.kind = Item::bodySection, .name = "RFC822.HEADER", .section = "HEADER"}}},
    {"RFC822.TEXT",   {{.kind = Item::bodySection, .name = "RFC822.TEXT", .section = "TEXT", .marksSeen = true}}},
    {"RFC822.SIZE",   {{Item::size}}},
    {"UID",           {{Item::uid}}},
};
// clang-format on

// The names in the parentheses of "HEADER.FIELDS (From Subject)".
std::vector<std::string> fieldNames(std::string_view section) {
    std::vector<std::string> names;
    std::string_view list;
    if (!extractBetween(section, '(', ')', list)) return names;
    for (const std::string& name : splitString(list, ' '))
        if (!listContainsNoCase(names, name + ':')) names.push_back(name + ':');
    return names;
}

// "0.1024", start and length; a missing one is 0, and a number alone is the length. False when it holds anything else.
bool readPartial(std::string_view text, Item::Partial& partial) {
    std::string digits;
    for (const char c : text) {
        if (c == ' ') continue;
        if (c != '.' && !isDigit(c)) return false;
        if (c != '.') digits += c;
        if (c == '.') partial.start = textToULong(std::exchange(digits, {}));
    }
    partial.length = textToULong(digits);
    return true;
}

}  // namespace

bool IMAP4FetchItems::has(IMAP4FetchItem::Kind kind) const {
    return std::ranges::find(items, kind, &IMAP4FetchItem::kind) != items.end();
}

IMAP4FetchItems IMAP4FetchItems::parse(const std::vector<IMAP4Argument>& args) {
    const auto isGiven = [&](std::string_view word) {
        return std::ranges::any_of(args, [&](const IMAP4Argument& arg) { return equalsNoCase(arg.joined(), word); });
    };
    // The larger macro holds all of the smaller one.
    const bool dropsAll = isGiven("FULL"), dropsFast = dropsAll || isGiven("ALL");

    IMAP4FetchItems result;
    for (std::size_t i = 1; i < args.size(); ++i) {
        std::string word = args[i].joined();
        if ((dropsAll && equalsNoCase(word, "ALL")) || (dropsFast && equalsNoCase(word, "FAST"))) continue;
        if (word.starts_with('(')) word.erase(0, 1);
        if (word.ends_with(')')) word.pop_back();
        const auto known =
            std::ranges::find_if(knownWords, [&](const KnownWord& k) { return equalsNoCase(word, k.word); });
        if (known != std::end(knownWords)) {
            result.items.insert(result.items.end(), known->items.begin(), known->items.end());
        } else if (startsWithNoCase(word, "BODY[") || startsWithNoCase(word, "BODY.PEEK[")) {
            result.refusal = result.addSection(std::move(word), args, i);
        } else {
            result.refusal = "Invalid fetch field specified.";
        }
        if (!result.refusal.empty()) break;
    }
    return result;
}

std::string_view IMAP4FetchItems::addSection(std::string text, const std::vector<IMAP4Argument>& args, std::size_t& i) {
    // The names of the fields are arguments of their own.
    if (containsTextNoCase(text, "HEADER.FIELDS")) {
        const auto isWhole = [&] { return text.ends_with(']') || text.ends_with('>') || text.ends_with(')'); };
        if (i + 1 == args.size()) return "Missing arguments in fetch criteria.";
        do text += ' ' + args[++i].joined();
        while (!isWhole() && i + 1 < args.size());
        if (!isWhole()) return "Invalid arguments in fetch criteria.";
    }
    IMAP4FetchItem item{.kind = IMAP4FetchItem::bodySection, .marksSeen = !startsWithNoCase(text, "BODY.PEEK[")};
    std::string_view section, partial;
    if (extractBetween(text, '[', ']', section)) item.section = controlCharactersToBlanks(section);
    item.name = "BODY[" + item.section + ']';
    item.fields = fieldNames(item.section);
    if (extractBetween(text, '<', '>', partial) && !partial.empty()) {
        if (!readPartial(partial, item.partial.emplace(IMAP4FetchItem::Partial{})))
            return "Invalid partial fetch specified.";
        item.name += '<' + uintToString(item.partial->start) + '>';
    }
    items.push_back(std::move(item));
    return {};
}

}  // namespace ovx
