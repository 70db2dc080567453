#include "message/mail_reader.h"

#include <gtest/gtest.h>

#include "core/text/strings.h"
#include "testing/message/test_emails.h"
namespace ovx {
namespace {

// Lines are divided by "\n".
std::unique_ptr<MailReader> read(std::string_view text) {
    auto reader = std::make_unique<MailReader>();
    for (std::size_t end = 0; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
        end = std::min(text.find('\n'), text.size());
        reader->feedLine(text.substr(0, end));
    }
    reader->finishReading();
    return reader;
}
// "0 1 2*": the parts in their order; "*" marks an attached message, "t" and "h" the texts that are shown.
std::string outline(const MailReader& reader) {
    std::string out;
    for (int i = 0; i < reader.getPartCount(); ++i) {
        out.append(out.empty() ? "" : " ").append(reader.getPartId(i));
        if (reader.isPartNestedMessage(i)) out += "*";
        if (i == reader.getTextPartIndex()) out += "t";
        if (i == reader.getHtmlPartIndex()) out += "h";
    }
    return out;
}

constexpr std::string_view mixed = "Content-Type: multipart/mixed; boundary=b\n\n";

TEST(MailReaderTest, SeesTheStructure) {
    const struct {
        std::string_view name, text, outline;
    } cases[] = {
        {"plain", "Subject: s\n\nbody", "1t"},
        {"html", "Content-Type: text/html\n\n<b>", "1h"},
        {"attachment alone", "Content-Type: image/png; name=a\n\nx", "1"},
        {"and without a name", "Content-Type: application/pdf\n\nx", "1"},
        {"alternative",
         "Content-Type: multipart/alternative; boundary=\"a b\"\n\n--a b\n\nplain\n--a b\nContent-Type: "
         "text/html\n\n<b>\n--a b--",
         "0 1t 2h"},
        {"nested",
         "Content-Type: multipart/mixed; boundary=b\n\n--b\n\nt\n--b\nContent-Type: multipart/mixed; boundary=c\n\n"
         "--c\n\n1\n--c\n\n2\n--c--\nepilogue\n--b\n\n3\n--b--\n--b\nepilogue",
         "0 1t 2 2.1 2.2 3"},
        {"text with a name is no text",
         "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/plain; name=a\n\nx\n"
         "--b\nContent-Type: text/x\n\ny\n--b--",
         "0 1 2t"},
        {"attached message",
         "Content-Type: multipart/mixed; boundary=b\n\n--b\n\nt\n--b\nContent-Type: message/rfc822\n\nSubject: "
         "inner\n\nbody\n--b--",
         "0 1t 2* 2.1"},
        {"attached message in several parts",
         "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: message/rfc822\n\nContent-Type: "
         "multipart/mixed; "
         "boundary=c\n\n--c\n\nx\n--c\nContent-Type: multipart/mixed; boundary=d\n\n--d\n\ny\n--b\n\nz\n--b--",
         "0 1* 1.0 1.1 1.2 1.2.1 2t"},
        {"attached header without an end",
         "Content-Type: multipart/report; boundary=b\n\n--b\n\nt\n--b\nContent-Type: message/rfc822\n\nSubject: "
         "inner\n--b--",
         "0 1t 2* 2.1"},
        {"empty attached message",
         "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: message/rfc822\n\n--b--", "0 1* 1.1"},
        {"digest",
         "Content-Type: multipart/digest; boundary=b\n\n--b\n\nSubject: 1\n\nx\n--b\nContent-Type: "
         "text/plain\n\ny\n--b--",
         "0 1* 1.1 2t"},
        {"no closing delimiter", "Content-Type: multipart/mixed; boundary=b\n\n--b\n\nx\n--b\n\ny", "0 1t 2"},
        {"two delimiters in a row", "Content-Type: multipart/mixed; boundary=b\n\n--b\n--b\n\nx\n--b--", "0 1t"},
        {"blanks behind a delimiter",
         "Content-Type: multipart/mixed; boundary=b\n\n--b\n\nx\n--b \t\n\ny\n--b-- \n--b\n\nz", "0 1t 2"},
        {"boundary in sections", "Content-Type: multipart/mixed; boundary*0=a; boundary*1=b\n\n--ab\n\nx", "0 1t"},
        {"message at the top", "Content-Type: message/rfc822\n\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\nx",
         "1* 1.0 1.1"},
        {"and another one in it", "Content-Type: message/rfc822\n\nContent-Type: message/rfc822\n\nA: b\n\nx",
         "1* 1.1* 1.1.1"},
        {"no body", "Subject: s", "1t"},
        {"the file ends the header of a part", "Content-Type: multipart/mixed; boundary=b\n\n--b\n\nx\n--b\nA: b",
         "0 1t 2"},
        {"multipart without a boundary", "Content-Type: multipart/mixed\n\n--b\n\nx", "1t"},
        {"a part without a boundary",
         "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: multipart/x\n\n--\n--b--", "0 1"},
        {"nothing between", "Content-Type: multipart/mixed; boundary=b\n\nno parts", "1t"},
    };
    for (const auto& c : cases) {
        const auto reader = read(c.text);
        EXPECT_EQ(outline(*reader), c.outline) << c.name;
        EXPECT_FALSE(reader->isBadEmailNotice()) << c.name;
    }
}

TEST(MailReaderTest, AttachedMessagesHaveReadersOfTheirOwn) {
    const auto reader =
        read(std::string(mixed) +
             "--b\nContent-Type: message/rfc822\n\nSubject: =?utf-8?Q?in=20ner?=\nContent-Type: "
             "multipart/alternative; boundary=c\n\n--c\n\nx\n--c\nContent-Type: text/html\n\ny\n--c--\n--b--");
    ASSERT_EQ(outline(*reader), "0 1* 1.0 1.1 1.2");
    const MailReader* inner = reader->getPartNestedMessage(1);
    EXPECT_EQ(outline(*inner), "1.0 1.1t 1.2h");
    EXPECT_TRUE(inner->isNested() && inner->isMultipart());
    EXPECT_EQ(inner->getDecodedSubject(), "in ner");
    EXPECT_TRUE(reader->isPartOfNestedMessage(2));
    EXPECT_FALSE(reader->isPartOfNestedMessage(1));
    EXPECT_FALSE(inner->isPartOfNestedMessage(0));
}

// Where each part stands in the file, found by cutting it out.
TEST(MailReaderTest, KnowsWhereThePartsAre) {
    TestEmails emails;
    const auto mail = TestEmails::make(
        std::string(mixed) +
        "preamble\n--b\nX: 1\n\none\ntwo\n--b\nContent-Type: multipart/mixed; boundary=c\n\n--c\n\nin\n"
        "--c--\nafter\n--b--\nepilogue");
    ASSERT_TRUE(mail);
    const std::string text = TestEmails::textOf(*mail);
    const MailReader& reader = mail->getReader();
    ASSERT_EQ(outline(reader), "0 1t 2 2.1");
    const auto header = [&](int i) { return text.substr(reader.getPartHeaderOffset(i), reader.getPartHeaderSize(i)); };
    const auto body = [&](int i) { return text.substr(reader.getPartBodyOffset(i), reader.getPartBodySize(i)); };
    EXPECT_EQ(header(0) + body(0), text);
    EXPECT_EQ(reader.getTotalSize(), text.size());
    EXPECT_EQ(reader.getPartLineCount(0), 18u);
    EXPECT_EQ(header(1), "X: 1\r\n\r\n");
    EXPECT_EQ(body(1), "one\r\ntwo");
    EXPECT_EQ(reader.getPartBodyLineCount(1), 2u);
    EXPECT_EQ(header(2), "Content-Type: multipart/mixed; boundary=c\r\n\r\n");
    EXPECT_EQ(body(2), "--c\r\n\r\nin\r\n--c--\r\nafter");
    EXPECT_EQ(header(3), "\r\n");
    EXPECT_EQ(body(3), "in");
}

TEST(MailReaderTest, LimitsPartsAndDepth) {
    std::string many(mixed);
    for (int i = 0; i < 10000; ++i) many += "--b\n\nx\n";
    const auto wide = read(many + "--b--");
    EXPECT_EQ(wide->getPartCount(), 2999);
    EXPECT_EQ(wide->getPartId(2998), "2998");
    EXPECT_TRUE(wide->hasUnreadParts() && wide->isCutShort());

    // Each level is a container of the next, by turns a multipart and a message.
    std::string deep;
    for (int i = 0; i < 5000; ++i)
        deep += "Content-Type: multipart/mixed; boundary=b" + std::to_string(i) + "\n\n--b" + std::to_string(i) +
                "\nContent-Type: message/rfc822\n\n";
    const auto nested = read(deep);
    EXPECT_FALSE(nested->isBadEmailNotice());
    EXPECT_GE(nested->getPartId(nested->getPartCount() - 1).size(), 100u);
    EXPECT_LT(nested->getPartCount(), 110);
    EXPECT_TRUE(nested->hasUnreadParts() && nested->isCutShort());
}

TEST(MailReaderTest, HasOneBudgetForAllHeaders) {
    std::string addresses, mail(mixed);
    for (int i = 0; i < 1000; ++i) addresses += "a,";
    for (int i = 0; i < 200; ++i)
        mail += "--b\nContent-Type: message/rfc822\n\nTo: " + addresses + "\nContent-Type: a/b; name=n\n\n";
    const auto reader = read(mail);
    ASSERT_EQ(reader->getPartCount(), 401);
    EXPECT_EQ(reader->getPartNestedMessage(1)->getEnvelope().getTo().size(), 1000u);
    EXPECT_EQ(reader->getPartNestedMessage(399)->getEnvelope().getTo().size(), 0u);
    EXPECT_EQ(reader->getPartFileName(400, PartNames::given), "n");

    mail = mixed;
    for (int i = 0; i < 400; ++i) mail += "--b\nContent-Description: " + std::string(60'000, 'x') + "\n\n";
    const auto described = read(mail);
    EXPECT_LT(described->getPartCount(), 300);
    EXPECT_TRUE(described->hasUnreadParts());
}

TEST(MailReaderTest, ReadsEndlessLinesInPieces) {
    TestFolder folder;
    std::string encoded;
    while (encoded.size() < 4 * MessageLines::longLine) encoded += "=41";
    const std::string header = "X: " + encoded + "\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n";
    ASSERT_TRUE(platform::replaceFile(folder / "mail", header + encoded));
    MailReader reader;
    ASSERT_TRUE(reader.readFile(folder / "mail"));
    EXPECT_EQ(reader.getPartBodyOffset(0), header.size());
    EXPECT_EQ(reader.getPartBodySize(0), encoded.size());
    EXPECT_EQ(reader.getPartLineCount(0), 4u);
    EXPECT_EQ(reader.getPartDecodedSize(0), encoded.size() / 3);
    std::string line;
    ASSERT_TRUE(reader.beginLineReading() && reader.readNextLine(line));
    EXPECT_LT(line.size(), 2 * MessageLines::longLine);
}

TEST(MailReaderTest, TellsWhenPartsMayBeMissing) {
    const std::string message = std::string(mixed) + "--b\nContent-Type: message/rfc822\n\n";
    EXPECT_FALSE(read("Subject: s\n\n--b\nbody")->hasUnreadParts());
    EXPECT_FALSE(read(message + "Subject: s\n\nx\n--b--")->hasUnreadParts());
    EXPECT_TRUE(read(message + "no header\n--b--")->hasUnreadParts());
    EXPECT_TRUE(read(std::string(mixed) + "--b\nno header\n--b--")->hasUnreadParts());
    const auto empty = read(std::string(mixed) + "no parts");
    EXPECT_TRUE(empty->hasUnreadParts() && !empty->isCutShort());
    EXPECT_TRUE(read("Content-Type: multipart/mixed\n\n--b\n\nx")->hasUnreadParts());
    EXPECT_FALSE(read("Content-Type: text/plain\nContent-Type: text/plain\n\nx")->hasUnreadParts());
    EXPECT_TRUE(read("Content-Type: text/plain\nContent-Type: text/html\n\nx")->hasUnreadParts());
}

TEST(MailReaderTest, ReadsUnderstandableNoticesForTheRest) {
    TestFolder folder;
    MailReader reader;
    EXPECT_FALSE(reader.readFile(folder / "missing"));
    EXPECT_TRUE(reader.isBadEmailNotice());
    EXPECT_EQ(reader.getDecodedSubject(), "Bad Email Found");
    EXPECT_EQ(reader.getFromAddress().getPersonalName(), "Email System");

    const std::string path = folder / "empty";
    ASSERT_TRUE(platform::replaceFile(path, ""));
    EXPECT_TRUE(reader.readFile(path));  // the file is there, whatever it holds
    EXPECT_TRUE(reader.isBadEmailNotice());

    // The notice is read like a file, from any place in it.
    std::string line;
    ASSERT_TRUE(reader.beginLineReading() && reader.readNextLine(line));
    EXPECT_EQ(line, "From: \"Email System\"");
    ASSERT_TRUE(reader.seekTo(6) && reader.readNextLine(line));
    EXPECT_EQ(line, "\"Email System\"");
    ASSERT_TRUE(reader.seekTo(21) && reader.readNextLine(line));
    EXPECT_EQ(line, "\nSubject: Bad Email Found");
    ASSERT_TRUE(reader.seekToPartBody(0) && reader.readNextLine(line));
    EXPECT_EQ(line, "This email is corrupt and cannot be read.");
    EXPECT_FALSE(reader.readNextLine(line));
    EXPECT_FALSE(reader.seekTo(1000));
    ASSERT_TRUE(reader.readNextLine(line));
    EXPECT_EQ(line, "From: \"Email System\"");
}

TEST(MailReaderTest, ReadsHeadersWithoutTheBody) {
    TestFolder folder;
    const std::string header = "Subject: \xD1\xF7\xB8\xF2\r\nCc: \xC8\xE2\xE0\xED <i@x>\r\n";
    const std::string text = "Content-Type: text/plain; charset=windows-1251\r\n\r\n" + std::string(1000, 'x');
    for (const std::string& body : {text, "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n" + text}) {
        ASSERT_TRUE(platform::replaceFile(folder / "mail", header + body));
        MailReader reader(true), whole;
        EXPECT_TRUE(reader.readFile(folder / "mail") && whole.readFile(folder / "mail"));
        EXPECT_EQ(reader.getDecodedSubject(), "Счёт");  // in the charset of the text, when it is not encoded
        EXPECT_EQ(whole.getDecodedSubject(), "Счёт");
        EXPECT_EQ(reader.readRecipients("Cc").at(0).getPersonalName(), "Иван");
        EXPECT_EQ(reader.getPartBodySize(0), 0u);
    }
    const std::string japanese = "Subject: \x1B$B;3\x1B(B\r\nContent-Type: text/plain; charset=iso-2022-jp\r\n\r\n";
    ASSERT_TRUE(platform::replaceFile(folder / "mail", japanese));
    MailReader reader(true);
    EXPECT_TRUE(reader.readFile(folder / "mail"));
    EXPECT_EQ(reader.getDecodedSubject(), "山");
}

TEST(MailReaderTest, DecodesContents) {
    TestEmails emails;
    const struct {
        std::string_view encoding, body, content;
    } cases[] = {
        {"base64", "SGVs\nbG8g \n\nd29y bGQ=", "Hello world"},
        {"base64", "SGVsbG8gd29ybGQ", "Hello world"},  // its end is missing
        {"(x) base64 (y)", "SGVsbG8=", "Hello"},
        {"\"base64\";", "SGVsbG8=", "Hello"},
        {"BASE64", "SGVs\nbG8=", "Hello"},
        {"quoted-printable", "a=\nb", "ab\r\n"},
        {"quoted-printable", "a  \nb=3D=00=zz", std::string_view("a\r\nb=\0=zz\r\n", 11)},
        {"Quoted-Printable", "a\n\nb\n=", "a\r\n\r\nb\r\n"},
        {"7bit", "a\nb", "a\r\nb\r\n"},
        {"", "", ""},
    };
    for (const auto& c : cases) {
        const auto mail =
            TestEmails::make("Content-Transfer-Encoding: " + std::string(c.encoding) + "\n\n" + std::string(c.body));
        ASSERT_TRUE(mail);
        const std::string path = emails.folder() / "content";
        EXPECT_TRUE(mail->getReader().writePartContentToFile(0, path));
        EXPECT_EQ(platform::readFile(path), c.content) << c.body;
        EXPECT_EQ(mail->getReader().getPartDecodedSize(0), c.content.size());
    }
}

TEST(MailReaderTest, NamesThePartsAsFiles) {
    const struct {
        std::string_view header, given, made;  // "#" stands for 8 digits
    } cases[] = {
        {"Content-Type: image/jpeg; name=t\nContent-Disposition: attachment; filename=d", "d", "d"},
        {"Content-Type: image/jpeg; name=\"=?utf-8?Q?a/b=3A..txt?=\"", "ab..txt", "ab..txt"},
        {"Content-Type: image/jpeg", "", "1_#.jpg"},
        {"Content-Type: image/x; name=\"\xE8\xB3\x87%&.x\"", "\xE8\xB3\x87.x", "\xE8\xB3\x87.x"},
        {"Content-Type: image/x; name=\"a\xE2\x80\xAEx.exe\"", "ax.exe", "ax.exe"},
        {"Content-Type: image/x; name=\"%&.x\"", "1_#.x", "1_#.x"},
        {"Content-Type: image/x; name=\"../..\"", "1_#.dat", "1_#.dat"},
        {"Content-Type: image/x; name=a.txt; name*=utf-8'en'a%2Eexe", "a.exe", "a.exe"},
        {"Content-Disposition: inline; filename*1=.e; filename*0*=''a%20b; filename*2*=%78e", "a b.exe", "a b.exe"},
        {"Content-Type: image/x; name=a.x; name=b.x\nContent-Type: image/x; name=c.x", "a.x", "a.x"},
        {"Content-Type: image/x; name=\"a.exe . \"", "a.exe", "a.exe"},
        {"Content-Type: image/x; name=\"=?utf-8?Q?a.exe=20=01?=\"", "a.exe", "a.exe"},
        {"Content-Disposition: inline; filename*=''a.exe%2E%20%0A", "a.exe", "a.exe"},
        {"Content-Type: image/x; name=\"a.exe ;\"", "a.exe", "a.exe"},
        {"Content-Type: message/x", "", ""},
        {"Content-Type: text/plain", "", ""},  // the text itself
    };
    const auto masked = [](const std::optional<std::string>& name) {
        std::string text = name.value_or("");
        const auto digits = text.find('_') + 1;
        if (digits > 0 && isAllDigits(text.substr(digits, 8))) text.replace(digits, 8, "#");
        return text;
    };
    for (const auto& c : cases) {
        const auto reader = read(std::string(mixed) + "--b\n" + std::string(c.header) + "\n\nx\n--b--");
        ASSERT_EQ(reader->getPartCount(), 2);
        EXPECT_EQ(masked(reader->getPartFileName(1, PartNames::given)), c.given) << c.header;
        EXPECT_EQ(masked(reader->getPartFileName(1, PartNames::attachments)), c.made) << c.header;
        EXPECT_EQ(reader->hasAttachments(PartNames::attachments, false), !c.made.empty()) << c.header;
    }
    const auto repeated =
        read("Content-Type: a/b; name=a; name=b\nContent-Type: a/b; name=c\nContent-Disposition: x; filename=d\n\nx");
    EXPECT_EQ(repeated->collectPartFileNames(0, PartNames::given), (std::vector<std::string>{"d", "a", "b", "c"}));
    const auto ambiguous = read("Content-Disposition: x; filename*=''a.%01exe.\n\nx");
    EXPECT_EQ(ambiguous->collectPartFileNames(0, PartNames::given),
              (std::vector<std::string>{"a. exe", "a. exe.", "a.exe"}));
    const auto text = read("Subject: s\n\nx");
    EXPECT_EQ(masked(text->getPartFileName(0, PartNames::attachmentsAndTexts)), "1_#.dat");
    const auto invitation = read("Content-Type: text/calendar; method=REQUEST\n\nx");
    EXPECT_EQ(masked(invitation->getPartFileName(0, PartNames::attachmentsAndTexts)), "1_#.ics");
}

}  // namespace
}  // namespace ovx
