/*
 * Checks the conversions in both directions and the decoding of references with tables of input
 * and expected output. Each loop prints the input when a case fails, so a new case needs only a
 * new row. The columns are tested by a round trip, which therefore depends on both conversions.
 */
#include "message/html/html_text.h"

#include <gtest/gtest.h>

#include "message/html/html_entities.h"
namespace ovx {
namespace {

TEST(HtmlToText, LaysOutWhatABrowserShows) {
    // In the row with the empty cell, c must still begin a new line. In the "MsoNormal" row the
    // hard blank counts as text and so keeps its own line.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"<div>Hello,</div><div>see you at 5</div>", "Hello,\r\nsee you at 5"},
        {"<div>a</div>\r\n<DIV>b<BR></DIV><div><br></div><div>c</div>", "a\r\nb\r\n\r\nc"},
        {"<ul><li>one<li>two</ul>after", "one\r\ntwo\r\nafter"},
        {"<div>Yes.</div><div><hr>From: ann</div>", "Yes.\r\n\r\nFrom: ann"},
        {"<table><tr><td>a</td><td>b</td></tr>\n<tr><th>c<th>d</table>", "a b\r\nc d"},
        {"<h1>Title</h1><p>one\r\n  line</p>\n<p>two</p>", "Title\r\n\r\none line\r\n\r\ntwo"},
        {"<table><tr><td><p>a</p></td>\n<td><div>b</div></td></tr><tr><td></td><td>c</td></tr></table>d",
         "a b\r\nc\r\nd"},
        {"<p class=MsoNormal>a</p><p class=MsoNormal>&nbsp;</p><p class=MsoNormal>b</p>", "a\r\n \r\nb"},
        {"<pre>a\r\n  b\n</pre>c", "a\r\n  b\r\nc"},
        {"a<br><br><br><br><br>b", "a\r\n\r\n\r\nb"},
        {"a&nbsp;&nbsp;b &lt;b&gt; &amp;lt; &#8364;&euro;", "a  b <b> &lt; €€"},
        {"a<!-- > <b> -->b<SCRIPT>if (a<b) x</SCRIPT><style>p{}</style>c < d", "abc < d"},
        {"<title>t</title><body><b>bo</b>ld", "bold"},
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(htmlToText(html), text) << html;
}

TEST(HtmlEntities, AreReadAsBrowsersReadThem) {
    // Without its semicolon "&eacute" is still expected to resolve, but "&hellip" is not, and
    // "&copy" stays when "=" follows, as in the query of a link.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"caf&eacute;", "café"},
        {"caf&eacute", "café"},
        {"&Eacute;&CounterClockwiseContourIntegral;", "É∳"},
        {"?a=1&copy=2", "?a=1&copy=2"},
        {"&hellip &hellip;", "&hellip …"},
        {"&#xE9;&#233&#146;&#0;", "éé’\uFFFD"},
        {"&;&#;&#x;&unheardof;&", "&;&#;&#x;&unheardof;&"},
    };
    for (const auto& [text, decoded] : cases) EXPECT_EQ(decodeHtmlEntities(text), decoded) << text;
}

TEST(TextToHtml, EscapesAndKeepsLines) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},         {"a\r\nb", "a<br>b"},
        {"a\rbc", "ac"},  {"a\r\r\nb", "a<br>b"},
        {"a\nb", "a\nb"}, {"'\"&<>", "'&quot;&amp;&lt;&gt;"},
    };
    for (const auto& [text, html] : cases) EXPECT_EQ(textToHtml(text), "<div>" + std::string(html) + "</div>") << text;
}

TEST(TextToHtml, KeepsColumns) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"a b", "a b"},
        {"Item   Price\r\nTée\t3\r\n\t  x", "Item   Price\r\nTée     3\r\n          x"},
        {"  a\r\n b", "  a\r\n b"},
    };
    // Hard and ordinary blanks both come back as blanks and "<br>" as CR LF, so the result shows
    // the columns a reader sees.
    for (const auto& [text, shown] : cases) EXPECT_EQ(htmlToText(textToHtml(text)), shown) << text;
    EXPECT_EQ(textToHtml("a b  c"), "<div>a b \u00A0c</div>") << "long rows go on in the next line";
    // Room for 401024 blanks expands 50128 tabs, and the other 49872 give one blank each. At 1.5
    // bytes on average that is 676355 bytes with the tags; full expansion would take 1200011.
    EXPECT_LT(textToHtml(std::string(100'000, '\t')).size(), 1'000'000u) << "a mail of tabs alone";
}

}  // namespace
}  // namespace ovx
