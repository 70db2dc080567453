#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
namespace ovx {

// A text of up to 32 letters, digits and "-" in 24 bytes, for what is kept by the hundred thousand.
class ShortText {
public:
    ShortText() = default;                                        // empty
    static std::optional<ShortText> pack(std::string_view text);  // nothing when it does not fit

    bool isEmpty() const { return *this == ShortText(); }
    std::string text() const;
    bool operator==(const ShortText&) const = default;

private:
    static constexpr std::size_t mostLetters = 32;
    std::array<std::uint8_t, mostLetters * 3 / 4> packed_{};  // six bits for each letter; 0 ends the text
};

}  // namespace ovx
