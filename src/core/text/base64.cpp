#include "core/text/base64.h"

#include <algorithm>
#include <array>

namespace ovx {
namespace {
constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr unsigned char foreign = 64;

constexpr auto values = [] {
    std::array<unsigned char, 256> table{};
    table.fill(foreign);
    for (std::size_t i = 0; i < alphabet.size(); ++i)
        table[static_cast<unsigned char>(alphabet[i])] = static_cast<unsigned char>(i);
    return table;
}();
unsigned char valueOf(char c) { return values[static_cast<unsigned char>(c)]; }

// Four characters give three bytes, one less for each "="; more than two of them give nothing.
void decodeGroup(const char* group, std::string& out) {
    const auto fills = std::count(group, group + 4, '=');
    if (fills > 2) return;
    unsigned bits = 0;
    for (int i = 0; i < 4; ++i) bits = bits << 6 | std::min<unsigned>(valueOf(group[i]), 63);
    const char bytes[] = {char(bits >> 16), char(bits >> 8), char(bits)};
    out.append(bytes, std::size_t(3 - fills));
}
}  // namespace

std::string base64Encode(std::string_view bytes) {
    std::string out;
    out.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        const std::size_t count = std::min<std::size_t>(bytes.size() - i, 3);
        unsigned bits = 0;
        for (std::size_t k = 0; k < 3; ++k)
            bits = bits << 8 | (k < count ? static_cast<unsigned char>(bytes[i + k]) : 0u);
        const char group[] = {alphabet[bits >> 18], alphabet[bits >> 12 & 63],
                              count > 1 ? alphabet[bits >> 6 & 63] : '=', count > 2 ? alphabet[bits & 63] : '='};
        out.append(group, 4);
    }
    return out;
}

std::optional<std::string> base64DecodeBytes(std::string_view text) {
    if (text.size() % 4 != 0) return {};
    std::string out;
    out.reserve(text.size() / 4 * 3);
    for (std::size_t i = 0; i < text.size(); i += 4) decodeGroup(text.data() + i, out);
    return out;
}

std::optional<std::string> base64DecodeText(std::string_view text) {
    auto out = base64DecodeBytes(text);
    if (out) std::replace(out->begin(), out->end(), '\0', '#');
    return out;
}

void Base64Decoder::decodeChunk(std::string_view text, std::string& out) {
    for (const char c : text) {
        if (valueOf(c) == foreign && c != '=') continue;
        group_[count_++] = c;
        if (count_ < 4) continue;
        decodeGroup(group_, out);
        count_ = 0;
    }
}
void Base64Decoder::finish(std::string& out) {
    if (count_ > 0) decodeChunk("==", out);
    count_ = 0;
}

}  // namespace ovx
