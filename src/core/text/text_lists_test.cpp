#include <gtest/gtest.h>

#include "core/text/extension_list.h"
#include "core/text/list_paging.h"
#include "core/text/number_list.h"
#include "core/text/word_wrapping.h"
namespace ovx {
namespace {

TEST(ExtensionList, KeepsEachTextOnce) {
    ExtensionList list;
    list.addFromText(";a;;A; b", ';', true);
    EXPECT_EQ(list.items(), (std::vector<std::string>{"a", "b"}));
    list.addFromText("B,c", ',');
    list.add("C");
    EXPECT_EQ(list.join(), "a;b;c");
    EXPECT_EQ(list.remove("B"), 2u);
    EXPECT_FALSE(list.contains("b"));
    list.add("*.example.com");
    EXPECT_TRUE(list.matchesAny("Mail.Example.com"));
    EXPECT_FALSE(list.matchesAny("example.com"));
    EXPECT_EQ(listToLines(linesToList(" one \r\n\r\nONE\ntwo words\t; three")), "one\ntwo words\nthree");
}

TEST(NumberList, ReadsAndWrites) {
    const std::pair<std::string_view, std::string_view> texts[] = {
        {"1,3:5,9:*", "1,3:5,9:*"},
        {"5:3", "3:5"},
        {"7:*,4:*", "4:*"},
        {"*:6", "6:*"},
        {"1:2:3", "2:3"},
        {"5:,:5,*,,2", "2"},
        {"", ""},
        {"007", "7"},
        {"99999999999", "4294967295"},
    };
    for (const auto& [text, written] : texts) {
        NumberList list;
        EXPECT_TRUE(list.parse(text)) << text;
        EXPECT_EQ(list.toText(), written) << text;
    }
    NumberList list;
    EXPECT_FALSE(list.parse("1, 2"));
    EXPECT_TRUE(list.isEmpty());
}

TEST(NumberList, NormalFormIsTheSameSet) {
    const std::pair<std::string_view, std::string_view> texts[] = {
        {"5,3,4,4,10", "10,3:5"},
        {"5,3,4,4,10,11:*", "3:5,10:*"},
        {"8:12,1:3,4,2:5,20,19:19,7", "1:5,7:12,19:20"},
        {"4294967295,1:4294967294", "1:4294967295"},
        {"9:*,2,4:8", "2,4:*"},
    };
    for (const auto& [text, normal] : texts) {
        NumberList list, normalized;
        ASSERT_TRUE(list.parse(text));
        normalized = list;
        normalized.normalize();
        EXPECT_EQ(normalized.toText(), normal);
        for (std::uint32_t n = 0; n < 25; ++n)
            EXPECT_EQ(normalized.contains(n), list.contains(n)) << text << " / " << n;
    }
}

TEST(LargeListControl, ShowsOnePage) {
    LargeListControl list(7, 1000, 1);
    EXPECT_EQ(list.getLinkCount(), 3u);
    EXPECT_TRUE(list.isFirstPage() && list.isLastPage());
    EXPECT_EQ(list.getPageEnd(), 0u);

    list.setItemCount(2500);
    list.setPage(7);
    EXPECT_EQ(list.getPage(), 3u);
    EXPECT_EQ(list.getPageStart(), 2000u);
    EXPECT_EQ(list.getPageEnd(), 2500u);
    list.setPageOfItem(1999);
    EXPECT_EQ(list.getPage(), 2u);
    EXPECT_EQ(list.getPageEnd(), 2000u);
    list.setItemCount(500);  // shrunk, and the page not yet adjusted
    EXPECT_LE(list.getPageEnd(), 500u);
    list.setPage(0);
    EXPECT_EQ(list.getPage(), 1u);
}

TEST(WordWrapping, BreaksLines) {
    struct Case {
        std::size_t wrap, cut;
        std::string text;
        std::vector<std::string> lines;
    };
    const Case cases[] = {
        {10, 20, "the quick brown fox jumps", {"the quick", "brown fox", "jumps"}},
        {10, 20, "exactly 10\r\nand\nmore\r\n", {"exactly 10", "and\nmore"}},
        {10, 20, "abcdefghijklmnopqrstuvwxy", {"abcdefghijklmnopqrst", "uvwxy"}},
        {4,
         4,
         "abc\xC3\xA9"
         "def",
         {"abc",
          "\xC3\xA9"
          "de",
          "f"}},
        {10, 20, "\r\n\r\nx", {"", "", "x"}},
        {5000, 5000, std::string(2050, 'x'), {std::string(2048, 'x'), "xx"}},
    };
    for (const Case& c : cases)
        for (const std::size_t piece : {std::size_t(1), c.text.size()}) {
            WordWrapping wrapping(c.wrap, c.cut);
            for (std::size_t i = 0; i < c.text.size(); i += piece) wrapping.addText(c.text.substr(i, piece));
            std::vector<std::string> lines;
            while (const auto line = wrapping.getLine(false)) lines.push_back(*line);
            while (const auto line = wrapping.getLine(true)) lines.push_back(*line);
            EXPECT_EQ(lines, c.lines) << c.text;
        }
}

}  // namespace
}  // namespace ovx
