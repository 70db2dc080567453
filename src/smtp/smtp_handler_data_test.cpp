#include <gmock/gmock.h>

#include "core/text/base64.h"
#include "testing/smtp/test_smtp.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;
using ::testing::StartsWith;

namespace {

class SMTPDataTest : public ::testing::Test, protected TestSMTP {
protected:
    // Sends the bytes as they are after DATA, from "eve@other.org" to the recipients, and answers the reply.
    std::string send(std::string_view data, std::string_view recipients = "ann@example.com",
                     std::string_view login = "") {
        if (!smtp.isInitialised()) (void)smtp.init();
        SMTPDialogue client(port());
        client.follow("<\n> HELO client\n<");
        if (!login.empty()) client.follow("> AUTH PLAIN " + std::string(login) + "\n<");
        client.follow("> MAIL FROM:<eve@other.org>\n<");
        for (const auto& one : splitString(recipients, ' ')) client.follow("> RCPT TO:<" + one + ">\n<");
        client.follow("> DATA\n<");
        (void)client.socket->send(data);
        return client.hear();
    }
    // What was taken of it behind the server's own line.
    std::string received(std::string_view data) {
        EXPECT_EQ(send(data), accepted);
        const auto taken = mails.take();
        if (taken.size() != 1) return "(" + std::to_string(taken.size()) + " mails)";
        const std::string text = taken[0].text();
        constexpr std::string_view beforeDate = "; \r\n\t";
        return text.substr(text.find("\r\n", text.find(beforeDate) + beforeDate.size()) + 2);
    }
    static constexpr std::string_view accepted = "250 Email accepted and queued for delivery.";
};

TEST_F(SMTPDataTest, WritesATraceLineAndHandsTheMailOver) {
    EXPECT_EQ(send("Subject: Hi\r\n\r\nText\r\n.\r\n", "ann@example.com bob@example.com"), accepted);
    auto taken = mails.take();
    ASSERT_THAT(taken, SizeIs(1));
    EXPECT_EQ(taken[0].source, "SMTP");
    EXPECT_TRUE(taken[0].filter);
    EXPECT_THAT(taken[0].text(), AllOf(StartsWith("Received: from client ([127.0.0.1]) by example.com \r\n\t"
                                                  "with SMTP (Quenbyte Orvex Mail Server 7.0.1); \r\n\t"),
                                       EndsWith("\r\nSubject: Hi\r\n\r\nText\r\n")));
    const Email& mail = *taken[0].mail;
    EXPECT_EQ(mail.getEnvelopeSender().getAddress(), "eve@other.org");
    EXPECT_EQ(mail.getSMTPFromHost(), "client");
    EXPECT_THAT(mail.getCustomEvents(), ElementsAre("ORIGIN-SMTP"));
    EXPECT_FALSE(mail.isSenderTrusted());
    EXPECT_THAT(log(), HasSubstr("Complete Email Transaction], Details=[From Host=client, Size=0 KB, "
                                 "From=eve@other.org, To=ann@example.com;bob@example.com]"));

    set([](SMTPSettings& s) { s.useHideIPInHeader = s.useForInReceiveLine = true; });
    send("\r\n.\r\n");
    EXPECT_THAT(mails.take().at(0).text(), AllOf(StartsWith("Received: from client by example.com \r\n\t"),
                                                 HasSubstr(" \r\n\tfor <ann@example.com>; \r\n\t")));
}

// Printers and scripts send neither field, and large providers refuse mail without them.
TEST_F(SMTPDataTest, AddsTheFieldsThatMailOfUsersLacks) {
    const std::string ann = base64Encode(std::string("\0ann\0secret", 11));
    const std::string own = "message-id: <1@x>\r\nDate:\r\n Mon, 1 Jan 2024 10:00:00 +0000\r\n";
    struct Case {
        std::string login, data;
        bool getsDate, getsId;
    };
    const Case cases[] = {
        {ann, "Subject: Scan\r\n\r\nDate: x\r\n", true, true},
        {ann, "Subject: Scan\r\n", true, true},
        {ann, own + "\r\nText\r\n", false, false},
        {ann, "DKIM-Signature: v=1; h=from:\r\n Message-ID : to; b=x\r\n\r\nText\r\n", true, false},
        {"", "Subject: Scan\r\n\r\nText\r\n", false, false},
    };
    for (const Case& c : cases) {
        ASSERT_EQ(send(c.data + ".\r\n", "ann@example.com", c.login), accepted);
        const std::string text = mails.take().at(0).text(), header = text.substr(0, text.find("\r\n\r\n") + 2);
        EXPECT_EQ(header.find("\r\nDate: ") != header.npos, c.getsDate) << text;
        EXPECT_EQ(header.find("\r\nMessage-ID: <") != header.npos, c.getsId) << text;
        EXPECT_THAT(text, HasSubstr("\r\n" + c.data.substr(0, c.data.find("\r\n\r\n"))));
    }
}

TEST_F(SMTPDataTest, WhatHasNoHeaderIsAllText) {
    for (const char* login : {"", "AGFubgBzZWNyZXQ="}) {
        ASSERT_EQ(send("The server room is on fire\r\nCall: Bob\r\n.\r\n", "ann@example.com", login), accepted);
        EXPECT_THAT(mails.take().at(0).text(), EndsWith("\r\n\r\nThe server room is on fire\r\nCall: Bob\r\n"));
    }
}

TEST_F(SMTPDataTest, ABlankInFrontOfTheHeaderDoesNotEndIt) {
    ASSERT_EQ(send(" \r\nSubject: Hello\r\n\r\nHow are you?\r\n.\r\n"), accepted);
    const auto kept = mails.take();
    EXPECT_EQ(kept.at(0).mail->getReader().getDecodedSubject(), "Hello");
    EXPECT_THAT(kept.at(0).text(), EndsWith("\r\n\r\nHow are you?\r\n"));
}

TEST_F(SMTPDataTest, OnlyADotBetweenTwoWholeLineEndsEndsTheMail) {
    const std::string text = "A: b\r\n\r\n..\r\n.x\r\na\n.\r\nb\n.\nc\r\n";
    const std::string smuggled = "a\n.\nMAIL FROM:<x@y.z>\r\n";
    EXPECT_EQ(received(text + smuggled + ".\r\n"), "A: b\r\n\r\n.\r\nx\r\na .\r\nb . c\r\na . MAIL FROM:<x@y.z>\r\n");
    set([](SMTPSettings& s) { s.useConvertBareLFs = true; });
    EXPECT_EQ(received(text + smuggled + ".\r\n"),
              "A: b\r\n\r\n.\r\nx\r\na\r\n.\r\nb\r\n.\r\nc\r\na\r\n.\r\nMAIL FROM:<x@y.z>\r\n");

    SMTPDialogue(port()).follow("<\n> HELO client\n<\n> RCPT TO:<ann@example.com>\n<\n> DATA\n<\n> cut");
    smtp.deinit();
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Complete Email Transaction], Details=[The connection ended before"));
}

// As scripts send it: each line ends in LF, dots are doubled behind those too, and only the end is CR LF.
TEST_F(SMTPDataTest, TakesMailWithBareLineFeedsWholeOrNotAtAll) {
    std::string text;
    for (int i = 0; i < 20000; ++i) text += "line " + std::to_string(i) + "\n";
    const std::string mail = "Subject: Hi\nTo: ann@example.com\n\n..dot\n" + text + "\r\n.\r\n";
    const std::string_view notWhole[] = {mail, "Subject: Hi\r\n\r\none\ntwo\nthree\r\n.\r\n",
                                         "A: b\r\nSubject: Hi\r\n\none\r\n.\r\n",
                                         "A: b\r\nSubject: Hi\n\r\none\r\n.\r\n"};
    for (const auto text : notWhole) EXPECT_EQ(send(text), "554 Delivery failed: Lines must end with <CRLF>.");
    EXPECT_THAT(mails.take(), IsEmpty());

    set([](SMTPSettings& s) { s.useConvertBareLFs = true; });
    replaceAll(text, "\n", "\r\n");
    EXPECT_EQ(received(mail), "Subject: Hi\r\nTo: ann@example.com\r\n\r\n.dot\r\n" + text + "\r\n");
}

TEST_F(SMTPDataTest, LosesNothingOfLongLinesAndOfThoseWithZeroBytes) {
    const std::string words = "0123456789";
    std::string longLine;
    while (longLine.size() < 180000) longLine += words;
    const std::string zero("a\0b", 3);
    std::string text = received("X: " + longLine + "\r\nY: z\r\n\r\n" + zero + "\r\n" + longLine + ".\r\n" + longLine +
                                "\r\n.\r\n.\r\n");
    EXPECT_THAT(text, HasSubstr("\r\nY: z\r\n\r\na b\r\n"));
    for (std::size_t at = 0, end; (end = text.find("\r\n", at)) != text.npos; at = end + 2) ASSERT_LE(end - at, 998u);
    const auto bodyStart = text.find("a b\r\n") + 5;
    std::string body = text.substr(bodyStart);
    replaceAll(body, "\r\n", "");
    EXPECT_EQ(body, longLine + "." + longLine);
    std::string header = text.substr(0, text.find("\r\nY: z"));
    replaceAll(header, "\r\n ", "");  // folded, so still one field
    EXPECT_EQ(header, "X:" + longLine);
}

TEST_F(SMTPDataTest, DropsWhatGoesRoundInCirclesAndTellsOnlyTrustedSenders) {
    set([](SMTPSettings& s) { s.maxHopCount = 5; });
    std::string hops;
    for (int i = 0; i < 4; ++i) hops += "received: from x\r\n";
    EXPECT_THAT(received(hops + "\r\nReceived: in the body\r\n.\r\n"), StartsWith("received: from x"));

    // A stranger must not have the server send his text to whomever he names.
    const std::string looping = "Subject: Loop\r\nMessage-ID: <1@other.org>\r\n" + hops + "Received: y\r\n\r\n.\r\n";
    EXPECT_EQ(send(looping), "554 Delivery failed: Exceeded maximum hop count (6 hops).");
    EXPECT_THAT(mails.take(), IsEmpty());

    set([](SMTPSettings& s) { s.useSmtpAuth = false; });  // everybody may relay
    EXPECT_EQ(send(looping), accepted);
    const auto taken = mails.take();
    ASSERT_THAT(taken, SizeIs(1));
    EXPECT_FALSE(taken[0].filter);
    EXPECT_EQ(taken[0].mail->getRecipient(0).getAddress(), "eve@other.org");
    EXPECT_TRUE(taken[0].mail->getEnvelopeSender().empty());
    EXPECT_THAT(taken[0].text(), AllOf(HasSubstr("From: <admin@example.com>"), HasSubstr("In-Reply-To: <1@other.org>"),
                                       Not(HasSubstr("####"))));

    mails.refuses = true;  // the notice, too
    EXPECT_EQ(send(hops + hops + "\r\n.\r\n"), "451 Delivery failed: Unable to accept mail, please try again later.");
}

TEST_F(SMTPDataTest, RefusesWhatIsTooLargeAndTellsEachRecipient) {
    change([](MailServerSettings& s) { s.maxMailSizeKB = 20; });
    const std::string line = std::string(500, 'x') + "\r\n";
    std::string body = "\r\n";
    while (body.size() < 20 * 1024) body += line;
    EXPECT_THAT(received(body + ".\r\n"), HasSubstr(line));

    for (int i = 0; i < 500; ++i) body += line;
    EXPECT_EQ(send(body + ".\r\n", "ann@example.com bob@example.com"),
              "552 Delivery failed: Email exceeded the general maximum mail size of 20 KB.");
    const auto taken = mails.take();
    ASSERT_THAT(taken, SizeIs(2));
    for (const auto& notice : taken) EXPECT_THAT(notice.mail->getRecipients(), SizeIs(1));
    EXPECT_EQ(taken[1].mail->getRecipient(0).getAddress(), "bob@example.com");
    EXPECT_THAT(taken[1].text(), Not(HasSubstr("ann@example.com")));
    EXPECT_THAT(log(), HasSubstr("Email exceeded the general maximum mail size of 20 KB."));
}

TEST_F(SMTPDataTest, RefusesWhatNoRecipientMayEverHave) {
    Group small = *registry.findGroup(defaultGroupName);
    small.name = "Small";
    small.useMaxMailSizeKB = true;
    small.maxMailSizeKB = 2;
    registry.groups.put(small);
    user("ann", "example.com", "secret", "Small");
    load();
    const std::string large = "\r\n" + std::string(5 * 1024, 'x') + "\r\n.\r\n";
    const std::string tooLarge = "552 Delivery failed: The mail is larger than the accounts maximum mail size.";
    EXPECT_EQ(send(large), tooLarge);
    EXPECT_THAT(mails.take(), SizeIs(1));  // the recipient is told too
    EXPECT_EQ(send(large, "ann@example.com bob@example.com"), accepted);
    EXPECT_EQ(send(large, "ann@example.com", base64Encode(std::string("\0bob\0secret", 11))), tooLarge);
    mails.take();
    change([](MailServerSettings& s) { s.maxAccountSizeKB = 4; });
    EXPECT_EQ(send(large, "bob@example.com"), tooLarge);
}

TEST_F(SMTPDataTest, RefusesMailForSomebodyWhoIsDeletedMeanwhile) {
    ASSERT_TRUE(smtp.init());
    const auto sendWhile = [&](const std::string& recipient, const auto& happens) {
        SMTPDialogue client(port());
        client.follow("<\n> HELO x\n<\n> RCPT TO:<" + recipient + ">\n<\n> DATA\n<");
        happens();
        (void)registry.formerNames.save(root());
        load();
        client.say("\r\nText\r\n.\r\n");
        return client.hear();
    };
    const NameChange renaming{RecordKind::users, "example.com", "bob", "example.com", "bert"};
    EXPECT_EQ(sendWhile("bob@example.com", [&] { registry.rename(renaming); }), accepted);
    EXPECT_EQ(sendWhile("ann@example.com", [&] { registry.remove(RecordKind::users, {"ann"}, "example.com"); }),
              "554 Delivery failed: Account is not local, relaying disallowed.");
}

TEST_F(SMTPDataTest, AFullMailboxIsAReasonToTryAgainLater) {
    change([](MailServerSettings& s) { s.maxAccountSizeKB = 30; });
    const std::string large = "\r\n" + std::string(25 * 1024, 'x') + "\r\n.\r\n";
    const std::string full = "452 Delivery failed: Account has reached the allocation limit.";
    ASSERT_TRUE(smtp.init());
    SMTPDialogue late(port());  // begins while there is room
    late.follow("<\n> HELO x\n<\n> RCPT TO:<ann@example.com>\n<\n> DATA\n<");
    EXPECT_EQ(send(large), accepted);
    late.say(large);
    EXPECT_EQ(late.hear(), full);  // though the other mail is still on its way
    {
        const auto taken = mails.take();
        const auto ann = accounts.openAccount("test", "ann", "example.com", false);
        ASSERT_TRUE(ann);
        const Email& mail = *taken.at(0).mail;
        ASSERT_TRUE((*ann)->deliverEmail("test", mail, {}, nullptr, nullptr, mail.getRecipient(0)));
    }
    EXPECT_EQ(send(large), full);
    EXPECT_THAT(mails.take(), IsEmpty());
    EXPECT_EQ(send(large, "ann@example.com bob@example.com"), accepted);
    mails.take();
    SMTPDialogue client(port());
    client.follow("<\n> HELO x\n<");
    const auto sendNext = [&](const std::string& recipient) {
        client.follow("> RCPT TO:<" + recipient + ">\n<\n> DATA\n<");
        client.say(large);
        return client.hear();
    };
    EXPECT_EQ(sendNext("bob@example.com"), accepted);
    mails.take();
    client.follow("> RCPT TO:<bob@example.com>\n<\n> RSET\n<");
    EXPECT_EQ(sendNext("ann@example.com"), full);

    change([](MailServerSettings& s) { s.maxAccountSizeKB = 25; });
    constexpr std::string_view script =
        "> RCPT TO:<ann@example.com>\n< 452 Account has reached the allocation limit. <ann@example.com>\n"
        "> RCPT TO:<bob@example.com>\n< 250 Email address accepted. <bob@example.com>\n";
    EXPECT_EQ(client.follow(script), script);
    const auto ann = accounts.openAccount("test", "ann", "example.com", false);
    EXPECT_EQ((*ann)->viewDirectory("test", "Inbox")->getCount(), 2u);  // with one notice that says so
}

TEST_F(SMTPDataTest, AsksMailingListsToo) {
    MailingListSettings settings;
    settings.enabled = true;
    settings.name = "sales";
    settings.file = file("sales.ini");
    settings.maxTriggersPerDay = 1;
    registry.putMailingList("example.com", settings);
    load();
    {
        SMTPDialogue client(port());
        client.follow("<\n> HELO x\n<");
        constexpr std::string_view script =
            "> RCPT TO:<sales@example.com>\n< 550 The mailing list reaches nobody. <sales@example.com>\n";
        EXPECT_EQ(client.follow(script), script);
    }
    write("sales.ini", "{ addresses\r\n -=x@far.org\r\n}\r\n");
    EXPECT_EQ(send("Subject: Hello\r\n\r\n.\r\n", "sales@example.com"),
              "554 Delivery failed: The subject lacks the trigger text.");
    const std::string post = "Subject: Trigger\r\n\r\n.\r\n";
    EXPECT_EQ(send(post, "sales@example.com"), accepted);
    std::vector<EmailPtr> copies;
    for (const auto& taken : mails.take()) EXPECT_TRUE(accounts.deliverLocal("TEST", *taken.mail, copies).empty());

    SMTPDialogue client(port());
    client.follow("<\n> HELO x\n<");
    constexpr std::string_view script =
        "> RCPT TO:<sales@example.com>\n"
        "< 452 The mailing list has reached its limit of messages for today. <sales@example.com>\n";
    EXPECT_EQ(client.follow(script), script);
    EXPECT_EQ(send(post, "sales@example.com", base64Encode(std::string("\0bob\0secret", 11))), accepted);

    settings.allowAutoRemove = true;  // then only the subject tells a post from a command
    registry.putMailingList("example.com", settings);
    load();
    EXPECT_EQ(send(post, "sales@example.com"),
              "452 Delivery failed: The mailing list has reached its limit of messages for today.");
    EXPECT_EQ(send("Subject: remove me\r\n\r\n.\r\n", "sales@example.com"), accepted);

    settings.allowAutoAdd = settings.useAutoAddSubject = true;
    settings.maxAddressesPerDay = 0;
    registry.putMailingList("example.com", settings);
    load();
    EXPECT_EQ(send("Subject: add me\r\n\r\n.\r\n", "sales@example.com"),
              "554 Delivery failed: Exceeded maximum addresses per day limit.");

    settings.maxAddressesPerDay = 1;  // whoever joins comes into an empty one
    registry.putMailingList("example.com", settings);
    load();
    write("sales.ini", "{ addresses\r\n}\r\n");
    EXPECT_EQ(send(post, "sales@example.com"), "554 Delivery failed: The mailing list reaches nobody.");
    EXPECT_EQ(send("Subject: add me\r\n\r\n.\r\n", "sales@example.com"), accepted);
}

TEST_F(SMTPDataTest, KeepsACopyForTheSenderOnlyOfWhatWasTaken) {
    const std::string login = base64Encode(std::string("\0ann\0secret", 11));
    const auto sentCount = [this] {
        const auto account = accounts.openAccount("test", "ann", "example.com", false);
        const auto listing = (*account)->viewDirectory("test", "Sent");
        return listing ? int(listing->getCount()) : -1;
    };
    EXPECT_EQ(send("Subject: one\r\n\r\n.\r\n", "x@other.org", login), accepted);
    EXPECT_EQ(sentCount(), 1);
    EXPECT_TRUE(mails.take().at(0).mail->isSenderTrusted());
    mails.refuses = true;
    EXPECT_EQ(send("Subject: two\r\n\r\n.\r\n", "x@other.org", login),
              "451 Delivery failed: Unable to accept mail, please try again later.");
    EXPECT_EQ(sentCount(), 1);
}

TEST_F(SMTPDataTest, HoldsBackThoseWhoHaveSentEnoughToday) {
    set([](SMTPSettings& s) {
        s.useMaxMailsPerIPPerDay = true;
        s.maxMailsPerIPPerDay = 1;
    });
    ASSERT_TRUE(smtp.init());
    SMTPDialogue client(port());
    constexpr std::string_view script =
        "> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
        "> DATA\n< 354 Please send the data and end with a <CRLF>.<CRLF>.\n"
        "> .\n< 250 Email accepted and queued for delivery.\n"
        "> RCPT TO:<ann@example.com>\n"
        "< 451 Recipient refused. IP reached daily transfer limit (maximum emails).\n";
    client.follow("<\n> HELO x\n<");
    SMTPDialogue second(port());
    second.follow("<\n> HELO x\n<\n> RCPT TO:<ann@example.com>\n<");
    EXPECT_EQ(client.follow(script), script);
    constexpr std::string_view late = "> DATA\n< 451 IP reached daily transfer limit (maximum emails).\n";
    EXPECT_EQ(second.follow(late), late);
}

TEST_F(SMTPDataTest, SaysGoodbyeWhenTheServiceStops) {
    ASSERT_TRUE(smtp.init());
    SMTPDialogue client(port());
    client.follow("<\n> HELO x\n<\n> RCPT TO:<ann@example.com>\n<\n> DATA\n<\n> Subject: half");
    smtp.deinit();
    EXPECT_EQ(client.hear(), "421 Connection closing due to timeout or forced shutdown.");
    EXPECT_THAT(mails.take(), IsEmpty());
}

}  // namespace
