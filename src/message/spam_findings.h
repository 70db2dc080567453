#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/logs/logging.h"
#include "message/email.h"
#include "platform/wake_up.h"
#include "records/smtp/spam_settings.h"

// What the anti-spam settings do to a message, by whichever service it came in.
namespace ovx {
class DNSResolver;

void mark(Email& mail, const CustomEvent& event);
void mark(Email& mail, const SpamActions& actions);  // all but the refusal
// The refusal's text when the actions refuse; else the message is marked.
std::optional<std::string> refuseOrMark(Email& mail, const SpamActions& actions);

// A refusal's text with its tags replaced, as one line.
std::string fillRefuseText(std::string_view text, const Email& mail, const EmailAddress& administrator);

// Verifies a finished message's signatures, acts on the outcome and logs it. Answers the refusal's text, tags and all,
// when it is to be refused. A signature that does not hold costs five seconds, unless `stop` is set.
std::optional<std::string> checkDKIM(Email& mail, const SPAMSettings& settings, DNSResolver& dns,
                                     const platform::WakeUp& stop, const Logging& log);

}  // namespace ovx
