#include "message/compose/mail_creator.h"

#include <gmock/gmock.h>

#include "core/text/strings.h"
#include "testing/message/test_emails.h"
namespace ovx {
namespace {
using testing::HasSubstr;
using testing::Not;

class MailCreatorTest : public testing::Test {
protected:
    MailCreatorTest() {
        creator_.setFrom(EmailAddress("me@example.org", "Me"), true);
        creator_.addTo(EmailAddress("you@example.org"));
    }
    // With the random texts and the time replaced.
    std::string create() {
        const auto email = creator_.createEmail(true, IPAddress());
        if (!email) return "error " + uintToString(unsigned(email.error()));
        std::string text = TestEmails::textOf(**email);
        int count = 0;
        for (std::size_t at; (at = text.find("\tboundary=\"")) != text.npos;) {
            const std::string boundary = text.substr(at + 11, 50);
            EXPECT_TRUE(boundary.ends_with("====="));
            text.replace(at, 10, "\tBOUNDARY=");
            replaceAll(text, boundary, "B" + intToString(++count));
        }
        return text;
    }

    TestEmails emails_;
    MailCreator creator_;
};

TEST_F(MailCreatorTest, WritesTheHeaderInItsOrder) {
    creator_.setHostName("mail.example.org");
    creator_.setReceivedFromHost("", "Server");
    creator_.addReceivedText("from old");
    creator_.setReplyTo(EmailAddress("reply@example.org"));
    creator_.setSender(EmailAddress("sender@example.org"));
    creator_.addTo(EmailAddress("YOU@example.org", "J\xC3\xBCrgen"));  // the same one again
    creator_.addTo(EmailAddress("no address"));
    creator_.addTo(EmailAddress("third@example.org"));
    creator_.addCc(EmailAddress("cc@example.org"));
    creator_.addBcc(EmailAddress("bcc@example.org"));
    creator_.setSubject(
        "Gr\xC3\xBC\xC3\x9F"
        "e\r\nBcc: x@example.org");
    creator_.setDate("Fri, 05 Jan 2024 09:08:07 +0100");
    creator_.setMessageId("1@example.org");
    creator_.setImportance(MailHeaderEnvelope::highPriority);
    creator_.setOriginatingIP(IPAddress("10.0.0.9"));
    creator_.setMailer("WebMail");
    creator_.setDraftNumber(3);
    creator_.setRequestReadReceipt(true);
    creator_.setInReplyTo("0@example.org");
    creator_.addHeader("X-Extra", "a\nEvil: b");
    creator_.addHeader("mime-version", "2.0");
    creator_.setBodyText("Hello");
    const std::string text = create();
    EXPECT_THAT(text, testing::MatchesRegex("Received: from localhost by mail.example.org \r\n\twith SMTP .Server.; "
                                            "\r\n\t[^\r]+\r\nReceived: from old\r\n(.|\n)*"));
    EXPECT_THAT(text, testing::EndsWith("Received: from old\r\n"
                                        "From: \"Me\" <me@example.org>\r\n"
                                        "Reply-To: <reply@example.org>\r\n"
                                        "Sender: <sender@example.org>\r\n"
                                        "To: \"=?utf-8?B?SsO8cmdlbg==?=\" <YOU@example.org>, \r\n"
                                        "    <third@example.org>\r\n"
                                        "Cc: <cc@example.org>\r\n"
                                        "Subject: =?utf-8?B?R3LDvMOfZUJjYzogeEBleGFtcGxlLm9yZw==?=\r\n"
                                        "Date: Fri, 05 Jan 2024 09:08:07 +0100\r\n"
                                        "Message-ID:  <1@example.org>\r\n"
                                        "MIME-Version: 1.0\r\n"
                                        "Content-Type: text/plain;\r\n"
                                        "\tcharset=\"utf-8\"\r\n"
                                        "Content-Transfer-Encoding: quoted-printable\r\n"
                                        "X-Priority: 1\r\n"
                                        "Importance: High\r\n"
                                        "X-Originating-IP: [10.0.0.9]\r\n"
                                        "X-Mailer: WebMail\r\n"
                                        "X-QBWebMail-Draft: 3\r\n"
                                        "Disposition-Notification-To: \"Me\" <me@example.org>\r\n"
                                        "In-Reply-To: <0@example.org>\r\n"
                                        "X-Extra: aEvil: b\r\n"
                                        "\r\n"
                                        "Hello\r\n"
                                        "\r\n"));

    const auto email = creator_.createEmail(true, IPAddress());  // the creator is as it was
    ASSERT_TRUE(email);
    EXPECT_EQ((*email)->getEnvelopeSender().getAddress(), "me@example.org");
    EXPECT_EQ((*email)->getRecipientCount(), 4u);
}

TEST_F(MailCreatorTest, EncodesABodyInLinesOf76) {
    const std::string full(76, 'x');
    const std::pair<std::string, std::string> cases[] = {
        {"", "\r\n"},
        {full, full + "\r\n\r\n"},
        {full + "y", full + "=\r\ny\r\n\r\n"},
        {"a=b\tc \r\n\r\nd\ne\r", "a=3Db=09c=20\r\n\r\nd=0Ae=0D\r\n\r\n"},
        {std::string(75, 'x') + "\xC3\xA4", std::string(75, 'x') + "=C3=\r\n=A4\r\n\r\n"},
    };
    for (const auto& [text, lines] : cases) {
        creator_.setBodyText(text);
        EXPECT_THAT(create(), testing::EndsWith("quoted-printable\r\n\r\n" + lines));
    }
}

TEST_F(MailCreatorTest, NestsTextsAndAttachments) {
    const std::string path = emails_.folder() / "file";
    ASSERT_TRUE(platform::replaceFile(path, std::string(58, 'a')));
    const std::string stored = emails_.folder() / "stored";
    ASSERT_TRUE(platform::replaceFile(stored, "Subject: old\r\n\r\nold body\r\n"));
    creator_.setBodyHtml("a<br>b", true);
    const std::string text =
        "Content-Type: text/plain;\r\n\tcharset=\"utf-8\"\r\n"
        "Content-Transfer-Encoding: quoted-printable\r\n\r\na\r\nb\r\n\r\n";
    const std::string html =
        "Content-Type: text/html;\r\n\tcharset=\"utf-8\"\r\n"
        "Content-Transfer-Encoding: quoted-printable\r\n\r\na<br>b\r\n\r\n";
    const std::string alternative = create();
    EXPECT_THAT(alternative, HasSubstr("Content-Type: multipart/alternative;\r\n\tBOUNDARY=\"B1\"\r\n\r\n"));
    EXPECT_THAT(alternative, testing::EndsWith("\r\n\r\nThis is a multi-part message in MIME format.\r\n\r\n--B1\r\n" +
                                               text + "--B1\r\n" + html + "--B1--\r\n"));

    creator_.addAttachment(MailCreator::Attachment::file, "a \"b\".PDF", path);
    creator_.addAttachment(MailCreator::Attachment::message, "mail", stored);
    creator_.addAttachment(MailCreator::Attachment::file, "", path);
    EXPECT_THAT(create(),
                testing::EndsWith("Content-Type: multipart/mixed;\r\n\tBOUNDARY=\"B1\"\r\n\r\n"
                                  "This is a multi-part message in MIME format.\r\n\r\n--B1\r\n"
                                  "Content-Type: multipart/alternative;\r\n\tBOUNDARY=\"B2\"\r\n\r\n--B2\r\n" +
                                  text + "--B2\r\n" + html +
                                  "--B2--\r\n\r\n--B1\r\n"
                                  "Content-Type: application/pdf;\r\n\tname=\"a \\\"b\\\".PDF\"\r\n"
                                  "Content-Transfer-Encoding: base64\r\n"
                                  "Content-Disposition: attachment;\r\n\tfilename=\"a \\\"b\\\".PDF\"\r\n\r\n" +
                                  [] {
                                      std::string line;
                                      for (int i = 0; i < 19; ++i) line += "YWFh";
                                      return line;
                                  }() +
                                  "\r\nYQ==\r\n\r\n--B1\r\n"
                                  "Content-Type: message/rfc822\r\nContent-Transfer-Encoding: 8bit\r\n"
                                  "Content-Disposition: attachment\r\n\r\n"
                                  "Subject: old\r\n\r\nold body\r\n\r\n--B1--\r\n"));
}

TEST_F(MailCreatorTest, PutsThePicturesOfATextBesideIt) {
    const std::string path = emails_.folder() / "file";
    ASSERT_TRUE(platform::replaceFile(path, "a"));
    creator_.addAttachment(MailCreator::Attachment::file, "a.png", path, "id");
    const auto structure = [&] {
        std::string text = create(), types;
        replaceAll(text, "\r\n", "\n");
        const EmailPtr mail = TestEmails::make(text);
        const MailReader& reader = mail->getReader();
        for (int i = 0; i < reader.getPartCount(); ++i)
            types += reader.getPartId(i) + " " + reader.getPartHeader(i).getMediaSubtype() + " " +
                     reader.getPartHeader(i).getDisposition() + "\n";
        return types;
    };
    creator_.setBodyHtml("<img src=\"cid:id\">", true);
    EXPECT_EQ(structure(), "0 alternative \n1 plain \n2 related \n2.1 html \n2.2 png inline\n");
    EXPECT_THAT(create(), HasSubstr("\r\n\tfilename=\"a.png\"\r\nContent-ID: <id>\r\n\r\n"));
    creator_.addAttachment(MailCreator::Attachment::file, "b.png", path);
    EXPECT_EQ(structure(),
              "0 mixed \n1 alternative \n1.1 plain \n1.2 related \n1.2.1 html \n1.2.2 png inline\n2 png attachment\n");
    creator_.setBodyHtml("<img src=\"cid:id\">", false);
    EXPECT_EQ(structure(), "0 mixed \n1 related \n1.1 html \n1.2 png inline\n2 png attachment\n");
    creator_.setBodyText("without");
    EXPECT_EQ(structure(), "0 mixed \n1 plain \n2 png attachment\n3 png attachment\n");
}

TEST_F(MailCreatorTest, EncodesTheNamesOfAttachments) {
    const std::string path = emails_.folder() / "file";
    const std::string name = std::string("\xC3\x9C") + "bersicht 2026.pdf";
    ASSERT_TRUE(platform::replaceFile(path, "a"));
    std::string longName;
    for (int i = 0; i < 20; ++i) longName += "\xC3\xBC ";
    longName += "\".pdf";
    creator_.addAttachment(MailCreator::Attachment::file, name, path);
    creator_.addAttachment(MailCreator::Attachment::file, longName, path);
    std::string text = create();
    EXPECT_FALSE(containsNonAscii(text));
    EXPECT_THAT(text, HasSubstr("name=\"=?utf-8?B?w5xiZXJzaWNodCAyMDI2LnBkZg==?=\"\r\n"));
    EXPECT_THAT(text, HasSubstr("filename*=utf-8''%C3%9Cbersicht%202026.pdf\r\n"));
    replaceAll(text, "\r\n", "\n");
    const EmailPtr mail = TestEmails::make(text);
    ASSERT_EQ(mail->getReader().getPartCount(), 4);
    EXPECT_EQ(mail->getReader().getPartFileName(2, PartNames::given), name);
    EXPECT_EQ(mail->getReader().getPartFileName(3, PartNames::given), longName.erase(longName.find('"'), 1));
}

TEST_F(MailCreatorTest, AnswersAMessageWithAReceipt) {
    creator_.setReceiptMode(true, false);
    creator_.setInReplyTo("7@example.org");
    creator_.setMailer("WebMail");
    creator_.setImportance(MailHeaderEnvelope::highPriority);
    creator_.setRequestReadReceipt(true);
    creator_.setBodyText("read");
    const std::string text = create();
    EXPECT_THAT(text, HasSubstr("\r\nContent-Type: multipart/report;\r\n\treport-type=disposition-notification;\r\n"
                                "\tBOUNDARY=\"B1\"\r\nX-Mailer: WebMail\r\nIn-Reply-To: <7@example.org>\r\n\r\n"));
    EXPECT_THAT(text, HasSubstr("\r\nMessage-ID: <"));
    EXPECT_THAT(text, testing::EndsWith("\r\n--B1\r\nContent-Type: message/disposition-notification\r\n"
                                        "Content-Transfer-Encoding: 7bit\r\n\r\n"
                                        "Reporting-UA: DOMAIN; WebMail\r\n"
                                        "Final-Recipient: rfc822;me@example.org\r\n"
                                        "Original-Message-ID: <7@example.org>\r\n"
                                        "Disposition: automatic-action/MDN-sent-automatically; displayed\r\n\r\n"
                                        "--B1--\r\n"));
}

TEST_F(MailCreatorTest, SaysWhyThereIsNoMessage) {
    creator_.addAttachment(MailCreator::Attachment::file, "a", emails_.folder() / "missing");
    EXPECT_EQ(create(), "error " + uintToString(unsigned(MessageId::accessFailed)));
    creator_ = MailCreator();
    EXPECT_EQ(create(), "error " + uintToString(unsigned(MessageId::noToAddresses)));
    std::filesystem::remove_all("temp");
    ASSERT_TRUE(platform::replaceFile("temp", ""));
    creator_.addBcc(EmailAddress("you@example.org"));
    EXPECT_EQ(create(), "error " + uintToString(unsigned(MessageId::notEnoughResources)));
}

}  // namespace
}  // namespace ovx
