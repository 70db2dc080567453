#include "access/imap4/imap4_folder_pattern.h"

#include <vector>

#include "core/text/strings.h"
namespace ovx {
namespace {
bool isSame(char a, char b) { return lowerAscii(a) == lowerAscii(b); }
}  // namespace

// Works from the end of the pattern to its start and remembers for each place in the name whether the rest of the name
// matches the rest of the pattern, so that no place is tried twice. A wildcard stops where the character behind it
// stands: "**" asks for a "*" in the name.
bool matchFolderPattern(std::string_view pattern, std::string_view name) {
    if (pattern.size() > 256) return false;
    if (equalsNoCase(pattern, name)) return true;
    std::vector<bool> rest(name.size() + 1), next;  // of the pattern from here, and from one character later
    rest[name.size()] = true;
    for (std::size_t p = pattern.size(); p-- > 0;) {
        next = rest;
        const char c = pattern[p];
        const bool isWildcard = c == '*' || c == '%', isLast = p + 1 == pattern.size();
        const char behind = isLast ? '\0' : pattern[p + 1];
        rest[name.size()] = isWildcard && isLast;
        for (std::size_t n = name.size(); n-- > 0;) {
            if (!isWildcard)
                rest[n] = isSame(c, name[n]) && next[n + 1];
            else if (c == '%' && name[n] == '.')
                rest[n] = behind == '.' && next[n];
            else if (isLast)
                rest[n] = c == '*' || rest[n + 1];
            else
                rest[n] = (isSame(behind, name[n]) && next[n]) || rest[n + 1];
        }
    }
    return rest[0];
}

}  // namespace ovx
