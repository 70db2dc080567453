#include "message/compose/mail_converter.h"

#include <gmock/gmock.h>

#include "core/text/base64.h"
#include "core/text/strings.h"
#include "testing/message/test_emails.h"
namespace ovx {
namespace {
using testing::HasSubstr;
using testing::MatchesRegex;

// Lines are divided by "\n" on both sides.
class MailConverterTest : public testing::Test {
protected:
    std::string convert(std::string_view text) {
        const EmailPtr source = TestEmails::make(text);
        result_ = converter_.convert(*source, EmailAddress("admin@example.org"));
        if (!result_) return "failed";
        std::string changed = TestEmails::textOf(*result_);
        replaceAll(changed, "\r\n", "\n");
        return changed;
    }
    static StringCompare endsWith(std::string_view end) {
        StringCompare compare;
        compare.type.value = StringCompare::endsWith;
        compare.setText(end);
        return compare;
    }

    TestEmails emails_;
    MailConverter converter_;
    EmailPtr result_;
};

TEST_F(MailConverterTest, EditsFieldsOfTheHeader) {
    const struct {
        std::string_view name, value, before, after;
    } cases[] = {
        {"Subject", "[list] ####ORIGHEADERTEXT####", "Subject: old\nX: y\n", "Subject: [list] old\nX: y\n"},
        {"Subject", "[list] ####ORIGHEADERTEXT####", "subject:old\n\t more\nX: y\n",
         "Subject: [list] old more\nX: y\n"},
        {"Subject", "[list] ####ORIGHEADERTEXT####", "X: y\n", "X: y\nSubject: [list] \n"},
        {"To", "new", "Topic: t\nTo: a,\n b\nTo: c\n d\n", "Topic: t\nTo: new\n"},
        {" To ", " new ", "", "To: new\n"},
    };
    for (const auto& [name, value, before, after] : cases) {
        converter_ = {};
        converter_.addHeaderEdit(name, value);
        EXPECT_EQ(convert(std::string(before) + "\nTo: body\n"), std::string(after) + "\nTo: body\n");
    }
    converter_.addStandardHeaderEdit(StandardHeader::replyTo, "list@example.org");
    EXPECT_EQ(convert("From: a\n\n"), "From: a\nTo: new\nReply-To: list@example.org\n\n");
}

TEST_F(MailConverterTest, FoldsALongFieldAtItsBlanks) {
    converter_.addHeaderEdit("Subject", "new ####ORIGHEADERTEXT####");
    std::string before = "Subject:", after = "Subject: new";
    const std::string word = " =?utf-8?B?" + base64Encode(std::string(45, 'x')) + "?=";
    for (int i = 0; i < 40; ++i) {
        before += "\n" + word;
        after += word;
    }
    const std::string changed = convert(before + "\n\n");
    std::string unfolded = changed;
    replaceAll(unfolded, "\n ", " ");
    EXPECT_EQ(unfolded, after + "\n\n");
    EXPECT_EQ(std::count(changed.begin(), changed.end(), '\n'), 5);
}

constexpr std::string_view mixed =
    "Subject: s\nContent-Type: multipart/mixed; boundary=b\n\n"
    "--b\nContent-Type: text/plain\n\ntext\n\n"
    "--b\nContent-Type: image/png; name=one.png\nContent-Disposition: attachment; "
    "filename=\"one.png\"\n\nContent-Type: 1\n\n"
    "--b\nContent-Type: application/x;\n name=two.exe; a=\"\\\"\"\n\n2\n\n--b--\n";

TEST_F(MailConverterTest, StripsAttachmentsAndLeavesANotice) {
    converter_.setStripAllAttachments(true);
    converter_.setStripNotice(true, "Removed from ####SUBJECT####:\r\n####REMOVEDATTACHMENTS####end", "");
    EXPECT_THAT(convert(mixed),
                MatchesRegex("Subject: s\nContent-Type: multipart/mixed; boundary=b\n\n"
                             "--b\nContent-Type: text/plain\n\ntext\n\n"
                             "--b\nContent-Type: text/plain;\n\tname=\"removed_attachments_[0-9]+.txt\"\n"
                             "Content-Transfer-Encoding: 7bit\nContent-Disposition: attachment;\n"
                             "\tfilename=\"removed_attachments_[0-9]+.txt\"\n\n"
                             "Removed from s:\n\tone.png\n\ttwo.exe\nend\n\n--b\n\n--b--\n"));
    EXPECT_THAT(result_->getStrippedParts(), testing::ElementsAre("one.png", "two.exe"));
}

TEST_F(MailConverterTest, KeepsATextThatGoesOnBehindAPicture) {
    const std::string below = "--b\nContent-Type: text/html\n\nmore\n\n--b\nContent-Type: text/html\n\nend\n\n--b--\n";
    std::string mail(mixed);
    replaceAll(mail, "--b--\n", below);
    converter_.addStripCondition(endsWith(".html"));
    EXPECT_EQ(convert(mail), mail);
    converter_.setStripAllAttachments(true);
    EXPECT_THAT(convert(mail), testing::EndsWith("text\n\n--b\n\n--b\n\n" + below));
    for (const std::string file : {"; name=a.html", "\nContent-Disposition: attachment"}) {
        std::string page(mail);
        replaceAll(page, "\n\nend", file + "\n\nend");
        EXPECT_THAT(convert(page), testing::EndsWith("more\n\n--b\n\n--b--\n")) << file;
    }
}

TEST_F(MailConverterTest, StripsSingleParts) {
    converter_.addStripPart(1);
    converter_.addStripPart(9);
    converter_.addStripCondition(endsWith(".EXE"));
    converter_.setStripNotice(false, "notice", "notice");
    std::string expected(mixed);
    replaceAll(expected, "Content-Type: text/plain\n\ntext\n\n", "\n");
    replaceAll(expected, "Content-Type: application/x;\n name=two.exe; a=\"\\\"\"\n\n2\n\n", "\n");
    EXPECT_EQ(convert(mixed), expected);
    EXPECT_THAT(result_->getStrippedParts(), testing::ElementsAre("Text Body", "two.exe"));
}

TEST_F(MailConverterTest, StripsAMailThatIsNothingButAnAttachment) {
    const std::string_view mail = "Content-Type: application/x;\n name=a.exe\nSubject: s\n\nvirus\n";
    const std::string_view rest =
        "Subject: s\nContent-Type: text/plain;\n\tcharset=\"utf-8\"\n"
        "Content-Transfer-Encoding: 8bit\n\ngone\n";
    converter_.setStripNotice(true, "", "gone");
    converter_.setStripAllAttachments(true);
    EXPECT_EQ(convert(mail), rest);
    EXPECT_THAT(result_->getStrippedParts(), testing::Contains("Entire Email Contents"));
    converter_.setStripAllAttachments(false);
    converter_.addStripPart(0);
    EXPECT_EQ(convert(mail), rest);
}

TEST_F(MailConverterTest, RenamesAttachments) {
    converter_.addRenameRule(endsWith(".png"), "new \"1\".txt");
    converter_.addRenameRule(endsWith(".exe"), "2.txt");
    std::string expected(mixed);
    replaceAll(expected, "image/png; name=one.png", "image/png; \n\tname=\"new \\\"1\\\".txt\"");
    replaceAll(expected, "attachment; filename=\"one.png\"", "attachment; \n\tfilename=\"new \\\"1\\\".txt\"");
    replaceAll(expected, "application/x;\n name=two.exe; a=", "application/x; \n\tname=\"2.txt\"; \n\ta=");
    EXPECT_EQ(convert(mixed), expected);
    // An encoded name would win over a plain one.
    EXPECT_EQ(convert("Content-Type: a/b; name=x.exe\nContent-Disposition: inline; filename*=utf-8''x.exe\n\n"),
              "Content-Type: a/b; \n\tname=\"2.txt\"\nContent-Disposition: inline; \n\tfilename=\"2.txt\"\n\n");
}

TEST_F(MailConverterTest, SignsInTheEncodingOfThePart) {
    converter_.setSignature("a=b", "<b>html</b>");
    EXPECT_EQ(convert("A: b\n\nbody\n"), "A: b\n\nbody\na=b\n\n");
    const std::string quoted = "Content-Transfer-Encoding: Quoted-Printable\n\n";
    EXPECT_EQ(convert(quoted + "body"), quoted + "body\na=3Db\n\n");
    EXPECT_EQ(convert(quoted + "body="), quoted + "body=\n\na=3Db\n\n");

    const std::string bytes(100, 'x');
    const std::string lines = base64Encode(bytes).insert(30, "\n"),
                      joined = base64Encode(bytes + "\r\n<b>html</b>\r\n").insert(152, "\n");
    const std::string encoded = "Content-Type: text/html\nContent-Transfer-Encoding: base64\n\n";
    EXPECT_EQ(convert(encoded + lines), encoded + joined.substr(0, 76) + "\n" + joined.substr(76) + "\n\n");

    const std::string both =
        "Content-Type: multipart/alternative; boundary=b\n\n--b\n\n%--b\nContent-Type: text/html\n\n<p>\n%--b--\n";
    std::string before = both, after = both;
    replaceAll(before, "%", "");
    after.replace(after.find('%'), 1, "a=b\n\n");
    after.replace(after.find('%'), 1, "<b>html</b>\n\n");
    EXPECT_EQ(convert(before), after);
}

TEST_F(MailConverterTest, LeavesSignedAndEncryptedPartsAlone) {
    converter_.setSignature("a=b", "<b>html</b>");
    converter_.setAddHtmlBody(true);
    for (const std::string kind : {"signed", "encrypted"}) {
        const std::string sealed = "Content-Type: multipart/" + kind + "; boundary=s\n\n--s\n\ntext\n--s--\n";
        EXPECT_EQ(convert(sealed), sealed);
        const std::string inside = "Content-Type: multipart/mixed; boundary=b\n\n--b\n" + sealed + "--b--\n";
        EXPECT_EQ(convert(inside), inside);
    }
}

TEST_F(MailConverterTest, WritesIntoNoFileThatCameWithAMail) {
    converter_.setSignature("bye", "<b>bye</b>");
    const auto wrap = [](std::string_view part) {
        return "Content-Type: multipart/mixed; boundary=b\n\n--b\n" + std::string(part) + "--b--\n";
    };
    for (const std::string file :
         {"Content-Type: text/csv\n\n1,2\n", "Content-Type: text/calendar; method=REQUEST\n\nBEGIN:VCALENDAR\n",
          "Content-Type: text/plain\nContent-Disposition: attachment\n\n1\n",
          "Content-Type: text/plain; name=notes.txt\n\n1\n", "Content-Disposition: inline; filename=a.html\n\n1\n",
          "Content-Type: text/html\nContent-Disposition: attachment\n\n1\n", "Content-Type: text/x\n\n1\n"}) {
        for (const bool addsHtml : {false, true}) {
            converter_.setAddHtmlBody(addsHtml);
            EXPECT_EQ(convert(file), file);
            EXPECT_EQ(convert(wrap(file)), wrap(file));
        }
        converter_.setAddHtmlBody(false);
        EXPECT_EQ(convert(wrap(file + "--b\n\ntext\n")), wrap(file + "--b\n\ntext\nbye\n\n"));  // that alone
    }
    const std::string folder =
        "Content-Type: multipart/mixed; boundary=c\nContent-Disposition: attachment\n\n"
        "--c\n\ntext\n--c--\n";
    EXPECT_EQ(convert(wrap(folder)), wrap(folder));
}

TEST_F(MailConverterTest, WritesATextAnewWhenItCannotHoldTheSignature) {
    converter_.setSignature("gr\xC3\xBC\xC3\x9F", "");
    const std::string latin = "Content-Type: text/plain; charset=iso-8859-1; format=flowed\n\nsch\xF6n\n";
    const std::string utf8 =
        "Content-Type: text/plain;\n\tcharset=\"utf-8\";\n\tformat=\"flowed\"\n"
        "Content-Transfer-Encoding: quoted-printable\n\nsch=C3=B6n\ngr=C3=BC=C3=9F\n\n";
    EXPECT_EQ(convert("Subject: \xF6\n" + latin), "Subject: \xC3\xB6\nMIME-Version: 1.0\n" + utf8);
    const std::string start = "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-ID: <1>\n", end = "--b--\n";
    EXPECT_EQ(convert(start + latin + end), start + utf8 + end);
    for (const std::string encoding : {"", "Content-Transfer-Encoding: 7BIT\n"})
        EXPECT_THAT(convert("Content-Type: text/plain; charset=utf-8\n" + encoding + "\nhi\n"),
                    testing::EndsWith("Content-Transfer-Encoding: quoted-printable\n\nhi\ngr=C3=BC=C3=9F\n\n"));
    const std::string eightBit = "Content-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: 8bit\n\nhi\n";
    EXPECT_EQ(convert(eightBit), eightBit + "gr\xC3\xBC\xC3\x9F\n\n");
    // On mainframes a "%" ends lines, but not the fields of a header.
    EXPECT_THAT(convert("X: \xC6\r%\xC6\nContent-Type: text/plain; charset=cp500\n\nhi\n"),
                HasSubstr("X: \xC3\x86\r%\xC3\x86\n"));
}

TEST_F(MailConverterTest, BeginsNoPartWithALineOfAText) {
    converter_.setSignature("\xC3\xBC", "");
    const std::string text = base64Encode("a\r\n--b\r\nContent-Type: x/y\r\n");
    EXPECT_THAT(convert("Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/plain; charset=latin1\n"
                        "Content-Transfer-Encoding: base64\n\n" +
                        text + "\n--b--\n"),
                HasSubstr("\na\n=2D-b\nContent-Type: x/y\n"));
    converter_.setSignature("--\r\n--b\r\nContent-Type: x/y", "");
    EXPECT_THAT(convert("Content-Type: multipart/mixed; boundary=b\n\n--b\n\na\n--b--\n"),
                HasSubstr("\na\n--\n --b\nContent-Type: x/y\n"));
}

TEST_F(MailConverterTest, KnowsAllPartsOfALargeMailAfterAChange) {
    std::string text = "Content-Type: multipart/mixed; boundary=b\n\n";
    for (int i = 0; i < 1000; ++i) text += "--b\nContent-Type: image/png; name=a.png\n\nx\n";
    EmailPtr mail = TestEmails::make(text + "--b--\n");
    converter_.addHeaderEdit("Subject", "s");
    ASSERT_TRUE(converter_.convertAndReplace(mail, EmailAddress()));
    EXPECT_FALSE(mail->getReader().isCutShort());
}

TEST_F(MailConverterTest, KeepsTheBytesOfWhatItCannotDecode) {
    converter_.setSignature("\xC2\xA9 us", "");
    converter_.setAddHtmlBody(true);
    const std::string korean = "Content-Type: text/plain; charset=ISO-2022-KR\n\n\x1B$)C\x0EGQ\x0F\n";
    EXPECT_EQ(convert(korean), korean + "? us\n\n");
    for (const std::string_view type : {"application/pdf", "text/plain; charset=UTF-16"}) {
        const std::string mail =
            "Content-Type: " + std::string(type) + "\nContent-Transfer-Encoding: base64\n\n//5hAA==\n";
        EXPECT_EQ(convert(mail), mail);
    }
}

TEST_F(MailConverterTest, PutsHtmlBesideAText) {
    converter_.setAddHtmlBody(true);
    EXPECT_THAT(
        convert("Subject: s\nMIME-Version: 1.0\nContent-Type: text/plain; charset=iso-8859-1\n\n1 < \xF6\n2\n"),
        MatchesRegex("Subject: s\nMIME-Version: 1.0\nContent-Type: multipart/alternative;\n\tboundary=\"[^\"]+\"\n\n"
                     "--[^\n]+\nContent-Type: text/plain;\n\tcharset=\"utf-8\"\n"
                     "Content-Transfer-Encoding: quoted-printable\n\n1 < =C3=B6\n2\n\n"
                     "--[^\n]+\nContent-Type: text/html;\n\tcharset=\"utf-8\"\n"
                     "Content-Transfer-Encoding: quoted-printable\n\n<div>1 &lt; =C3=B6<br>2<br></div>\n\n"
                     "--[^\n]+--\n\n"));
}

TEST_F(MailConverterTest, EncodesWhatAHeaderCannotHold) {
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"Subject", "a\tb\r\nBcc: c", "a b  Bcc: c"},
        {"Subject", "gr\xC3\xBC\xC3\x9F", "=?utf-8?B?Z3LDvMOf?="},
        {"Subject", "=?utf-8?Q?a=0D=0ABcc:_b?=", "a  Bcc: b"},
        {"Subject", "[l] =?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=", "[l] =?ISO-2022-JP?B?GyRCRnxLXBsoQg==?="},
        {"Subject", "\xC3\xBC =?x?Q?=1B?= =?x?Q?=FF?= a", "=?utf-8?B?w7wg?= =?x?Q?=1B?= =?x?Q?=FF?= a"},
        {"From", "=?x?Q?=1B?= <j@b.example>", "\"=?x?Q?=1B?=\" <j@b.example>"},
        {"From", "J\xC3\xB6rg, B <j@b.example>", "\"B\" <j@b.example>"},
        {"To", "\"J\xC3\xB6rg\" <j@b.example>, k@b.example", "\"=?utf-8?B?SsO2cmc=?=\" <j@b.example>, <k@b.example>"},
    };
    for (const auto& [name, value, expected] : cases) {
        MailConverter converter;
        converter.addHeaderEdit(name, value);
        const EmailPtr mail = converter.convert(*TestEmails::make("A: b\n\n"), EmailAddress());
        ASSERT_TRUE(mail);
        EXPECT_THAT(TestEmails::textOf(*mail),
                    ::testing::HasSubstr(std::string(name) + ": " + std::string(expected) + "\r\n"));
    }
    converter_.addHeaderEdit("Subject", "\xC3\xBC ####ORIGHEADERTEXT####");
    EXPECT_EQ(convert("Subject: \xF6\n\n"), "Subject: =?utf-8?B?w7wgw7Y=?=\n\n");
    const std::string type = "Content-Type: text/plain; charset=koi8-r\n\n";
    EXPECT_EQ(convert("Subject: \xC4\xC1\n" + type), "Subject: =?utf-8?B?w7wg0LTQsA==?=\n" + type);
}

// Nobody knows its parts, but its lines are there.
TEST_F(MailConverterTest, EditsTheRawHeaderOfAMessageThatCannotBeUnderstood) {
    EmailPtr mail = TestEmails::make("A: b\nC: d\n\nbody");
    mail->getReader().replaceWithBadEmailNotice();
    MailConverter signing, editing, stripping;
    signing.setSignature("s", "s");
    EXPECT_FALSE(signing.convertAndReplace(mail, EmailAddress()));
    editing.addHeaderEdit("A", "x");
    stripping.addStripPart(0);
    stripping.setStripNotice(true, "", "gone");
    EXPECT_THAT(TestEmails::textOf(*stripping.convert(*mail, EmailAddress())),
                ::testing::AllOf(::testing::StartsWith("A: b\r\nC: d\r\nContent-Type: text/plain"),
                                 ::testing::EndsWith("\r\n\r\ngone\r\n")));
    ASSERT_TRUE(editing.convertAndReplace(mail, EmailAddress()));
    EXPECT_EQ(TestEmails::textOf(*mail), "A: x\r\nC: d\r\n\r\nbody\r\n");
}

TEST_F(MailConverterTest, KeepsTheEnvelopeAndReplacesOnSuccessAlone) {
    EmailPtr mail = TestEmails::make("A: b\n\nbody", true);
    mail->setEnvelopeSender(EmailAddress("a@example.org"));
    mail->setSenderTrusted(false);
    const Email* before = mail.get();
    converter_.addHeaderEdit("A", "c");
    ASSERT_TRUE(converter_.convertAndReplace(mail, EmailAddress()));
    EXPECT_EQ(TestEmails::textOf(*mail), "A: c\r\n\r\nbody\r\n");
    EXPECT_EQ(mail->getEnvelopeSender().getAddress(), "a@example.org");
    EXPECT_TRUE(mail->wasSenderTrustedAtCreation() && !mail->isSenderTrusted());

    ASSERT_TRUE(platform::removeFile(mail->getTempFilePath()));
    before = mail.get();
    EXPECT_FALSE(converter_.convertAndReplace(mail, EmailAddress()));
    EXPECT_EQ(mail.get(), before);
}

}  // namespace
}  // namespace ovx
