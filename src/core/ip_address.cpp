#include "core/ip_address.h"

#include <algorithm>
#include <functional>

#include "core/text/hex.h"
#include "core/text/strings.h"

namespace ovx {
namespace {

using Bytes = std::array<std::uint8_t, 16>;

bool parseIPv4(std::string_view text, std::uint8_t* out) {
    for (int octet = 0; octet < 4; ++octet) {
        const auto digits = text.substr(0, text.find('.'));
        const std::uint32_t value = textToULong(digits, true);
        if (digits.empty() || !isAllDigits(digits) || value > 255) return false;
        out[octet] = std::uint8_t(value);
        const bool last = digits.size() == text.size();
        if (last || octet == 3) return last && octet == 3;
        text.remove_prefix(digits.size() + 1);
    }
    return false;
}

// Reads groups up to the end or to a "::", which stays in front of the rest. Answers their number, -1 when one is
// wrong.
int parseGroups(std::string_view& text, std::uint8_t* out) {
    for (int count = 0;;) {
        const auto group = text.substr(0, text.find(':'));
        if (count == 8 || group.empty() || group.size() > 4 || !std::all_of(group.begin(), group.end(), isHexDigit))
            return -1;
        const std::string bytes = hexToBytes(std::string(4 - group.size(), '0').append(group));
        out[2 * count] = std::uint8_t(bytes[0]);
        out[2 * count + 1] = std::uint8_t(bytes[1]);
        ++count;
        text.remove_prefix(group.size());
        if (text.empty() || text.starts_with("::")) return count;
        text.remove_prefix(1);
    }
}

bool parseIPv6(std::string_view text, Bytes& out) {
    const int before = text.starts_with("::") ? 0 : parseGroups(text, out.data());
    if (before < 0) return false;
    if (text.empty()) return before == 8;
    text.remove_prefix(2);
    Bytes rest{};
    const int after = text.empty() ? 0 : parseGroups(text, rest.data());
    if (after < 0 || !text.empty() || before == 8 || after == 8 || before + after > 8) return false;
    std::copy_n(rest.begin(), 2 * after, out.end() - 2 * after);
    return true;
}

std::string hexGroup(const Bytes& bytes, std::size_t group, bool full) {
    std::string digits = byteToHex(bytes[2 * group]) + byteToHex(bytes[2 * group + 1]);
    if (!full) digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size() - 1));
    return digits;
}

// The longest run of groups that are zero, the first of equals; a single group is none.
struct Run {
    std::size_t start = 0, length = 1;
};
Run longestZeroRun(const Bytes& bytes) {
    Run best, run{0, 0};
    for (std::size_t group = 0; group < 8; ++group) {
        const bool zero = bytes[2 * group] == 0 && bytes[2 * group + 1] == 0;
        run = zero ? Run{run.start, run.length + 1} : Run{group + 1, 0};
        if (run.length > best.length) best = run;
    }
    return best;
}

std::string formatIPv6(const Bytes& bytes, bool full) {
    const Run zeros = full ? Run{} : longestZeroRun(bytes);
    std::string out;
    for (std::size_t group = 0; group < 8;) {
        if (zeros.length > 1 && group == zeros.start) {
            out += "::";
            group += zeros.length;
            continue;
        }
        if (!out.empty() && !out.ends_with(':')) out += ':';
        out += hexGroup(bytes, group++, full);
    }
    return out;
}

}  // namespace

IPAddress IPAddress::fromBytes(Family family, const std::uint8_t* bytes) {
    IPAddress out(family);
    if (family == Family::v6) {
        std::copy_n(bytes, 16, out.bytes_.begin());
    } else {
        out.bytes_[10] = out.bytes_[11] = 0xFF;
        std::copy_n(bytes, 4, out.bytes_.begin() + 12);
    }
    return out;
}

bool IPAddress::parse(std::string_view text) {
    bytes_ = {};
    const auto mark = text.find_first_of(".:");
    if (mark == text.npos) return false;
    Bytes bytes{};
    const Family family = text[mark] == '.' ? Family::v4 : Family::v6;
    if (!(family == Family::v4 ? parseIPv4(text, bytes.data()) : parseIPv6(text, bytes))) return false;
    *this = fromBytes(family, bytes.data());
    return true;
}

bool IPAddress::isZero() const { return bytes_ == Bytes{}; }
bool IPAddress::isLoopback() const { return isIPv4() ? getByte(0) == 127 : *this == IPAddress("::1"); }

std::string IPAddress::toString() const {
    if (!isIPv4()) return formatIPv6(bytes_, false);
    std::string out = std::to_string(getByte(0));
    for (std::size_t i = 1; i < 4; ++i) out.append(".").append(std::to_string(getByte(i)));
    return out;
}
std::string IPAddress::toIPv6Text(bool full) const { return formatIPv6(bytes_, full); }
std::string IPAddress::toReversedText() const {
    IPAddress reversed = *this;
    std::reverse(reversed.bytes_.begin() + (isIPv4() ? 12 : 0), reversed.bytes_.end());
    return reversed.toString();
}

bool IPAddress::isInSubnet(const IPAddress& net, int prefixLength) const {
    if (family_ != net.family_) return false;
    // An IPv4 prefix counts from the fourth word on; what lies before is the same in all that were ever set.
    const int bits = std::clamp(prefixLength, 0, isIPv4() ? 32 : 128);
    const std::uint8_t* a = rawBytes();
    const std::uint8_t* b = net.rawBytes();
    if (!std::equal(a, a + bits / 8, b)) return false;
    const int left = bits % 8;
    return left == 0 || (a[bits / 8] ^ b[bits / 8]) >> (8 - left) == 0;
}

// (The network that is all zero holds IPv4 and this machine, not one client.)
IPAddress IPAddress::clientNetwork(std::size_t prefixBytes) const {
    IPAddress network = *this;
    if (std::any_of(bytes_.begin(), bytes_.begin() + 8, [](std::uint8_t byte) { return byte != 0; }))
        std::fill(network.bytes_.begin() + std::ptrdiff_t(prefixBytes), network.bytes_.end(), std::uint8_t(0));
    return network;
}

std::size_t IPAddress::Hash::operator()(const IPAddress& address) const {
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(address.bytes_.data()), address.bytes_.size()});
}

}  // namespace ovx
