#include "ldap/protocol/ber.h"

#include <gtest/gtest.h>

#include "core/text/hex.h"
namespace ovx {
namespace {

TEST(Ber, WritesLengthsWithinItsBounds) {
    const std::pair<std::size_t, std::string> cases[] = {
        {127, "7F"},         {200, "81C8"},          {65025, "82FE01"},
        {65026, "8300FE02"}, {16581375, "83FD02FF"}, {16581376, "8400FD0300"}};
    for (const auto& [length, hex] : cases) {
        BerWriter out;
        out.begin(BerWriter::sequence, length);
        EXPECT_EQ(bytesToHex(out.bytes()), "30" + hex);
        EXPECT_EQ(BerWriter::encodedSize(length), out.bytes().size() + length);
    }
}

TEST(Ber, ReadsNumbersOfUpToFourBytes) {
    const std::pair<const char*, std::optional<int>> cases[] = {
        {"02020080", 128},      {"0201FF", -1}, {"020480000000", INT32_MIN},
        {"02050000000001", {}}, {"0200", {}},   {"0A0101", {}}};
    for (const auto& [hex, number] : cases) {
        const std::string bytes = hexToBytes(hex);
        std::string_view rest = bytes;
        BerElement element;
        ASSERT_EQ(takeBerElement(rest, element), BerParsed::element) << hex;
        EXPECT_EQ(element.readInteger(), number) << hex;
    }
}

TEST(Ber, TellsWhatMayStillComeFromWhatNeverWillParse) {
    using enum BerParsed;
    const std::pair<const char*, BerParsed> cases[] = {{"", incomplete},           {"1F81", incomplete},
                                                       {"3082FF", incomplete},     {"3084FFFFFFFF00", incomplete},
                                                       {"3085", malformed},        {"1FFFFFFFFF", malformed},
                                                       {"3003040200", malformed},  {"300104", malformed},
                                                       {"1F87FFFFFF7F00", element}};
    for (const auto& [hex, outcome] : cases) {
        const std::string bytes = hexToBytes(hex);
        std::string_view rest = bytes;
        BerElement parsed;
        EXPECT_EQ(takeBerElement(rest, parsed), outcome) << hex;
    }
    // A request of 100 KB must not take megabytes.
    for (const int count : {5000, 5001}) {
        BerWriter out;
        out.begin(BerWriter::sequence, std::size_t(2 * count));
        for (int i = 0; i < count; ++i) out.add(BerWriter::octetString, {});
        std::string_view rest = out.bytes();
        BerElement parsed;
        EXPECT_EQ(takeBerElement(rest, parsed), count > 5000 ? malformed : element);
    }
}

}  // namespace
}  // namespace ovx
