#include "message/compose/html_text.h"

#include <gtest/gtest.h>

// This compiler sees the library's expressions use what was never set.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <random>
#include <regex>
namespace ovx {
namespace {

// What the result is defined by; it needs a stack as deep as the text is long.
std::string byExpressions(std::string text) {
    static const std::pair<std::regex, const char*> steps[] = {
        {std::regex(R"(<!--[\s\S]*?-->)"), ""},
        {std::regex(R"(<script[^>]*?>[\s\S]*?</script>)"), ""},
        {std::regex(R"(<style[^>]*?>[\s\S]*?</style>)"), ""},
        {std::regex("\r?\n[ \t]*<[^>]*>[ \t]*\r?\n"), ""},
        {std::regex("^[ \t]*<[^>]*>[ \t]*\r?\n"), ""},
        {std::regex(R"(<h\d[^>]*?>|<p[^>]*?>|<br[^>]*?>|<hr[^>]*?>)"), "\n"},
        {std::regex("<[^>]*>"), ""},
        {std::regex("([ \t]*\r?\n){4,}[ \t]*"), "\n\n\n"},
        {std::regex("&lt;"), "<"},
        {std::regex("&gt;"), ">"},
        {std::regex("&amp;"), "&"},
        {std::regex("&quot;"), "\""},
        {std::regex("&apos;"), "'"},
        {std::regex("&nbsp;"), " "},
    };
    for (const auto& [expression, with] : steps) text = std::regex_replace(text, expression, with);
    return text;
}

TEST(HtmlToText, GivesWhatItsExpressionsGive) {
    constexpr std::string_view pieces[] = {
        "<!--", "-->",    "<script", "</script>", "<style>", "</style>", "<",         ">",
        "<p>",  "<br",    "<h1>",    "<h>",       "<b>",     "<BR>",     "\r\n",      "\n",
        "\n",   "\r",     " ",       "\t",        "a",       "\xC3\xA4", "&amp;",     "lt;",
        "&lt;", "&nbsp;", "&#39;",   "-",         "\n \n",   "\r\n\r\n", "<div>\r\n",
    };
    std::mt19937 random(1);
    for (int i = 0; i < 5000; ++i) {
        std::string html;
        for (auto left = random() % 16; left > 0; --left) html += pieces[random() % std::size(pieces)];
        ASSERT_EQ(htmlToText(html), byExpressions(html)) << "from: " << html;
    }
}

TEST(HtmlToText, TakesAnyLength) {
    constexpr int count = 300000;
    const auto repeat = [](std::string_view piece) {
        std::string out;
        for (int i = 0; i < count; ++i) out += piece;
        return out;
    };
    EXPECT_EQ(htmlToText("a<!--" + repeat("x") + "-->b"), "ab");
    for (const std::string_view piece : {"<", "\n<", "\n ", "<!--", "<script>", "&", "\r", " ", "\n<b> "})
        EXPECT_TRUE(htmlToText(repeat(piece) + ">" + repeat(" ") + "x").ends_with("x")) << piece;
}

TEST(TextToHtml, EscapesAndKeepsLines) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},         {"a\r\nb", "a<br>b"},
        {"a\rbc", "ac"},  {"a\r\r\nb", "a<br>b"},
        {"a\nb", "a\nb"}, {"'\"&<>", "'&quot;&amp;&lt;&gt;"},
    };
    for (const auto& [text, html] : cases) EXPECT_EQ(textToHtml(text), "<div>" + std::string(html) + "</div>") << text;
}

}  // namespace
}  // namespace ovx
