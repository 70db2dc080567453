#pragma once
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "message/email.h"
namespace ovx {

// Header fields in which servers note at the delivery whom a message came for; the one that tells most comes first. The
// first two name whom it was sent to, the third a mailbox.
inline constexpr std::array<std::string_view, 3> recipientTraces{"X-Original-To", "Envelope-To", "Delivered-To"};

// The same message for a mailbox that gets what is for many: "Envelope-To" names all whom it came for, since whoever
// fetches it for them finds a blind copy's recipient nowhere else. What came with it in these fields goes, for anybody
// can write it. Null on every failure.
EmailPtr copyNaming(const std::vector<std::string>& recipients, const Email& mail);

// A message that was fetched from such a mailbox, for those whom it came for: where one of these fields names several,
// all of them go, or each would read there who else had a blind copy. Null on every failure.
[[nodiscard]] EmailPtr withoutSharedTraces(EmailPtr mail);

}  // namespace ovx
