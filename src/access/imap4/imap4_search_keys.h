#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "access/imap4/imap4_command.h"
#include "access/imap4/imap4_message_set.h"
#include "core/text/caseless_search.h"
#include "core/time/mail_dates.h"
#include "store/mail_state.h"
namespace ovx {

// One key of a SEARCH with its operands, which can be keys again.
struct IMAP4SearchKey {
    // clang-format off
    enum Kind {
        hasFlag, lacksFlag, isNew, never,
        numbers, uids,
        larger, smaller,
        before, on, since, sentBefore, sentOn, sentSince,
        header, body, text,
        all, any, none,  // of its keys
    };
    // clang-format on
    Kind kind = all;
    MailFlags::Bit flag = {};
    std::uint32_t number = 0;
    DayMonthYear day = {};
    std::string field = {};  // of `header`, in small letters
    CaselessSearch words = {};
    NamedNumbers set = {};
    std::vector<IMAP4SearchKey> keys = {};  // those that need no look into a message stand first
};

// One key that stands for all arguments. Nothing when an argument is no key or lacks an operand, when parentheses do
// not pair, and when keys lie more than 200 deep in each other.
std::optional<IMAP4SearchKey> checkSearchKeys(const std::vector<IMAP4Argument>& args);

}  // namespace ovx
