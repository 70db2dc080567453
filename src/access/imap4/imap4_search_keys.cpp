#include "access/imap4/imap4_search_keys.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

using Key = IMAP4SearchKey;

// How a key reads what follows it.
enum class Operands { none, text, flag, number, day, fieldAndText, keys };
struct Known {
    std::string_view word;
    Key key;
    Operands operands = Operands::none;
};
// clang-format off
const Known knownKeys[] = {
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
    {"BCC",        {.kind = Key::header, .field = "bcc:"},     Operands::text},
    {"CC",         {.kind = Key::header, .field = "cc:"},      Operands::text},
    {"FROM",       {.kind = Key::header, .field = "from:"},    Operands::text},
    {"SUBJECT",    {.kind = Key::header, .field = "subject:"}, Operands::text},
    {"TO",         {.kind = Key::header, .field = "to:"},      Operands::text},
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
    {"NOT",        {Key::negate},     Operands::keys},
    {"OR",         {Key::either},     Operands::keys},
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
    key.kind = Key::never;
}

}  // namespace

void flattenSearchKeys(std::vector<IMAP4Argument>& args) {
    for (IMAP4Argument& arg : args) {
        if (arg.isString()) continue;
        arg.text.erase(0, std::min(arg.text.find_first_not_of('('), arg.text.size()));
        arg.text.erase(arg.text.find_last_not_of(')') + 1);
    }
    std::erase_if(args, [](const IMAP4Argument& arg) { return !arg.isString() && arg.text.empty(); });
}

std::optional<std::vector<IMAP4SearchKey>> checkSearchKeys(const std::vector<IMAP4Argument>& args) {
    std::vector<IMAP4SearchKey> keys;
    for (std::size_t i = 0; i < args.size(); ++i) {
        const auto known =
            std::ranges::find_if(knownKeys, [&](const Known& k) { return !args[i].isString() && args[i].is(k.word); });
        if (known == std::end(knownKeys)) return {};
        Key key = known->key;
        const std::size_t left = args.size() - i - 1;
        const auto next = [&] { return i + 1 < args.size() ? std::string_view(args[++i].text) : std::string_view(); };

        std::string_view operand;
        if (known->operands == Operands::fieldAndText) {
            key.field = next();
            if (key.field.empty()) return {};
            key.field += ':';
        }
        if (known->operands == Operands::keys) {
            if (left < (key.kind == Key::negate ? 1U : 2U)) return {};
        } else if (known->operands != Operands::none) {
            operand = next();
            if (operand.empty()) return {};
        }
        switch (known->operands) {
            case Operands::text:
            case Operands::fieldAndText: key.words = CaselessSearch(operand); break;
            case Operands::flag: readKeyword(operand, key); break;
            case Operands::number:
                if (!isAllDigits(operand)) return {};
                key.number = textToULong(operand);
                break;
            case Operands::day: {
                const auto day = parseDayMonthYear(operand);
                if (!day) return {};
                key.day = *day;
                break;
            }
            case Operands::none:
            case Operands::keys: break;
        }
        keys.push_back(std::move(key));
    }
    return keys;
}

}  // namespace ovx
