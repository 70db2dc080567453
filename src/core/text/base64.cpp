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

char* put(unsigned bits, char* to) {
    to[0] = char(bits >> 16);
    to[1] = char(bits >> 8);
    to[2] = char(bits);
    return to + 3;
}

// Four characters give three bytes, one less for each "="; more than two of them give nothing. Answers their end.
char* decodeGroup(const char* group, char* to) {
    const auto fills = std::count(group, group + 4, '=');
    if (fills > 2) return to;
    unsigned bits = 0;
    for (int i = 0; i < 4; ++i) bits = bits << 6 | std::min<unsigned>(valueOf(group[i]), 63);
    return put(bits, to) - fills;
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
    std::string out(text.size() / 4 * 3, '\0');
    char* to = out.data();
    for (std::size_t i = 0; i < text.size(); i += 4) to = decodeGroup(text.data() + i, to);
    out.resize(std::size_t(to - out.data()));
    return out;
}

std::optional<std::string> base64DecodeText(std::string_view text) {
    auto out = base64DecodeBytes(text);
    if (out) std::replace(out->begin(), out->end(), '\0', '#');
    return out;
}

void Base64Decoder::decodeChunk(std::string_view text, std::string& out) {
    const std::size_t before = out.size();
    out.resize(before + (std::size_t(count_) + text.size()) / 4 * 3);
    char* to = out.data() + before;
    for (const char *from = text.data(), *end = from + text.size(); from != end;) {
        if (count_ == 0 && end - from >= 4) {  // nearly always a whole group without "="
            const unsigned a = valueOf(from[0]), b = valueOf(from[1]), c = valueOf(from[2]), d = valueOf(from[3]);
            if ((a | b | c | d) < foreign) {
                to = put(a << 18 | b << 12 | c << 6 | d, to);
                from += 4;
                continue;
            }
        }
        const char c = *from++;
        if (valueOf(c) == foreign && c != '=') continue;
        group_[count_++] = c;
        if (count_ < 4) continue;
        to = decodeGroup(group_, to);
        count_ = 0;
    }
    out.resize(std::size_t(to - out.data()));
}
void Base64Decoder::finish(std::string& out) {
    if (count_ > 0) decodeChunk("==", out);
    count_ = 0;
}

}  // namespace ovx
