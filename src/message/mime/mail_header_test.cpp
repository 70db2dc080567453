#include "message/mime/mail_header.h"

#include <gtest/gtest.h>

#include "message/mime/address_list.h"
#include "message/mime/encoded_words.h"
#include "message/mime/mail_header_envelope.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {

template <class Header = MailHeader>
Header read(std::initializer_list<std::string_view> lines) {
    Header header;
    for (const auto line : lines) header.addLine(line);
    header.finish();
    return header;
}
std::string parametersOf(const std::vector<HeaderParameter>& list) {
    std::string out;
    for (const auto& p : list) out += p.name + "=" + p.value + "|";
    return out;
}

TEST(MailHeaderTest, TakesStructuredValuesApart) {
    const struct {
        std::string_view field, type, subtype, parameters;
    } cases[] = {
        {"text/plain", "text", "plain", "charset=us-ascii|"},
        {"text/html; format=flowed", "text", "html", "format=flowed|"},
        {" multipart / mixed ; boundary=\"a;b \\\"c\" (x;y=z)", "multipart", "mixed", "boundary=a;b \"c|"},
        {"text/plain; charset=utf-8 (Unicode); x = y z ", "text", "plain", "charset=utf-8|x=y z|"},
        {"text/plain; charset=a; CHARSET=b", "text", "plain", "charset=a|"},
        {"te xt/plain; a=b", "", "", "a=b|"},
        {"te xt/plain", "te xt", "plain", "charset=us-ascii|"},
        {"text/pla in; a=b", "text", "", "a=b|"},
        {"text(a\\)b)/plain; =x; a b=c; d=\"e\" f=g; h=i", "text", "plain", "d=ef=g; h=i|"},
        {"a/b; c; d=\"open", "a", "b", "d=open|"},
        {"a/b; c=d; e=\\", "a", "b", "c=d|e=|"},
        {"", "", "", "charset=us-ascii|"},
    };
    for (const auto& c : cases) {
        const auto header = read({"Content-Type:" + std::string(c.field)});
        EXPECT_EQ(header.getMediaType(), c.type) << c.field;
        EXPECT_EQ(header.getMediaSubtype(), c.subtype) << c.field;
        EXPECT_EQ(parametersOf(header.getContentTypeParameters()), c.parameters) << c.field;
    }
}

TEST(MailHeaderTest, KeepsTheFieldsOfABody) {
    const auto header = read({"content-id: x <a@b> y", "Content-Disposition: Attachment; filename=f",
                              "CONTENT-TRANSFER-ENCODING :\tBase64 ", "Content-Length: 12a", "Content-MD5: m",
                              "Content-Language: de", "Content-Location: l", "Content-Description: d", "\te"});
    EXPECT_EQ(header.getContentId(), "a@b");
    EXPECT_EQ(header.getDisposition(), "Attachment");
    ASSERT_TRUE(header.findDispositionParameter("FILENAME"));
    EXPECT_EQ(*header.findDispositionParameter("FILENAME"), "f");
    EXPECT_EQ(header.getContentTransferEncoding(), "Base64");
    EXPECT_EQ(header.getContentLength(), 0u);
    EXPECT_EQ(header.getContentMD5() + header.getContentLanguage() + header.getContentLocation(), "mdel");
    EXPECT_EQ(header.getContentDescription(), "d e");
}

TEST(MailHeaderTest, UnfoldsLostBlanksButEndsAtTheEmptyLine) {
    const auto header = read<MailHeaderEnvelope>({"To: a@x,", "b@x, ", "Subject: s", "Cc: c@x,", "", "d@x"});
    EXPECT_EQ(header.getTo().size(), 2u);
    EXPECT_EQ(header.getSubject(), "s");
    EXPECT_EQ(header.getCc().size(), 1u);

    MailHeader open;
    EXPECT_TRUE(open.addLine("To: a@x,"));
    EXPECT_FALSE(open.addLine(""));
    EXPECT_TRUE(open.isComplete());
}

TEST(MailHeaderTest, ReadsABlockFromAFile) {
    TestFolder folder;
    ASSERT_TRUE(platform::replaceFile(folder / "mail", "Subject: 1\r\nSubject: 2\r\n\r\nbody\r\n"));
    MailHeaderEnvelope header;
    EXPECT_TRUE(header.readFile(folder / "mail"));
    EXPECT_EQ(header.getSubject(), "1");
    header.reset();
    EXPECT_TRUE(header.readFile(folder / "mail", 3));  // the file ends the block
    EXPECT_TRUE(header.isComplete());
    EXPECT_FALSE(header.readFile(folder / "mail", 5));
}

TEST(MailHeaderTest, CutsFoldedFieldsAtTheirLimit) {
    const std::string line(10240, 'x');
    EXPECT_TRUE(read<MailHeaderEnvelope>({"X-Other: " + line, " y"}).isOverlong());
    const auto known = read<MailHeaderEnvelope>({"Subject: " + line, " y"});
    EXPECT_FALSE(known.isOverlong());
    EXPECT_EQ(known.getSubject(), line);
}

TEST(MailHeaderTest, UnderstandsTheEnvelope) {
    const auto header = read<MailHeaderEnvelope>(
        {"Received: from a\x01 by b", "Date: Fri, 5 Jan 2024 <x>", "From: <a@x> (me), b@x", "In-Reply-To: <1@x>",
         "In-Reply-To: see <2@x>", "Message-ID: 3@x\xFF", "X-Priority: 1 (Highest)", "X-Mailer: m", "Bad Name: n",
         "X-QBWebMail-Draft: 17", "Disposition-Notification-To: r@x"});
    EXPECT_EQ(header.getTraceLines(), std::vector<std::string>{"from a by b"});
    EXPECT_EQ(header.getDate(), "Fri, 5 Jan 2024 x");
    EXPECT_EQ(header.getFrom().getAddress(), "a@x");
    EXPECT_EQ(header.getInReplyTo(), "1@x");
    EXPECT_EQ(header.getMessageId(), "3@x");
    EXPECT_EQ(header.getPriority(), MailHeaderEnvelope::highPriority);
    EXPECT_EQ(parametersOf(header.getOtherHeaders()), "X-Mailer=m|");
    EXPECT_EQ(header.getDraftNumber(), 17u);
    EXPECT_EQ(header.getReadReceiptAddress().getAddress(), "r@x");
    for (const auto& [value, priority] : std::initializer_list<std::pair<std::string, int>>{{"X-Priority: 2", 2},
                                                                                            {"X-Priority: 3", 1},
                                                                                            {"X-Priority: 5", 0},
                                                                                            {"X-Priority: x", 2},
                                                                                            {"Importance: Low", 0},
                                                                                            {"Importance: HIGH (x)", 2},
                                                                                            {"Importance: x", 1}})
        EXPECT_EQ(read<MailHeaderEnvelope>({value}).getPriority(), priority) << value;
}

TEST(MailHeaderTest, LimitsWhatItKeeps) {
    MailHeaderEnvelope header;
    std::string many = "To: ";
    for (int i = 0; i < 1001; ++i) many += "a" + std::to_string(i) + "@x,";
    for (int i = 0; i < 21; ++i) header.addLine("Received: x"), header.addLine("X-" + std::to_string(i) + ": x");
    header.addLine(many);
    header.finish();
    EXPECT_EQ(header.getTraceCount(), 21);
    EXPECT_EQ(header.getTraceLines().size(), 20u);
    EXPECT_EQ(header.getOtherHeaders().size(), 20u);
    EXPECT_TRUE(header.hasMoreOtherHeaders());
    EXPECT_EQ(header.getTo().size(), 1000u);
}

TEST(MailHeaderTest, ReadsAddressLists) {
    const std::string longWord = "=?utf-8?B?" + std::string(200, 'A') + "?=";
    const struct {
        std::string text, expected;  // name<address> of each
    } cases[] = {
        {"a@x, \"Doe, John\" <b@x>, friends: c@x;", "<a@x> Doe, John<b@x> <c@x>"},
        {"<a@x> (me), b@x", "<a@x> <b@x>"},
        {"undisclosed-recipients:;", ""},
        {"John Doe, a@x", "JohnDoe<> <a@x>"},
        {"a@x, John Doe", "<a@x> John Doe<>"},
        {"John \"Q\" Doe <a@x>", "John QDoe<a@x>"},
        {"\"john.doe\"@x, b@x", "<john.doe@x> <b@x>"},
        {"\"a, b\"@x, C <\"c (d)\"@x>, <\"e\"@x>", "<\"a, b\"@x> C<\"c (d)\"@x> <e@x>"},
        {"g: a@x, B <b@x>; c@x", "<a@x> B<b@x> <c@x>"},
        {"A (x\\)y) <a@x> junk, <b(c)@x", "A<a@x> <b@x>"},
        {"\"a\\\"b\" <a@x>", "a\"b<a@x>"},
        {longWord + " <a@x>", longWord + "<a@x>"},
        {std::string(200, 'n') + " <a@x>", std::string(100, 'n') + "<a@x>"},
        {"<j\xC3\xB6rg@x>, <j\xF6rg@x>", "<j\xC3\xB6rg@x> <jrg@x>"},
        {" ,;, ", ""},
    };
    for (const auto& c : cases) {
        std::vector<EmailAddress> list;
        parseAddressList(c.text, list);
        std::string found;
        for (const auto& a : list)
            found.append(found.empty() ? "" : " ")
                .append(a.getPersonalName())
                .append("<")
                .append(a.getAddress())
                .append(">");
        EXPECT_EQ(found, c.expected) << c.text;
    }
}

TEST(MailHeaderTest, DecodesEncodedWords) {
    const struct {
        std::string text, decoded;
        bool found;
    } cases[] = {
        {"a =?utf-8?B?w6Q=?= b", "a \xC3\xA4 b", true},
        {"=?utf-8?Q?a_b=3D?=  =?utf-8?q?c?=", "a b=c", true},
        {"=?utf-8?Q?a?= =b", "a=b", true},
        {"=?iso-8859-1?Q?=E4?=", "\xC3\xA4", true},
        {"=?gb2312?B?1tC5?= =?GB2312?Q?=FA?=", "中国", true},
        {"=?utf-8?B?abc?=x", "x", true},
        {"=?utf-8?X?abc?=", "=?utf-8?X?abc?=", false},
        {"=?utf-8?Q?=41?=", "A", true},
        {"=?utf-8?B?DQoA?=", "###", true},
        {"x =?utf-8?Q?open", "x =?utf-8?Q?open", false},
        {"a = b ?", "a = b ?", false},
        {"=?utf-8?Q?\?=|", "|", true},
    };
    for (const auto& c : cases) {
        std::string text = c.text;
        EXPECT_EQ(decodeEncodedWords(text), c.found) << c.text;
        EXPECT_EQ(text, c.decoded) << c.text;
    }
    std::string hostile = "=?" + std::string(1 << 20, 'x') + "?Q?a?=";  // hours if each word looked it up
    for (int i = 0; i < 1 << 17; ++i) hostile += "=???";
    EXPECT_TRUE(decodeEncodedWords(hostile));
}

}  // namespace
}  // namespace ovx
