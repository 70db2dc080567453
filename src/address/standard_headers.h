#pragma once
#include <array>
#include <string_view>
namespace ovx {

// The header fields that settings offer by name, in the order of their numbers.
enum class StandardHeader : unsigned {
    subject,
    from,
    to,
    cc,
    bcc,
    sender,
    replyTo,
    inReplyTo,
    returnPath,
    messageId,
    date,
};
inline constexpr std::array<std::string_view, 11> standardHeaderNames = {
    "Subject", "From", "To", "Cc", "Bcc", "Sender", "Reply-To", "In-Reply-To", "Return-Path", "Message-ID", "Date",
};
constexpr std::string_view standardHeaderName(StandardHeader header) { return standardHeaderNames[unsigned(header)]; }

}  // namespace ovx
