/*
 * Turns the message sets and flag lists of commands into numbers and bits. A set is parsed into a
 * list and a mark for "*", then resolved against the view of a folder, where a sequence number is
 * a message's place plus one. With UIDs, those that do not exist are passed over; with sequence
 * numbers, one that does not exist refuses the whole set. Lists are normalized before they are
 * handed out.
 */
#include "access/imap4/imap4_message_set.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

struct Flag {
    std::string_view name;
    MailFlags::Bit bit;
};
// No bit may be 0 here, as findFlag() answers 0 for a name that is not in the table.
constexpr Flag clientFlags[] = {
    {"\\Seen", MailFlags::seen},       {"\\Answered", MailFlags::answered}, {"\\Flagged", MailFlags::flagged},
    {"\\Deleted", MailFlags::deleted}, {"\\Draft", MailFlags::draft},       {"$MDNSent", MailFlags::mdnSent},
};
std::uint32_t findFlag(std::string_view name) {  // 0 when clients may not set it
    for (const Flag& flag : clientFlags)
        if (equalsNoCase(name, flag.name)) return flag.bit;
    return 0;
}

// "*" stands alone in an item of the set, or on both sides of its ":".
bool namesLast(std::string_view text) {
    const auto items = splitString(text, ',');
    return std::any_of(items.begin(), items.end(),
                       [](const std::string& item) { return item == "*" || item == "*:*"; });
}

// Visits the place in the view of each message whose UID is in the list, in ascending order.
template <class Visit>
void eachOf(const MailList& view, const NumberList& uids, const Visit& visit) {
    std::vector<NumberList::Range> ranges;
    for (std::size_t i = 0; i < uids.getNumberCount(); ++i)
        ranges.emplace_back(uids.getNumberAt(i), uids.getNumberAt(i));
    for (std::size_t i = 0; i < uids.getRangeCount(); ++i) ranges.push_back(uids.getRangeAt(i));
    if (uids.isOpen()) ranges.emplace_back(uids.getOpenStart(), UINT32_MAX);
    std::ranges::sort(ranges);
    // Walks the messages and not the numbers, so a huge range costs no more than what the view
    // holds: 4 to 9 in a view of 2, 5, 9 and 12 visits places 1 and 2. Ranges that overlap would
    // visit their common messages twice.
    for (const auto& [first, last] : ranges)
        for (std::size_t i = view.lowerBound(first); i < view.size() && view.uidAt(i) <= last; ++i) visit(i);
}

NumberList resolveUids(const MailList& view, const NumberList& wanted, bool withLast) {
    NumberList result;
    eachOf(view, wanted, [&](std::size_t i) { result.addNumber(view.uidAt(i)); });
    // An open range includes the last message even when it starts behind it: "7:*" in a view that
    // ends with UID 5 gives 5. The check with contains() keeps it from being added twice.
    if ((withLast || wanted.isOpen()) && !view.empty()) {
        const std::uint32_t last = view.uidAt(view.size() - 1);
        if (!wanted.contains(last)) result.addNumber(last);
    }
    return result;
}

std::optional<NumberList> resolveNumbers(const NumberList& wanted, std::uint32_t count, bool withLast) {
    NumberList result;
    const auto exists = [&](std::uint32_t n) { return n >= 1 && n <= count; };
    for (std::size_t i = 0; i < wanted.getNumberCount(); ++i) {
        const std::uint32_t n = wanted.getNumberAt(i);
        if (!exists(n)) return {};
        result.addNumber(n);
    }
    const auto addRange = [&](std::uint32_t first, std::uint32_t last) {
        for (std::uint32_t n = first; n <= std::min(last, count); ++n) result.addNumber(n);
    };
    for (std::size_t i = 0; i < wanted.getRangeCount(); ++i) {
        const auto [first, last] = wanted.getRangeAt(i);
        if (!(exists(first) && exists(last))) return {};
        addRange(first, last);
    }
    if (wanted.isOpen()) {
        if (wanted.getOpenStart() == 0) return {};
        addRange(wanted.getOpenStart(), count);
    }
    if (withLast && count > 0) result.addNumber(count);
    // This also refuses a lone "*" in an empty folder, where there is no last message to add.
    if (result.isEmpty()) return {};
    return result;
}

}  // namespace

std::optional<NamedNumbers> NamedNumbers::parse(std::string_view text) {
    NamedNumbers named{{}, namesLast(text)};
    // A lone "*" may leave the list empty, and only `withLast` tells it from a set that names
    // nothing.
    if (!named.numbers.parse(text) || (named.numbers.isEmpty() && !named.withLast)) return {};
    named.numbers.normalize();
    return named;
}

std::optional<NumberList> resolveMessageSet(const MailList& view, std::string_view text, MessageSetRules rules) {
    const auto wanted = NamedNumbers::parse(text);
    if (!wanted) return {};
    // With UIDs the result may be an empty list, which is an answer; with sequence numbers an
    // empty one comes back as none.
    auto result = rules.uidMode ? resolveUids(view, wanted->numbers, wanted->withLast)
                                : resolveNumbers(wanted->numbers, std::uint32_t(view.size()), wanted->withLast);
    if (result) result->normalize();
    return result;
}

NumberList uidsToSequence(const MailList& view, const NumberList& uids) {
    NumberList result;
    eachOf(view, uids, [&](std::size_t i) { result.addNumber(std::uint32_t(i + 1)); });
    result.normalize();
    return result;
}

std::vector<std::uint32_t> inVisitingOrder(const NumberList& numbers) {
    std::vector<std::uint32_t> all;
    // Single numbers come before the ranges, so 7 and 1:3 give 7, 1, 2, 3. An open range is not
    // listed, so the list should be a resolved one.
    for (std::size_t i = 0; i < numbers.getNumberCount(); ++i) all.push_back(numbers.getNumberAt(i));
    for (std::size_t i = 0; i < numbers.getRangeCount(); ++i) {
        const auto [first, last] = numbers.getRangeAt(i);
        // Counts in 64 bits, for a range up to 4294967295 would make a 32-bit counter wrap around
        // and never end.
        for (std::uint64_t n = first; n <= last; ++n) all.push_back(std::uint32_t(n));
    }
    return all;
}

std::optional<std::uint32_t> parseFlagList(std::vector<IMAP4Argument>& args, std::size_t position,
                                           bool isBareFlagAllowed) {
    if (position >= args.size()) return {};
    if (args[position].is("()")) return 0;
    const auto here = args.begin() + std::ptrdiff_t(position);
    std::uint32_t bits = 0;
    if (isBareFlagAllowed && !here->text.starts_with('(')) {
        for (auto arg = here; arg != args.end(); ++arg) {
            const std::uint32_t bit = findFlag(arg->text);
            if (bit == 0) return {};
            bits |= bit;
        }
        args.erase(here, args.end());
        return bits;
    }
    if (!here->text.starts_with('(')) return {};
    // The arguments are changed from here on, even if the list is refused later.
    here->text.erase(0, 1);
    for (auto arg = here; arg != args.end(); ++arg) {
        const bool isLast = arg->text.ends_with(')');
        if (isLast) arg->text.pop_back();
        const std::uint32_t bit = findFlag(arg->text);
        // Where no bare flags are allowed, an unknown name without a backslash is accepted but
        // adds no bit.
        const bool isKeyword = !isBareFlagAllowed && !arg->text.empty() && !arg->text.starts_with('\\');
        if (bit == 0 && !isKeyword && !(isLast && arg != here && arg->text.empty()))
            return {};  // "(\Seen )" is understood
        bits |= bit;
        if (!isLast) continue;
        // The argument that closed the list stays, so the list still takes one place, as "()"
        // does, and what follows it is found at `position` + 1.
        args.erase(here, arg);
        return bits;
    }
    return {};
}

}  // namespace ovx
