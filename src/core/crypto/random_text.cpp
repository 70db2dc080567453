#include "core/crypto/random_text.h"

#include <array>
#include <string_view>

#include "platform/random.h"

namespace ovx {

std::string randomAlnum(std::size_t count) {
    constexpr std::string_view alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    constexpr unsigned even =
        256 / alphabet.size() * alphabet.size();  // bytes from here on would favour some characters
    std::string out;
    out.reserve(count);
    std::array<std::byte, 64> bytes;
    while (out.size() < count) {
        platform::fillRandom(bytes);
        for (const std::byte b : bytes)
            if (const unsigned value = std::to_integer<unsigned>(b); value < even && out.size() < count)
                out += alphabet[value % alphabet.size()];
    }
    return out;
}

}  // namespace ovx
