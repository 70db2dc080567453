#include "core/text/strings.h"

#include <gtest/gtest.h>

#include "core/crypto/hash.h"
#include "core/crypto/random_text.h"
#include "core/text/escapes.h"
#include "core/text/hex.h"

namespace ovx {
namespace {

TEST(Strings, MatchesWildcards) {
    struct Case {
        std::string_view text, pattern;
        bool matches;
    };
    const Case cases[] = {
        {"report.PDF", "*.pdf", true},
        {"abc", "a*b*c", true},
        {"aba", "ab*ba", false},
        {"", "*", true},
        {"x", "", false},
        {"", "", true},
        {"a*b", "a*b", true},
        {"abc", "abc", true},
        {"abcd", "abc", false},
        {"abcbd", "a*bc*d", true},
        {"abab", "*ab*ab*", true},
        {"abb", "*ab*ab*", false},
        {"abc", "**b**", true},
    };
    for (const Case& c : cases) EXPECT_EQ(matchWildcard(c.text, c.pattern), c.matches) << c.text << " / " << c.pattern;
}

TEST(Strings, FindsWithoutLetterCaseButFoldsOnlyAscii) {
    EXPECT_EQ(findTextNoCase("xABCabc", "abc"), 1u);
    EXPECT_EQ(findTextNoCase("xABCabc", "abc", 2), 4u);
    EXPECT_EQ(findTextNoCase("ab", "abc"), std::string_view::npos);
    EXPECT_FALSE(containsText("abc", ""));
    EXPECT_FALSE(containsTextNoCase("\xC4", "\xE4"));
    EXPECT_TRUE(startsWithNoCase("Inbox", "IN"));
    EXPECT_TRUE(endsWithNoCase("a.TXT", ".txt"));
    EXPECT_FALSE(endsWithNoCase("txt", ".txt"));
}

TEST(Strings, ReplacesEachOccurrenceOnce) {
    std::string text = "aaa";
    EXPECT_EQ(replaceAll(text, "a", "aa"), 3);
    EXPECT_EQ(text, "aaaaaa");
    EXPECT_EQ(replaceAll(text, "", "x"), 0);
    text = "One ONE two";
    EXPECT_EQ(replaceAllNoCase(text, "one", "1"), 2);
    EXPECT_EQ(text, "1 1 two");
}

TEST(Strings, SplitsExtractsAndFilters) {
    EXPECT_EQ(splitString("a,,b,", ','), (std::vector<std::string>{"a", "b"}));
    std::string_view found;
    EXPECT_TRUE(extractBetween("x<a>b>", '<', '>', found));
    EXPECT_EQ(found, "a");
    EXPECT_TRUE(extractBetween("say \"hi\" now", '"', '"', found));
    EXPECT_EQ(found, "hi");
    EXPECT_FALSE(extractBetween("x>a<", '<', '>', found));
    std::string text = "a-B 3_\xE9";
    const AllowedChars allowed{.upper = false, .lower = true, .digits = true, .extra = "_"};
    EXPECT_EQ(countInvalidChars(text, allowed), 4);
    EXPECT_EQ(removeInvalidChars(text, allowed), 4);
    EXPECT_EQ(text, "a3_");
    EXPECT_EQ(withoutLineBreaks(std::string_view("a\r\nb\0c\n", 7)), "abc");
    EXPECT_EQ(controlCharactersToBlanks("a\r\n\x1B\x7F\xC3\xA9"), "a    \xC3\xA9");
}

TEST(Strings, CutsBeforeTheCharacterThatDoesNotFit) {
    const std::string_view text = "a\xC3\xA9\xE2\x82\xAC";  // 1, 2 and 3 bytes
    const std::size_t lengths[] = {0, 1, 1, 3, 3, 3, 6, 6};
    for (std::size_t most = 0; most < std::size(lengths); ++most)
        EXPECT_EQ(truncateString(text, most).size(), lengths[most]) << most;
    EXPECT_EQ(truncateString("\x93\x93\x93\x93\x93\x93", 4).size(), 4u);
}

TEST(Strings, WritesAndReadsNumbers) {
    EXPECT_EQ(intToString(-5, 4), "-0005");
    EXPECT_EQ(uintToString(7), "7");
    EXPECT_EQ(uintToString(7, 100), std::string(47, '0') + "7");
    EXPECT_EQ(floatToString(2.5, 1), "2.5");
    EXPECT_EQ(floatToString(2.5), "2.500000");
    EXPECT_EQ(textToULong("12a"), 12u);
    EXPECT_EQ(textToULong("12a", true), 0u);
    EXPECT_EQ(textToULong("", true), 0u);
    EXPECT_EQ(textToULong("4294967296"), 4294967295u);
    EXPECT_EQ(textToULong("-1"), 0u);
    EXPECT_EQ(textToInt(" \t-12 "), -12);
    EXPECT_EQ(textToInt("-99999999999999999999"), std::numeric_limits<int>::min());
    EXPECT_EQ(textToInt64("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
}

TEST(Hex, DecodesEscapesAndLeavesWrongOnes) {
    struct Case {
        std::string_view text;
        char escape;
        std::string_view decoded;
        int count;
    };
    const Case cases[] = {
        {"a=3Db", '=', "a=b", 1}, {"=ZZ=4", '=', "=ZZ=4", 0}, {"%00%41", '%', "#A", 2},
        {"==3D", '=', "==3D", 0}, {"%e9", '%', "\xE9", 1},    {"%", '%', "%", 0},
    };
    for (const Case& c : cases) {
        std::string text(c.text);
        EXPECT_EQ(decodeEscapedHex(text, c.escape), c.count) << c.text;
        EXPECT_EQ(text, c.decoded);
    }
    std::string binary = "=00";
    EXPECT_EQ(decodeEscapedHex(binary, '=', true), 1);
    EXPECT_EQ(binary, std::string(1, '\0'));
    EXPECT_EQ(hexToBytes("4a6"), "\x4A\x60");
    EXPECT_EQ(bytesToHex("\x4A\xFF"), "4AFF");
}

TEST(Escapes, KeepTextInItsPlace) {
    EXPECT_EQ(htmlEscape("<a href=\"x\">'&'</a>"), "&lt;a href=&quot;x&quot;&gt;'&amp;'&lt;/a&gt;");
    EXPECT_EQ(urlEscape("a-b c/d.e\xE9@"), "a%2Db%20c/d.e\xE9%40");
}

TEST(Hash, GivesTheValuesThatFilesHold) {
    EXPECT_EQ(lookup2Hash("", 0), 0xBD49D10Du);
    EXPECT_EQ(lookup2Hash("mail", 7), 0x5E88DD3Cu);
    const std::pair<std::string_view, std::uint32_t> cases[] = {
        {"", 0},
        {"a", 0x29EEC818},
        {"hello world", 0x1AA919E6},
        {"hello world!", 0x1ECCB293},
        {"\xFF\xFE\xFD", 0xBDA95105},
        {"The quick brown fox jumps over the lazy dog", 0xFC1558DE},
    };
    for (const auto& [text, hash] : cases) EXPECT_EQ(hashText(text), hash) << text;
}

TEST(RandomText, UsesItsWholeAlphabetAndNeverRepeats) {
    const std::string text = randomAlnum(10000);
    EXPECT_EQ(text.size(), 10000u);
    EXPECT_EQ(countInvalidChars(text, {}), 0);
    for (const char c : {'0', '9', 'A', 'Z', 'a', 'z'}) EXPECT_TRUE(text.find(c) != text.npos);
    EXPECT_NE(randomAlnum(50), randomAlnum(50));
}

}  // namespace
}  // namespace ovx
