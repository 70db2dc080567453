#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "access/imap4/imap4_command.h"
#include "core/text/caseless_search.h"
#include "core/time/mail_dates.h"
#include "store/mail_state.h"
namespace ovx {

// One key of a SEARCH with its operands.
struct IMAP4SearchKey {
    // clang-format off
    enum Kind {
        all, hasFlag, lacksFlag, isNew, never,
        larger, smaller,
        before, on, since, sentBefore, sentOn, sentSince,
        header, body, text,
        negate,  // the next key
        either,  // of the next two
    };
    // clang-format on
    Kind kind = all;
    MailFlags::Bit flag = {};
    std::uint32_t number = 0;
    DayMonthYear day = {};
    std::string field = {};  // of `header`, with its ":"
    CaselessSearch words = {};
};

// Takes the parentheses off: they do not group keys, the keys in them stand in line with the others.
void flattenSearchKeys(std::vector<IMAP4Argument>& args);
// Nothing when an argument is no key or lacks an operand.
std::optional<std::vector<IMAP4SearchKey>> checkSearchKeys(const std::vector<IMAP4Argument>& args);

}  // namespace ovx
