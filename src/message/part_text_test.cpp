#include "message/part_text.h"

#include <gmock/gmock.h>

#include "testing/message/test_emails.h"
namespace ovx {
namespace {

std::string multipart(std::string_view kind, std::initializer_list<std::string_view> parts) {
    const std::string boundary = std::string(kind) + std::to_string(parts.size());
    std::string text = "Content-Type: multipart/" + std::string(kind) + "; boundary=" + boundary + "\n\n";
    for (const std::string_view part : parts) text.append("--" + boundary + "\n").append(part) += '\n';
    return text + "--" + boundary + "--";
}

TEST(PartText, HoldsAllThatIsToBeRead) {
    const std::string_view one = "\none", two = "\ntwo", empty = "\n\n", picture = "Content-Type: image/png\n\nx",
                           html = "Content-Type: text/html\n\n<p>1</p>", more = "Content-Type: text/html\n\n<p>2</p>",
                           invitation = "Content-Type: text/calendar\n\nx", table = "Content-Type: text/csv\n\nx",
                           file = "Content-Disposition: attachment\n\nx",
                           named = "Content-Type: text/html; name=a\n\nx";
    using Texts = std::vector<std::string>;
    const struct {
        std::string mail;
        Texts plain, html;
    } cases[] = {
        {multipart("mixed", {one, picture, empty, picture, two, file}),
         {"one\r\n", "two"},
         {"<div>one</div>", "<div>two</div>"}},
        {multipart("mixed", {html, table, named, two}), {"1\r\n", "two"}, {"<p>1</p>", "<div>two</div>"}},
        {multipart("mixed", {multipart("alternative", {one, html}), multipart("alternative", {two, more})}),
         {"one\r\n", "two"},
         {"<p>1</p>", "<p>2</p>"}},
        {multipart("alternative", {one, multipart("mixed", {html, picture, more})}), {"one"}, {"<p>1</p>", "<p>2</p>"}},
        {multipart("alternative", {html, invitation}), {"1"}, {"<p>1</p>"}},
        {std::string(table), {"x\r\n"}, {"<div>x<br></div>"}},
    };
    const TestEmails emails;
    for (const auto& c : cases) {
        const auto mail = TestEmails::make(c.mail),
                   around = TestEmails::make("Content-Type: message/rfc822\n\n" + c.mail);
        ASSERT_TRUE(mail && around);
        for (const MailReader* reader : {&mail->getReader(), around->getReader().getPartNestedMessage(0)}) {
            EXPECT_EQ(readTexts(*reader, TextForm::plain), c.plain) << c.mail;
            EXPECT_EQ(readTexts(*reader, TextForm::html), c.html) << c.mail;
        }
    }
}

}  // namespace
}  // namespace ovx
