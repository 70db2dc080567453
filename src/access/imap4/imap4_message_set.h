#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "access/imap4/imap4_command.h"
#include "core/text/number_list.h"
#include "store/mail_list.h"
namespace ovx {

// The messages that a command names: "1,3:5,9:*". All work on the view of the selected folder.

// As it was written, without a look at the folder.
struct NamedNumbers {
    NumberList numbers;
    bool withLast = false;  // "*" stands by itself

    static std::optional<NamedNumbers> parse(std::string_view text);  // nothing when it is no set
    bool contains(std::uint32_t n, bool isLast) const {
        return numbers.contains(n) || (isLast && (withLast || numbers.isOpen()));
    }
};

struct MessageSetRules {
    bool uidMode = false;  // the numbers are UIDs, and so are those of the result; unknown ones are left out
};
// Nothing when the set is invalid, as one is with a sequence number that does not exist. Only messages of the view are
// in the result, and it has no open end.
std::optional<NumberList> resolveMessageSet(const MailList& view, std::string_view text, MessageSetRules rules = {});

// The sequence numbers of the messages with these UIDs; unknown ones are skipped.
NumberList uidsToSequence(const MailList& view, const NumberList& uids);

// All numbers in the order in which commands visit them: the single ones, then the ranges.
std::vector<std::uint32_t> inVisitingOrder(const NumberList& numbers);

// Reads the flag list that begins at an argument, and folds the arguments that it spans into one. Without parentheses,
// where that is allowed, it is all that is left, and taken out. Answers the bits of `MailFlags`; nothing when it names
// anything else than the flags that clients may set. A new message may have keywords, too: it is stored without them.
std::optional<std::uint32_t> parseFlagList(std::vector<IMAP4Argument>& args, std::size_t position,
                                           bool isBareFlagAllowed);

// What a client may set and clear; all others are the server's own marks. Files keep no keywords beyond $MDNSent, and
// PERMANENTFLAGS says so (RFC 3501 7.1).
constexpr std::uint32_t imap4ClientFlags = MailFlags::seen | MailFlags::answered | MailFlags::flagged |
                                           MailFlags::deleted | MailFlags::draft | MailFlags::mdnSent;

}  // namespace ovx
