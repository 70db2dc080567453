#include "core/crypto/hash.h"

namespace ovx {
namespace {

// clang-format off
void mix(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c) {
    a -= b; a -= c; a ^= c >> 13;
    b -= c; b -= a; b ^= a << 8;
    c -= a; c -= b; c ^= b >> 13;
    a -= b; a -= c; a ^= c >> 12;
    b -= c; b -= a; b ^= a << 16;
    c -= a; c -= b; c ^= b >> 5;
    a -= b; a -= c; a ^= c >> 3;
    b -= c; b -= a; b ^= a << 10;
    c -= a; c -= b; c ^= b >> 15;
}
// clang-format on

// Up to four bytes as a little-endian word; missing ones are 0.
std::uint32_t word(std::string_view bytes, std::size_t at) {
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < 4 && at + i < bytes.size(); ++i)
        value |= std::uint32_t(static_cast<unsigned char>(bytes[at + i])) << (8 * i);
    return value;
}

}  // namespace

std::uint32_t lookup2Hash(std::string_view bytes, std::uint32_t initial) {
    std::uint32_t a = 0x9e3779b9, b = a, c = initial;
    const auto length = std::uint32_t(bytes.size());
    for (; bytes.size() >= 12; bytes.remove_prefix(12)) {
        a += word(bytes, 0);
        b += word(bytes, 4);
        c += word(bytes, 8);
        mix(a, b, c);
    }
    a += word(bytes, 0);
    b += word(bytes, 4);
    c += length + (word(bytes, 8) << 8);  // the lowest byte belongs to the length
    mix(a, b, c);
    return c;
}

std::uint32_t hashText(std::string_view text) { return text.empty() ? 0 : lookup2Hash(text, 0); }

}  // namespace ovx
