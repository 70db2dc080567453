#pragma once
#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <type_traits>
namespace ovx {

// Whole numbers as the binary files of the system hold them, the lowest byte first.
template <class Number>
void appendNumber(std::string& out, Number value) {
    std::array<char, sizeof(Number)> bytes;
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = char(std::make_unsigned_t<Number>(value) >> 8 * i);
    out.append(bytes.data(), bytes.size());
}
// Takes it from the front of `bytes`; false when there are too few.
template <class Number>
[[nodiscard]] bool takeNumber(std::string_view& bytes, Number& value) {
    using Whole = std::make_unsigned_t<Number>;
    if (bytes.size() < sizeof(Number)) return false;
    Whole whole = 0;
    for (std::size_t i = sizeof(Number); i-- > 0;) whole = Whole(whole << 8 | static_cast<unsigned char>(bytes[i]));
    value = Number(whole);
    bytes.remove_prefix(sizeof(Number));
    return true;
}

}  // namespace ovx
