#pragma once
#include <string_view>

#include "message/email.h"
#include "platform/outcome.h"
namespace ovx {

// Operations on messages answer only whether they worked. After one has failed, these look for the cause, to be told in
// the log.

platform::Cause whyUnreadable(const Email& mail);        // always some cause
platform::Cause whyUnwritable(std::string_view folder);  // none when a file can be written there now
inline platform::Cause whyNoEmailIsMade() { return whyUnwritable("temp\\"); }

}  // namespace ovx
