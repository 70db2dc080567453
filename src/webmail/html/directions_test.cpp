#include "webmail/html/directions.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {

TEST(Directions, AreThoseOfEachParagraphUnlessSomebodyHasChosenOne) {
    const std::pair<std::string, std::string> cases[] = {
        {"a <b>b</b><hr dir=rtl><DIV id=\"1\">c<div>d</div></div>",
         "a <b>b</b><hr dir=rtl><DIV dir=\"auto\" id=\"1\">c<div dir=\"auto\">d</div></div>"},
        {"<div DIR=rtl><div><p>a</div></div><p>b", "<div DIR=rtl><div><p>a</div></div><p dir=\"auto\">b"},
        {"<div style='Direction: rtl'><p>a</p></div><p>", "<div style='Direction: rtl'><p>a</p></div><p dir=\"auto\">"},
        {"<div dir=Auto>a<p>b</p></div>", "<div dir=Auto>a<p dir=\"auto\">b</p></div>"},
        {"<ul><li><div>a</div><ul></ul></ul><td>", "<ul dir=\"auto\"><li><div>a</div><ul></ul></ul><td dir=\"auto\">"},
    };
    for (const auto& [html, directed] : cases) EXPECT_EQ(withDirections(html), directed);
}

}  // namespace
}  // namespace ovx
