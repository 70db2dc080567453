#include "message/compose/failure_tag_processor.h"

#include <gtest/gtest.h>

#include "testing/message/test_emails.h"
namespace ovx {
namespace {

std::string replaced(FailureTagProcessor& tags, std::string text) {
    tags.replaceTags(text);
    return text;
}
struct Case {
    std::string_view text, result;
};

const IPAddress client("192.0.2.10");
const EmailAddress admin("admin@example.org", "Admin");

TEST(FailureTagProcessorTest, SaysWhatItKnowsAboutAMessage) {
    TestEmails emails;
    const EmailPtr mail = TestEmails::make(
        "Received: a\nReceived: b\nSubject: ####FROMIP####\nFrom: \"A\" <a@example.org>\n"
        "To: b@example.org, c@example.org\nDate: today\nContent-Type: multipart/mixed; boundary=b\n\n"
        "--b\n\ntext\n--b\nContent-Type: text/plain; name=one.txt\n\nx\n--b\nContent-Type: text/plain; "
        "name=two.txt\n\nx\n--b--");
    mail->setEnvelopeSender(EmailAddress("bounce@example.org"));
    for (const char* to : {"d@example.org", "e@example.org"})
        ASSERT_TRUE(mail->addRecipient(EmailAddress(to, "Name"), 10, true));
    Recipient hidden("private@example.org");  // to whom somebody redirects
    hidden.concernsSender = false;
    ASSERT_TRUE(mail->addRecipient(hidden, 10, true));
    mail->setSMTPFromHost("client.example.org");
    mail->fromPersonalData().surname = "Smith";
    mail->addCustomEvent("ORIGIN-SMTP");
    mail->addStrippedPart("a.exe");
    mail->addStrippedPart("b.exe");
    mail->setDKIMResult({DKIMResult::valid, "key", "example.org"});
    mail->setSPFResult(SPFResult::softFail);
    mail->setBayesianScore(0.5f);

    FailureTagProcessor tags;
    tags.setContextFromEmail(client, admin, mail.get());
    const Case cases[] = {
        {"####ORIGHEADERTEXT####", "####ORIGHEADERTEXT####"},
        {"a ####SUBJECT#### b", "a ####FROMIP#### b"},
        {"####SUBJECT########IP####", "####FROMIP####192.0.2.10"},
        {"#####SUBJECT####", "#####SUBJECT####"},
        {"####subject#### ######## ####NONE#### ####SUBJECT## ####SIZE",
         "####subject#### ######## ####NONE#### ####SUBJECT## ####SIZE"},
        {"####SMTPFROMHOST####", "client.example.org"},
        {"####FROMADDRESS####", "bounce@example.org"},
        {"####FROMPERSONALDATASURNAME####", "Smith"},
        {"####STRIPPEDPARTSCOMMALIST####", "a.exe, b.exe"},
        {"####STRIPPEDPARTSLIST####", "a.exe\r\nb.exe"},
        {"####CUSTOMEVENTSLIST####", "ORIGIN-SMTP"},
        {"####DKIMRESULT####/####DKIMRESULTDETAIL####/####DKIMSELECTOR####/####DKIMDOMAIN####",
         "PASS/Valid Signature/key/example.org"},
        {"####SPFRESULT####", "SOFTFAIL"},
        {"####HEADERFROMADDRESS####", "a@example.org"},
        {"####SENTTIME####", "today"},
        {"####HOPCOUNT####", "2"},
        {"####TOHEADERADDRESSLIST####", "<d@example.org>,\r\n\t<e@example.org>"},
        {"####HEADERTOADDRESSCOMMALIST####", "b@example.org, c@example.org"},
        {"####HEADERCCADDRESSLIST####", ""},
        {"####ATTACHMENTSCOMMALIST####", "one.txt, two.txt"},
        {"####REVERSEFROMIP####", "10.2.0.192"},
        {"####ADMINEMAIL####", "admin@example.org"},
        {"####BAYESIANSCORE####", "0.50"},
        {"####SIZEKB####", "0"},
    };
    for (const auto& [text, result] : cases) EXPECT_EQ(replaced(tags, std::string(text)), result) << text;
    EXPECT_EQ(replaced(tags, "####SIZE####"), std::to_string(mail->getSizeBytes()));
}

// A mail with thousands of attachments, answered by a text that names them hundreds of times, took all memory.
TEST(FailureTagProcessorTest, WhatTagsPutIntoATextHasALimit) {
    constexpr std::size_t most = FilledText::mostOfValues;
    const std::string name(900, 'a'), rest = " [The rest is too long and was left out.] ";
    std::string parts = "Content-Type: multipart/mixed; boundary=b\nSubject: Hello\n\n";
    for (int i = 0; i < 1000; ++i) parts += "--b\nContent-Type: image/png; name=" + name + "\n\nx\n";
    TestEmails emails;
    const EmailPtr mail = TestEmails::make(parts + "--b--");
    FailureTagProcessor tags;
    tags.setContextFromEmail(client, admin, mail.get());
    tags.addTag("!S!", "####SUBJECT####");
    tags.addTag("!L!", name);
    for (const std::string_view tag : {"####ATTACHMENTSLIST####", "!L!"}) {
        std::string text = "!S! ####SUBJECT#### ";
        for (int i = 0; i < 2000; ++i) text += tag;
        const std::string filled = replaced(tags, text + "end");
        EXPECT_TRUE(filled.starts_with("####SUBJECT#### Hello aaa")) << filled.substr(0, 30);
        EXPECT_TRUE(filled.ends_with("a" + rest + "end")) << filled.substr(filled.size() - 60);
        EXPECT_EQ(filled.size(), most + rest.size() + 5);
    }
    EXPECT_EQ(replaced(tags, "####SUBJECT####"), "Hello") << "each text has its own";
}

TEST(FailureTagProcessorTest, LeavesWhatTheContextLacks) {
    const Case withoutMessage[] = {
        {"####SUBJECT####", "####SUBJECT####"},   {"####FROMADDRESS####", "####FROMADDRESS####"},
        {"####HOPCOUNT####", "####HOPCOUNT####"}, {"####FROMIP####", "192.0.2.10"},
        {"####BAYESIANSCORE####", "Unknown"},
    };
    FailureTagProcessor tags;
    tags.setContextFromEmail(client, admin, nullptr);
    for (const auto& [text, result] : withoutMessage) EXPECT_EQ(replaced(tags, std::string(text)), result);
    tags.setContext(client, admin, 0);
    EXPECT_EQ(replaced(tags, "####HOPCOUNT####"), "0");

    const Case stored[] = {
        {"####FROMADDRESS####", "f@example.org"},
        {"####TOADDRESSLIST####", "t@example.org"},
        {"####SPFRESULT####", ""},
        {"####FROMPERSONALDATACITY####", ""},
        {"####DKIMRESULT####", "####DKIMRESULT####"},
    };
    MailReader reader;
    reader.feedLine("");
    reader.finishReading();
    tags.setContextFromReader(client, admin, &reader, {EmailAddress("t@example.org")}, EmailAddress("f@example.org"));
    for (const auto& [text, result] : stored) EXPECT_EQ(replaced(tags, std::string(text)), result);
}

TEST(FailureTags, HaveNumbersAndStandForAddresses) {
    EXPECT_EQ(failureTagName(0), "####ADMINEMAIL####");
    EXPECT_EQ(failureTagName(31), "####ATTACHMENTSLIST####");
    EXPECT_EQ(failureTagName(32), "");
    for (const char* text : {"a@example.org", "####ADMINEMAIL####", "####HEADERREPLYTOADDRESS####"})
        EXPECT_TRUE(isAddressOrAddressTag(text)) << text;
    for (const char* text : {"", "####SUBJECT####", "####adminemail####", "####ADMINEMAIL#### "})
        EXPECT_FALSE(isAddressOrAddressTag(text)) << text;
}

}  // namespace
}  // namespace ovx
