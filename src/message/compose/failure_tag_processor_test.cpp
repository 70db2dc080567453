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
