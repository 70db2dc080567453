#include "platform/outcome.h"

#include <cerrno>
#include <system_error>

#include "platform/ascii.h"
namespace ovx::platform {

Cause Cause::last() { return Cause(errno != 0 ? errno : EIO); }
Cause Cause::absent() { return Cause(ENOENT); }
Cause Cause::locked() { return Cause(EWOULDBLOCK); }
Cause Cause::forbidden() { return Cause(EPERM); }
Cause Cause::malformed() { return Cause(EBADMSG); }
Cause Cause::malformedAt(unsigned line) {
    Cause cause = malformed();
    cause.line_ = line;
    return cause;
}

// Nor does anything stand below a file, or under a name that no file can have.
bool Cause::isAbsent() const { return code_ == ENOENT || code_ == ENOTDIR || code_ == ENAMETOOLONG; }
bool Cause::isLocked() const { return code_ == EWOULDBLOCK; }
bool Cause::isTaken() const { return code_ == EEXIST; }
bool Cause::isForbidden() const { return code_ == EACCES || code_ == EPERM; }
bool Cause::isFull() const { return code_ == ENOSPC || code_ == EDQUOT; }

std::string Cause::text() const {
    if (code_ == 0) return {};
    if (isLocked()) return "locked by somebody else";
    if (line_ > 0) return "the section of line " + std::to_string(line_) + " does not end";
    if (code_ == EBADMSG) return "the content is damaged";
    std::string text = std::generic_category().message(code_);
    if (!text.empty()) text.front() = lowerAscii(text.front());
    return text;
}

}  // namespace ovx::platform
