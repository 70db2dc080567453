#include "store/short_text.h"
namespace ovx {
namespace {

constexpr std::string_view letters = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-";

constexpr auto codes = [] {
    std::array<std::uint8_t, 256> table{};
    for (std::size_t i = 0; i < letters.size(); ++i)
        table[static_cast<unsigned char>(letters[i])] = std::uint8_t(i + 1);
    return table;
}();

}  // namespace

// Four letters share three bytes.
std::optional<ShortText> ShortText::pack(std::string_view text) {
    if (text.size() > mostLetters) return {};
    ShortText result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const unsigned code = codes[static_cast<unsigned char>(text[i])];
        if (code == 0) return {};
        const std::size_t byte = i * 3 / 4;
        const unsigned bits = code << (10 - i * 6 % 8);  // of this byte and the next one
        result.packed_[byte] |= std::uint8_t(bits >> 8);
        if (bits & 0xFF) result.packed_[byte + 1] |= std::uint8_t(bits);
    }
    return result;
}
std::string ShortText::text() const {
    std::string text;
    text.reserve(mostLetters);
    for (std::size_t i = 0; i < mostLetters; ++i) {
        const std::size_t byte = i * 3 / 4;
        const unsigned next = byte + 1 < packed_.size() ? packed_[byte + 1] : 0;
        const unsigned code = (packed_[byte] << 8 | next) >> (10 - i * 6 % 8) & 63;
        if (code == 0) break;
        text += letters[code - 1];
    }
    return text;
}

}  // namespace ovx
