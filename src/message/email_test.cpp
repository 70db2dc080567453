#include "message/email.h"

#include <gtest/gtest.h>

#include "core/time/mail_dates.h"
#include "message/compose/base64_body.h"
#include "message/recipient_traces.h"
#include "testing/message/test_emails.h"
namespace ovx {
namespace {

using platform::fileExists;

std::vector<std::size_t> lineLengths(std::string_view text) {
    std::vector<std::size_t> lengths;
    for (std::size_t end; (end = text.find("\r\n")) != text.npos; text.remove_prefix(end + 2)) lengths.push_back(end);
    return lengths;
}

class EmailTest : public testing::Test {
protected:
    TestEmails emails;
};

TEST_F(EmailTest, WrapsLinesThatAreTooLong) {
    const std::string xs(2000, 'x');
    std::string markup = xs;
    markup[500] = '>';
    std::string words = xs;
    words[10] = words[900] = ' ';
    std::string umlauts;
    for (int i = 0; i < 600; ++i) umlauts += "\xC3\xA4";
    const struct {
        std::string line;
        std::vector<std::size_t> lengths;
    } cases[] = {{xs.substr(0, 998), {998}}, {xs.substr(0, 999), {997, 2}}, {xs, {997, 997, 6}},
                 {markup, {501, 997, 502}},  {words, {901, 997, 102}},      {umlauts, {996, 204}}};
    for (const auto& c : cases) {
        const auto mail = TestEmails::make("Subject: s\n\n" + c.line);
        ASSERT_TRUE(mail);
        EXPECT_EQ(lineLengths(TestEmails::textOf(*mail).substr(14)), c.lengths);
    }
    // In a header the field goes on and says what it said. No piece begins a part.
    std::string ids, addresses;
    for (int i = 100; i < 200; ++i) {
        ids.append(ids.empty() ? "" : " ").append("<" + std::to_string(i) + "@example.com>");
        addresses += std::to_string(i) + "@example.com,";
    }
    const auto mail =
        TestEmails::make("X-Long: " + xs.substr(0, 1492) + "\nReferences: " + ids + "\nTo: " + addresses +
                         "\nContent-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/" + xs.substr(0, 900) +
                         "; name=" + xs.substr(0, 200) + ".txt\n\n" + xs.substr(0, 997) + "--b\n--b--");
    ASSERT_TRUE(mail);
    const std::vector<std::size_t> lengths = lineLengths(TestEmails::textOf(*mail));
    EXPECT_EQ(std::vector(lengths.begin(), lengths.begin() + 3), (std::vector<std::size_t>{7, 998, 496}));
    const MailReader& reader = mail->getReader();
    EXPECT_EQ(*reader.getEnvelope().findOtherHeader("References"), ids);
    EXPECT_EQ(reader.getEnvelope().getTo().size(), 100u);
    EXPECT_EQ(reader.getPartFileName(1, PartNames::given), xs.substr(0, 200) + ".txt");
    EXPECT_EQ(reader.getPartCount(), 2);
}

TEST_F(EmailTest, HoldsNoBareLineFeedAndNoZeroByte) {
    const EmailPtr mail = createEmail(false, {});
    ASSERT_TRUE(platform::replaceFile("temp\\saved.txt", "\nfrom a\r\nfile\n\nof LFs\n"));
    ASSERT_TRUE(mail->appendLine(std::string("A: b\nC: d\0e\r\n\tf", 15)) && mail->appendFile("temp\\saved.txt") &&
                mail->finishData());
    EXPECT_EQ(TestEmails::textOf(*mail), "A: b C: d e\r\n\tf\r\n\r\nfrom a\r\nfile\r\n\r\nof LFs\r\n");
}

TEST_F(EmailTest, EndsAHeaderThatHasNoEnd) {
    const auto mail = TestEmails::make("Subject: s");
    ASSERT_TRUE(mail);
    EXPECT_EQ(TestEmails::textOf(*mail), "Subject: s\r\n\r\n");
    EXPECT_EQ(mail->getSizeBytes(), 14u);
    EXPECT_TRUE(mail->isReadable());
    EXPECT_FALSE(mail->getReader().isBadEmailNotice());
    EXPECT_FALSE(mail->getUniqueId().empty());
    EXPECT_FALSE(mail->appendLine("too late"));
}

TEST_F(EmailTest, TracesItsWayWithoutStrangersLines) {
    auto mail = createEmail(false, {});
    ASSERT_TRUE(mail);
    const IPAddress ip("10.1.2.3");
    const EmailAddress recipient("b@y");
    ASSERT_TRUE(
        mail->appendReceivedLine({.from = "a\r\nBcc: evil\n", .by = "us", .with = "SMTP", .comment = "Server"}));
    ASSERT_TRUE(mail->appendReceivedLine(
        {.from = "a", .by = "us", .with = "SMTP", .comment = "Server", .ip = &ip, .recipient = &recipient}));
    ASSERT_TRUE(mail->finishData());
    const std::string text = TestEmails::textOf(*mail);
    EXPECT_TRUE(text.starts_with("Received: from aBcc: evil by us \r\n\twith SMTP (Server); \r\n\t")) << text;
    EXPECT_NE(text.find("from a ([10.1.2.3]) by us \r\n\twith SMTP (Server) \r\n\tfor <b@y>; \r\n\t"), text.npos)
        << text;
    // The reader counts the lines that the file has.
    EXPECT_EQ(mail->getReader().getPartHeaderLineCount(0), 8u);
    EXPECT_EQ(mail->getReader().getEnvelope().getTraceCount(), 2);
}

TEST_F(EmailTest, TakesTheDateThatItIsGiven) {
    auto mail = createEmail(false, {});
    ASSERT_TRUE(mail);
    ASSERT_TRUE(mail->appendLine("Subject: s"));
    ASSERT_TRUE(mail->finishData("17-Jul-1996 02:44:25 -0700"));
    EXPECT_EQ(platform::lastWriteTime(mail->getTempFilePath()), 837596665LL * 1'000'000'000);
}

TEST_F(EmailTest, HasAFileOfItsOwnUntilItGoes) {
    auto mail = TestEmails::make("Subject: s\n\nbody\n");
    ASSERT_TRUE(mail);
    const std::string file = mail->getTempFilePath();
    const std::string copy = emails.folder() / "copy", link = emails.folder() / "link",
                      joined = emails.folder() / "joined";
    EXPECT_TRUE(mail->flushFile());
    EXPECT_TRUE(mail->copyFileTo(copy));
    EXPECT_TRUE(mail->copyFileTo(copy));  // in place of the first
    EXPECT_TRUE(mail->linkFileTo(link));
    {
        platform::File out(joined, platform::File::Open::createNew);
        EXPECT_TRUE(out.write("before:") && mail->writeTextTo(out));
    }
    // The next one starts empty, and the old file belongs to whoever asked for it.
    EXPECT_TRUE(mail->reset(false));
    EXPECT_TRUE(mail->isFileOpen());
    const std::string second = mail->getTempFilePath();
    mail.reset();
    EXPECT_TRUE(fileExists(file));
    EXPECT_FALSE(fileExists(second));
    for (const std::string& kept : {file, copy, link})
        EXPECT_EQ(platform::readFile(kept), "Subject: s\r\n\r\nbody\r\n");
    EXPECT_EQ(platform::readFile(joined), "before:Subject: s\r\n\r\nbody\r\n");
}

TEST_F(EmailTest, CopiesTextAndEnvelope) {
    auto mail = createEmail(true, IPAddress("10.0.0.9"));
    ASSERT_TRUE(mail);
    EXPECT_FALSE(copyEmail(*mail));  // not finished
    ASSERT_TRUE(mail->appendLine("Subject: s") && mail->finishData());
    mail->setSenderTrusted(false);
    mail->setSPFResult(SPFResult::fail);
    mail->fromPersonalData().surname = "Doe";
    ASSERT_TRUE(mail->addRecipient(EmailAddress("a@x"), 2, true));
    const auto copy = copyEmail(*mail);
    ASSERT_TRUE(copy);
    EXPECT_EQ(TestEmails::textOf(*copy), "Subject: s\r\n\r\n");
    EXPECT_EQ(copy->getEnvelope(), mail->getEnvelope());
    EXPECT_EQ(copy->fromPersonalData(), mail->fromPersonalData());
    EXPECT_TRUE(copy->wasSenderTrustedAtCreation());
    EXPECT_NE(copy->getUniqueId(), mail->getUniqueId());
}

TEST_F(EmailTest, KeepsLongLinesUntilTheMessageLeaves) {
    const std::string start(2000, 'x'), rest(1000, 'y');
    const auto mail = createEmail(false, {});
    ASSERT_TRUE(mail && mail->appendAsIs("Subject: s", true) && mail->appendAsIs("", true) &&
                mail->appendAsIs(start, false) && mail->appendAsIs(rest, true) && mail->finishData());
    EXPECT_EQ(TestEmails::textOf(*copyEmail(*mail)), "Subject: s\r\n\r\n" + start + rest + "\r\n");
    EXPECT_EQ(mail->getReader().getPartBodySize(0), 3002u);
    EXPECT_TRUE(mail->hasLongLines());
    EXPECT_FALSE(copyEmail(*mail, LongLines::wrapped)->hasLongLines());
}

// While it comes in there is less room for what is known of its parts.
TEST_F(EmailTest, KnowsAllOfManyPartsOnceItIsComplete) {
    std::string text = "Content-Type: multipart/mixed; boundary=b\n";
    for (int i = 0; i < 1000; ++i) text += "\n--b\nContent-Type: message/rfc822\n\nSubject: s\n\nx";
    const EmailPtr mail = TestEmails::make(text + "\n--b--");
    EXPECT_EQ(mail->getReader().getPartCount(), 2001);
    EXPECT_FALSE(mail->getReader().hasUnreadParts());
    for (const EmailPtr& other : {mail->takeOut({}), copyNaming({"ann"}, *mail)})
        EXPECT_FALSE(other->getReader().hasUnreadParts()) << "it waits for the turn that the first has";
}

TEST_F(EmailTest, TakesRecipientsUpToALimit) {
    auto mail = createEmail(false, {});
    ASSERT_TRUE(mail);
    EXPECT_TRUE(mail->addRecipient(EmailAddress("a@x"), 2, true));
    EXPECT_TRUE(mail->addRecipient(EmailAddress("A@X"), 2, true));
    EXPECT_EQ(mail->getRecipientCount(), 1u);
    EXPECT_TRUE(mail->addRecipient(EmailAddress("A@X"), 2, false));
    EXPECT_FALSE(mail->addRecipient(EmailAddress("b@x"), 2, true));
    EXPECT_TRUE(mail->removeRecipient(0));
    EXPECT_FALSE(mail->removeRecipient(1));
    EXPECT_EQ(mail->getRecipient(0).getAddress(), "A@X");
}

TEST_F(EmailTest, LimitsHowManyAreAlive) {
    // Each holds its file open only while it is written.
    std::vector<EmailPtr> all;
    while (EmailPtr mail = TestEmails::make("")) all.push_back(std::move(mail));
    EXPECT_EQ(all.size(), 10000u);
    all.pop_back();
    EXPECT_TRUE(createEmail(false, {}));
}

TEST_F(EmailTest, MakesItsFolderAnewUnlessAFileIsInTheWay) {
    std::filesystem::remove_all("temp");
    EXPECT_TRUE(createEmail(false, {}));
    std::filesystem::remove_all("temp");
    ASSERT_TRUE(platform::replaceFile("temp", ""));
    EXPECT_FALSE(createEmail(false, {}));
}

TEST_F(EmailTest, KeepsItsEnvelopeInAFile) {
    EmailEnvelope envelope;
    envelope.sender = EmailAddress("a@x");
    envelope.recipients = {EmailAddress("b@y", "B"), EmailAddress("c@z")};
    envelope.recipientDomains.add("d.example");
    envelope.customEvents.add("one; two");
    envelope.customEvents.add("ONE; TWO");
    envelope.senderTrusted = envelope.hasBayesianScore = true;
    envelope.bayesianScore = 99.5f;
    envelope.dkim = {DKIMResult::valid, "s", "x"};
    envelope.spf = SPFResult::softFail;
    SettingsFileIni file;
    writeFields(file, envelope, {});
    SettingsFileIni reread;
    reread.parse(file.text());
    EmailEnvelope back;
    readFields(reread, back);
    EXPECT_EQ(back, envelope);
    EXPECT_EQ(back.customEvents.getItemCount(), 1u);
}

TEST_F(EmailTest, TakesFilesAsBase64) {
    const std::string path = emails.folder() / "file";
    for (const auto& [size, lengths] : std::initializer_list<std::pair<std::size_t, std::vector<std::size_t>>>{
             {0, {}}, {57, {76}}, {58, {76, 4}}, {40000, {}}}) {
        std::string bytes(size, '\0');
        for (std::size_t i = 0; i < size; ++i) bytes[i] = char(i * 7 + i / 256);
        ASSERT_TRUE(platform::replaceFile(path, bytes));
        auto mail = createEmail(false, {});
        ASSERT_TRUE(mail && mail->appendLine("Content-Transfer-Encoding: base64") && mail->appendLine(""));
        ASSERT_TRUE(encodeFileToEmail(path, *mail) && mail->finishData());
        if (size < 100) {
            EXPECT_EQ(lineLengths(TestEmails::textOf(*mail).substr(37)), lengths);
        }
        std::string decoded;
        EXPECT_TRUE(mail->getReader().writePartContent(0, [&](std::string_view piece) {
            decoded += piece;
            return true;
        }));
        EXPECT_EQ(decoded, bytes);
    }
    auto mail = createEmail(false, {});
    EXPECT_FALSE(encodeFileToEmail(emails.folder() / "missing", *mail));
}

}  // namespace
}  // namespace ovx
