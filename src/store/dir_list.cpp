#include "store/dir_list.h"
namespace ovx {
namespace {
// The separator comes first among the characters of ASCII; others come before it, as in a signed byte.
int rank(char c) { return c == '.' ? 0 : static_cast<signed char>(lowerAscii(c)); }
}  // namespace

bool dirNameLess(std::string_view a, std::string_view b) {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                        [](char x, char y) { return rank(x) < rank(y); });
}
bool isBelowDir(std::string_view name, std::string_view parent) {
    return name.size() > parent.size() && name[parent.size()] == '.' && startsWithNoCase(name, parent);
}

}  // namespace ovx
