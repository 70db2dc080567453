#include "platform/code_pages.h"

#include <gtest/gtest.h>

#include <string>
namespace ovx::platform {
namespace {

std::string decode(unsigned codePage, std::string_view bytes) {
    std::string text = "untouched";
    EXPECT_TRUE(decodeCodePage(codePage, bytes, text)) << codePage;
    return text;
}

TEST(CodePages, DecodeTheirCharacters) {
    const struct {
        unsigned codePage;
        const char *bytes, *text;
    } cases[] = {
        {1252, "caf\xE9 \x80 \x81", "café € \xC2\x81"},
        {28591, "\xE9", "é"},
        {28605, "\xA4", "€"},
        {1251, "\xCF\xF0", "Пр"},
        {20866, "\xF0", "П"},
        {932, "\x93\xFA\x96\x7B", "日本"},
        {20932, "\xC6\xFC", "日"},
        {936, "\xD6\xD0", "中"},
        {54936, "\xD6\xD0", "中"},
        {950, "\xA4\xA4", "中"},
        {950, "\x9D\xEF\xA1\xE3\x91\xC1\xFF\xA4\xA4", "嘅～嚟\uFFFD中"},
        {949, "\xC7\xD1", "한"},
        {874, "\xA1", "ก"},
        {437, "\x81", "ü"},
        {1255, "\xF9\xC1", "שֱ"},
        {28606, "\xA4", "€"},
        {50220, "a\x1B$BF|K\\-!\x1B(Bb \x1B(I1\x1B(J\x1B$BF|\nc", "a日本①b ｱ日\nc"},
    };
    for (const auto& c : cases) EXPECT_EQ(decode(c.codePage, c.bytes), c.text) << c.codePage;
}
TEST(CodePages, BadBytesNeverStopTheText) {
    EXPECT_EQ(decode(932, "a\x93"), "a\uFFFD");
    EXPECT_EQ(decode(949, "a\xA2\xE8"), "a\uFFFD");
    EXPECT_EQ(decode(20932,
                     "a\xFF\xFF"
                     "b"),
              "a\uFFFD\uFFFD"
              "b");
    EXPECT_EQ(decode(1251, ""), "");
    std::string lots;
    for (int i = 0; i < 3000; ++i) lots += "\xE9\xFF";
    EXPECT_EQ(decode(28591, lots).size(), 12000u);
    std::string text = "untouched";
    EXPECT_FALSE(decodeCodePage(4711, "a", text));
    EXPECT_EQ(text, "untouched");
}

}  // namespace
}  // namespace ovx::platform
