/*
 * Turns the arguments of a SEARCH into one tree of keys. The constructor of `KeyReader` cuts them
 * into words, with parentheses as words of their own; `readAll` then descends through these by
 * `addKey` and `readKey`, which call each other and share the position `next_`. A table tells what
 * operand follows a word. The first failure ends the whole reading with nothing, so a half-read
 * tree never gets out.
 */
#include "access/imap4/imap4_search_keys.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

using Key = IMAP4SearchKey;

// Parentheses, NOT and OR all go one deeper. The limit bounds the recursion here, and with it that
// of whoever walks the finished tree.
constexpr int deepestKey = 200;

// How a key reads what follows it.
enum class Operands { none, text, flag, number, day, fieldAndText, set, oneKey, twoKeys };
// `key` is a template that `readKey` copies whole, so kind, flag and field may be preset;
// `operands` says what is still to be read into the copy.
struct KnownKey {
    std::string_view word;
    Key key;
    Operands operands = Operands::none;
};
// clang-format off
const KnownKey knownKeys[] = {
    {"ALL",        {Key::all}},
    {"ANSWERED",   {Key::hasFlag,   MailFlags::answered}},
    {"DELETED",    {Key::hasFlag,   MailFlags::deleted}},
    {"DRAFT",      {Key::hasFlag,   MailFlags::draft}},
    {"FLAGGED",    {Key::hasFlag,   MailFlags::flagged}},
    {"RECENT",     {Key::hasFlag,   MailFlags::recent}},
    {"SEEN",       {Key::hasFlag,   MailFlags::seen}},
    {"UNANSWERED", {Key::lacksFlag, MailFlags::answered}},
    {"UNDELETED",  {Key::lacksFlag, MailFlags::deleted}},
    {"UNDRAFT",    {Key::lacksFlag, MailFlags::draft}},
    {"UNFLAGGED",  {Key::lacksFlag, MailFlags::flagged}},
    {"UNSEEN",     {Key::lacksFlag, MailFlags::seen}},
    {"OLD",        {Key::lacksFlag, MailFlags::recent}},
    {"NEW",        {Key::isNew}},
    {"KEYWORD",    {Key::hasFlag},    Operands::flag},
    {"UNKEYWORD",  {Key::lacksFlag},  Operands::flag},
    {"BCC",        {.kind = Key::header, .field = "bcc"},     Operands::text},
    {"CC",         {.kind = Key::header, .field = "cc"},      Operands::text},
    {"FROM",       {.kind = Key::header, .field = "from"},    Operands::text},
    {"SUBJECT",    {.kind = Key::header, .field = "subject"}, Operands::text},
    {"TO",         {.kind = Key::header, .field = "to"},      Operands::text},
    {"HEADER",     {Key::header},     Operands::fieldAndText},
    {"BODY",       {Key::body},       Operands::text},
    {"TEXT",       {Key::text},       Operands::text},
    {"LARGER",     {Key::larger},     Operands::number},
    {"SMALLER",    {Key::smaller},    Operands::number},
    {"BEFORE",     {Key::before},     Operands::day},
    {"ON",         {Key::on},         Operands::day},
    {"SINCE",      {Key::since},      Operands::day},
    {"SENTBEFORE", {Key::sentBefore}, Operands::day},
    {"SENTON",     {Key::sentOn},     Operands::day},
    {"SENTSINCE",  {Key::sentSince},  Operands::day},
    {"UID",        {Key::uids},       Operands::set},
    {"NOT",        {Key::none},       Operands::oneKey},
    {"OR",         {Key::any},        Operands::twoKeys},
};
const std::pair<std::string_view, MailFlags::Bit> keywords[] = {
    {"\\Seen",    MailFlags::seen},    {"\\Answered", MailFlags::answered}, {"\\Flagged", MailFlags::flagged},
    {"\\Deleted", MailFlags::deleted}, {"\\Draft",    MailFlags::draft},    {"$MDNSent",  MailFlags::mdnSent},
    {"\\Recent",  MailFlags::recent},
};
// clang-format on

void readKeyword(std::string_view text, Key& key) {
    for (const auto& [name, flag] : keywords)
        if (equalsNoCase(text, name)) return void(key.flag = flag);
    // An `all` without inner keys matches any message. So KEYWORD with an unknown name finds
    // nothing, and UNKEYWORD with it finds everything.
    key.kind = key.kind == Key::hasFlag ? Key::never : Key::all;  // no message has any other
}

// Relies on the order of `Kind`: what stands from `sentBefore` to `text` needs the file. A
// container lies behind that range and counts as costly when a key at any depth in it does.
bool looksIntoMessage(const Key& key) {
    return (key.kind >= Key::sentBefore && key.kind <= Key::text) || std::ranges::any_of(key.keys, looksIntoMessage);
}

class KeyReader {
public:
    explicit KeyReader(const std::vector<IMAP4Argument>& args) {
        for (const IMAP4Argument& arg : args) {
            // The text of a string is not searched for parentheses, so a quoted "(" remains
            // something to look for.
            if (arg.isString()) {
                addParentheses(arg.before);
                words_.push_back({Word::string, arg.text});
                addParentheses(arg.after);
                continue;
            }
            const std::string_view text = arg.text;
            // "((SEEN)" gives begin 2 and end 6: two opening words, the atom SEEN, one closing
            // word. With nothing but ")" the search answers npos, which plus 1 wraps to 0, so the
            // whole text counts as closing marks.
            const std::size_t begin = std::min(text.find_first_not_of('('), text.size());
            const std::size_t end = std::max(begin, text.find_last_not_of(')') + 1);
            addParentheses(text.substr(0, begin));
            if (begin < end) words_.push_back({Word::atom, text.substr(begin, end - begin)});
            addParentheses(text.substr(end));
        }
    }

    std::optional<Key> readAll() {
        // Without arguments this stays an `all` with no keys, which matches any message. A closing
        // parenthesis too many fails in `readKey`, as no key begins with one.
        Key all;
        while (next_ < words_.size())
            if (!addKey(all, 0)) return {};
        return all;
    }

private:
    // No reader takes a `foreign` word, so one makes the arguments invalid.
    struct Word {
        enum Kind { atom, string, opening, closing, foreign };
        Kind kind;
        std::string_view text = {};
    };
    void addParentheses(std::string_view marks) {
        for (const char c : marks)
            words_.push_back({c == '(' ? Word::opening : c == ')' ? Word::closing : Word::foreign});
    }
    // Moves on only when the kind fits, so that a caller can try another kind after null.
    const Word* take(Word::Kind kind) {
        return next_ < words_.size() && words_[next_].kind == kind ? &words_[next_++] : nullptr;
    }
    const Word* takeText() {
        const Word* word = take(Word::atom);
        return word ? word : take(Word::string);
    }

    bool addKey(Key& outer, int depth) {
        // The reference holds while the key is read, because deeper calls append to `key.keys` and
        // not to `outer.keys`.
        Key& key = outer.keys.emplace_back();
        if (depth > deepestKey || !readKey(key, depth)) return false;
        // Keeps the cheap keys in front: with BODY and FROM there, a new SEEN changes places with
        // BODY, which gives SEEN, FROM, BODY. The order has no say in what all, any or none of the
        // keys answer.
        if (!looksIntoMessage(key)) {
            const auto costly = std::ranges::find_if(outer.keys, looksIntoMessage);
            if (costly != outer.keys.end()) std::swap(*costly, key);
        }
        return true;
    }
    bool readKey(Key& key, int depth) {
        // The key keeps its default kind `all`, so a list in parentheses asks for everything in
        // it. At least one key is read before the closing mark is tried, so "()" is invalid.
        if (take(Word::opening)) {
            do
                if (!addKey(key, depth + 1)) return false;
            while (!take(Word::closing));
            return true;
        }
        const Word* word = take(Word::atom);
        if (!word) return false;
        const auto known =
            std::ranges::find_if(knownKeys, [&](const KnownKey& k) { return equalsNoCase(word->text, k.word); });
        // An atom that is no known word must be a set of sequence numbers, like "2:4";
        // `NamedNumbers::parse` refuses the rest.
        if (known == std::end(knownKeys)) {
            key.kind = Key::numbers;
            return readOperand(Operands::set, word->text, key);
        }
        key = known->key;
        if (known->operands == Operands::none) return true;
        // NOT is `none` with one key in it, OR is `any` with two.
        if (known->operands == Operands::oneKey) return addKey(key, depth + 1);
        if (known->operands == Operands::twoKeys) return addKey(key, depth + 1) && addKey(key, depth + 1);
        if (known->operands == Operands::fieldAndText) {
            const Word* field = takeText();
            if (!field || field->text.empty()) return false;
            // Small letters, because the search compares this name exactly with those of the usual
            // fields.
            key.field = toLowerCase(field->text);
        }
        const Word* operand = takeText();
        return operand && readOperand(known->operands, operand->text, key);
    }
    static bool readOperand(Operands kind, std::string_view text, Key& key) {
        switch (kind) {
            case Operands::flag: readKeyword(text, key); return !text.empty();
            case Operands::number: key.number = textToULong(text); return !text.empty() && isAllDigits(text);
            case Operands::day: return store(parseDayMonthYear(text), key.day);
            case Operands::set: return store(NamedNumbers::parse(text), key.set);
            // For `text` and the second operand of HEADER. An empty text is allowed: a header key
            // then asks just whether the field exists.
            default: key.words = CaselessSearch(text); return true;
        }
    }
    template <class Value>
    static bool store(std::optional<Value> value, Value& place) {
        if (value) place = *std::move(value);
        return value.has_value();
    }

    std::vector<Word> words_;
    std::size_t next_ = 0;
};

}  // namespace

std::optional<IMAP4SearchKey> checkSearchKeys(const std::vector<IMAP4Argument>& args) {
    return KeyReader(args).readAll();
}

}  // namespace ovx
