#include "platform/ascii.h"

#include <algorithm>
#include <cstdint>
namespace ovx {

bool lessNoCase(std::string_view a, std::string_view b) {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) {
        return static_cast<unsigned char>(lowerAscii(x)) < static_cast<unsigned char>(lowerAscii(y));
    });
}
std::size_t HashNoCase::operator()(std::string_view text) const {
    std::uint64_t hash = 14695981039346656037u;  // FNV-1a
    for (const char c : text) hash = (hash ^ static_cast<unsigned char>(lowerAscii(c))) * 1099511628211u;
    return std::size_t(hash);
}

}  // namespace ovx
