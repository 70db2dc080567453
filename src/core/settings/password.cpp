#include "core/settings/password.h"

#include "core/text/base64.h"
#include "core/text/strings.h"

namespace ovx {
namespace {
// Every stored password depends on these: they never change.
constexpr std::string_view marker = "[[ovx]]";
constexpr unsigned firstStep = 91, stepGrowth = 7;

char shift(char c, std::size_t position, bool back) {
    const auto step = unsigned(firstStep + position * stepGrowth);
    const auto byte = static_cast<unsigned char>(c);
    return static_cast<char>(back ? byte - step : byte + step);
}
}  // namespace

std::string encodePassword(std::string_view plain) {
    if (plain.empty()) return {};
    std::string bytes(plain);
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = shift(bytes[i], i, false);
    return std::string(marker) + base64Encode(bytes);
}

std::string decodePassword(std::string_view stored) {
    if (!stored.starts_with(marker)) return std::string(stored);
    auto bytes = base64DecodeBytes(stored.substr(marker.size()));
    if (!bytes) return std::string(stored);
    for (std::size_t i = 0; i < bytes->size(); ++i) (*bytes)[i] = shift((*bytes)[i], i, true);
    return *std::move(bytes);
}

std::string storedPassword(std::string_view plain, bool scramble) {
    return scramble || decodePassword(plain) != plain ? encodePassword(plain) : std::string(plain);
}

bool isPasswordText(std::string_view text) {
    // The last three bytes are what stands for a character that could not be converted.
    return isMadeOf(text, std::string(passwordMarks) + "\xEF\xBF\xBD");
}

}  // namespace ovx
