#include "smtp/smtp_handler.h"

#include <gmock/gmock.h>

#include <future>

#include "core/text/base64.h"
#include "testing/smtp/test_smtp.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;

namespace {

class SMTPHandlerTest : public ::testing::Test, protected TestSMTP {
protected:
    void start() { ASSERT_TRUE(smtp.init()); }
    // A connection that has heard the greeting.
    SMTPDialogue connect(std::string_view from = "127.0.0.1") {
        if (!smtp.isInitialised()) start();
        SMTPDialogue client(port(), from);
        client.hear();
        return client;
    }
    void expect(std::string_view script, std::string_view from = "127.0.0.1") {
        EXPECT_EQ(connect(from).follow(script), script);
    }
    void expectAfterHello(std::string_view script, std::string_view from = "127.0.0.1") {
        SMTPDialogue client = connect(from);
        client.follow("> HELO client\n< 250");
        EXPECT_EQ(client.follow(script), script);
    }
};

constexpr std::string_view serverLines = "< 250-example.com\n< 250-PIPELINING\n< 250-8BITMIME\n";

TEST_F(SMTPHandlerTest, AnswersTheCommandsOfASession) {
    start();
    EXPECT_EQ(SMTPDialogue(port()).hear(), "220 example.com ESMTP (Quenbyte Orvex Mail Server 7.0.1)");
    expect(
        "> HELO\n< 500 Unknown Command.\n"
        "> MAIL FROM:<a@b.c>\n< 503 Incorrect state, please say HELO or EHLO first.\n"
        "> RCPT TO:<a@b.c>\n< 503 Incorrect state, please say HELO or EHLO first.\n"
        "> DATA\n< 503 Incorrect state, please say HELO or EHLO first.\n"
        "> RSET\n< 503 Incorrect state, please say HELO or EHLO first.\n"
        "> AUTH PLAIN\n< 503 Incorrect state for AUTH.\n"
        "> STARTTLS\n< 454 SSL/TLS is not currently available.\n"
        "> noop\n< 250 Noop OK.\n"
        "> HeLo \n< 250 example.com\n"
        "> ehlo client\n< 250-example.com\n< 250-PIPELINING\n< 250-8BITMIME\n"
        "< 250-AUTH PLAIN LOGIN CRAM-MD5 CRAM-SHA1\n< 250 OK\n"
        "> VRFY ann\n< 500 Unknown Command.\n"
        "> DATA\n< 503 Not yet received any valid 'RCPT TO' commands.\n"
        "> MAIL FROM:<>\n< 250 Email address accepted. <>\n"
        "> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
        "> RSET\n< 250 Reset transaction states.\n"
        "> DATA\n< 503 Not yet received any valid 'RCPT TO' commands.\n"
        "> quitting\n< 221 Thank you and good bye.\n< (gone)\n");
    expect("> NOOP " + systems.selfQuestion + "\n< 250 " + systems.selfAnswer + "\n");
}

TEST_F(SMTPHandlerTest, KeepsControlCharactersOutOfRepliesAndHeaders) {
    SMTPDialogue client = connect();
    (void)client.socket->send("HELO a\nX-Evil: b\r\nMAIL FROM:<a\nb@c.d>\r\nRCPT TO:<a\tb@c.d>\r\nNOOP\r\n");
    EXPECT_EQ(client.hear(), "250 example.com");
    EXPECT_EQ(client.hear(), "501 Invalid use of MAIL command, should be 'MAIL FROM:<>'.");
    EXPECT_EQ(client.hear(), "501 Invalid use of RCPT command, should be 'RCPT TO:<>'.");
    EXPECT_EQ(client.hear(), "250 Noop OK.");
    client.follow("> RCPT TO:<ann@example.com>\n<\n> DATA\n<\n> Subject: x\n> .\n< 250");
    EXPECT_THAT(mails.take().at(0).text(), HasSubstr("Received: from a X-Evil: b ([127.0.0.1]) by example.com"));
}

TEST_F(SMTPHandlerTest, ChecksSenderAndRecipients) {
    set([](SMTPSettings& s) { s.maxRcptPerMail = 3; });
    expectAfterHello(
        "> MAIL ann@example.com\n< 501 Invalid use of MAIL command, should be 'MAIL FROM:<>'.\n"
        "> MAIL FROM: eve@other.org SIZE=1000\n< 250 Email address accepted. <eve@other.org>\n"
        "> MAIL FROM:< eve@other.org > SIZE=1000\n< 250 Email address accepted. <eve@other.org>\n"
        "> MAIL FROM:<\"e v>e\"@other.org> SIZE=1000\n< 250 Email address accepted. <\"e v>e\"@other.org>\n"
        "> MAIL FROM:<eve@other.org\n< 501 Invalid use of MAIL command, should be 'MAIL FROM:<>'.\n"
        "> MAIL FROM:<\"e v@other.org>\n< 250 Email address accepted. <\"e>\n"
        "> MAIL FROM:<eve@other.org>\n< 250 Email address accepted. <eve@other.org>\n"
        "> RCPT ann@example.com\n< 501 Invalid use of RCPT command, should be 'RCPT TO:<>'.\n"
        "> RCPT TO:<>\n< 501 Invalid email address. <>\n"
        "> RCPT TO:<eve@other.org>\n< 550 Account is not local, relaying disallowed. <eve@other.org>\n"
        "> RCPT TO:<nobody@example.com>\n< 550 Account is not local, relaying disallowed. <nobody@example.com>\n"
        "> RCPT TO:<Postmaster>\n< 250 Email address accepted. <Postmaster>\n"
        "> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
        "> RCPT TO:<ANN@example.com>\n< 250 Email address accepted. <ANN@example.com>\n"
        "> RCPT TO:<\"ann\"@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
        "> RCPT TO:<bob@example.com>\n< 250 Email address accepted. <bob@example.com>\n"
        "> RCPT TO:<admin@example.com>\n< 452 Too many recipients received. <admin@example.com>\n"
        "> DATA\n< 354 Please send the data and end with a <CRLF>.<CRLF>.\n"
        "> .\n< 250 Email accepted and queued for delivery.\n");
    const auto mail = std::move(mails.take().at(0).mail);
    EXPECT_EQ(mail->getEnvelopeSender().getAddress(), "eve@other.org");
    ASSERT_THAT(mail->getRecipients(), SizeIs(3));
    EXPECT_EQ(mail->getRecipient(0).getAddress(), "admin@example.com");

    set([](SMTPSettings& s) {
        s.maxRcptPerMail = 1000;
        s.useOnlyAllowAuthConnections = true;
    });
    expect("> EHLO client\n" + std::string(serverLines) +
           "< 250-AUTH PLAIN LOGIN CRAM-MD5 CRAM-SHA1\n< 250 OK\n"
           "> RCPT TO:<ann@example.com>\n"
           "< 530 Authentication required for acceptance of any email. <ann@example.com>\n");
}

TEST_F(SMTPHandlerTest, RefusesForNowWhileNobodyKnowsTheUsers) {
    Accounts unread(systems);
    systems.accounts = &unread;
    expectAfterHello(
        "> RCPT TO:<ann@example.com>\n< 451 Recipient refused.\n"
        "> AUTH CRAM-MD5\n< 454 Temporary authentication failure.\n");
    smtp.deinit();
    systems.accounts = &accounts;
}

TEST_F(SMTPHandlerTest, SaysTheSameAsTheFirstServerOfADomain) {
    domain("backed.org", DomainMode::backup);
    Domain alias = domain("alias.org", DomainMode::alias);
    alias.convertDomain = "backed.org";
    registry.putDomain(alias);
    load();
    firstServer.refusals["nobody@backed.org"] = "550 5.1.1 Nobody here has that name";
    expectAfterHello(
        "> RCPT TO:<ann@backed.org>\n< 250 Email address accepted. <ann@backed.org>\n"
        "> RCPT TO:<nobody@backed.org>\n< 550 5.1.1 Nobody here has that name\n"
        "> RCPT TO:<nobody@alias.org>\n< 550 5.1.1 Nobody here has that name\n");
}

TEST_F(SMTPHandlerTest, TellsWhyItCannotServe) {
    change([](MailServerSettings& s) {
        s.useMaxConnectionsPerIP = true;
        s.maxConnectionsPerIP = 1;
    });
    SMTPDialogue idle = connect();
    platform::ClockShift later(std::chrono::seconds(11));
    SMTPDialogue client = connect();
    EXPECT_EQ(idle.hear(), "421 Connection closing due to timeout or forced shutdown.");
    const std::string temporary = emails.folder() / "temp";  // where messages are written
    ASSERT_TRUE(platform::removeFolder(temporary) && platform::replaceFile(temporary, ""));
    constexpr std::string_view script =
        "> HELO x\n< 421 Server resource error, unable to allocate resources.\n< (gone)\n";
    EXPECT_EQ(client.follow(script), script);
}

TEST_F(SMTPHandlerTest, EndsASessionThatLeadsNowhere) {
    const auto answersTo = [](SMTPDialogue& client, std::string_view command, int most) {
        client.follow("> HELO client\n<");
        int answers = 0;
        while (answers < most && !client.follow("> " + std::string(command) + "\n<").ends_with("nowhere.\n")) ++answers;
        return answers;
    };
    for (const char* command : {"RSET", "NOOP", "HELO x", "VRFY ann", "DATA", "RCPT TO:<x@other.org>",
                                "RCPT TO:<ann@example.com>", "MAIL FROM:<eve@other.org>"}) {
        SMTPDialogue client = connect();
        EXPECT_THAT(answersTo(client, command, 200), ::testing::AnyOf(100, 101)) << command;
        EXPECT_EQ(client.hear(), "(gone)");
    }
    SMTPDialogue client = connect();
    for (int mail = 0; mail < 3; ++mail) {
        EXPECT_EQ(answersTo(client, "NOOP", 60), 60);
        client.follow("> RCPT TO:<ann@example.com>\n<\n> DATA\n<\n> .\n<");
    }
}

struct Relaying {
    std::string_view name;
    void (*arrange)(SMTPSettings&);
    bool isAllowed;  // from 127.0.0.2; the server is at 127.0.0.1
};
class SMTPRelayTest : public SMTPHandlerTest, public ::testing::WithParamInterface<Relaying> {};
TEST_P(SMTPRelayTest, IsLeftToThoseWhomTheSettingsName) {
    set(GetParam().arrange);
    expectAfterHello(GetParam().isAllowed ? "> RCPT TO:<x@other.org>\n< 250 Email address accepted. <x@other.org>\n"
                                          : "> RCPT TO:<x@other.org>\n"
                                            "< 550 Account is not local, relaying disallowed. <x@other.org>\n",
                     "127.0.0.2");
}
INSTANTIATE_TEST_SUITE_P(
    Each, SMTPRelayTest,
    ::testing::Values(Relaying{"NoLogin", [](SMTPSettings&) {}, false},
                      Relaying{"NoLoginNeeded", [](SMTPSettings& s) { s.useSmtpAuth = false; }, true},
                      Relaying{"SafeAddress",
                               [](SMTPSettings& s) {
                                   s.useRelaySafeIPs = s.useRestrictRelayToIPs = true;
                                   s.relaySafeIPs = IPGate("127.0.0.2");
                               },
                               true},
                      Relaying{"OwnAddressOnly",
                               [](SMTPSettings& s) { s.useRelaySafeIPs = s.useRelaySafeIPsAreLocal = true; }, false},
                      Relaying{"RestrictedToOthers",
                               [](SMTPSettings& s) {
                                   s.useSmtpAuth = false;
                                   s.useRestrictRelayToIPs = true;
                                   s.restrictRelayToIPs = IPGate("127.0.0.3");
                               },
                               false},
                      Relaying{"RestrictedToIt",
                               [](SMTPSettings& s) {
                                   s.useSmtpAuth = false;
                                   s.useRestrictRelayToIPs = s.useRestrictRelayBlockLocal = true;
                                   s.restrictRelayToIPs = IPGate("127.0.0.2");
                               },
                               true}),
    [](const auto& info) { return std::string(info.param.name); });

TEST_F(SMTPHandlerTest, RelaysForWhoHasJustReadMail) {
    set([](SMTPSettings& s) { s.useSmtpAuthPopBefore = true; });
    smtp.registerPOPBeforeSMTP(IPAddress("127.0.0.2"), {"ann@example.com", "secret"});
    smtp.registerPOPBeforeSMTP(IPAddress("127.0.0.3"), {"gone@example.com", "secret"});
    constexpr std::string_view accepted = "> RCPT TO:<x@other.org>\n< 250 Email address accepted. <x@other.org>\n";
    expectAfterHello(accepted, "127.0.0.2");
    expectAfterHello("> RCPT TO:<x@other.org>\n< 550 Account is not local, relaying disallowed. <x@other.org>\n",
                     "127.0.0.3");
    EXPECT_THAT(log(), HasSubstr("POP Before SMTP], Details=[ann@example.com"));
}

// --- Logging in

std::string plain(std::string_view user, std::string_view password) {
    return base64Encode(std::string(1, '\0').append(user).append(1, '\0').append(password));
}

TEST_F(SMTPHandlerTest, TellsWhyALoginCannotBegin) {
    smtp.applyLogSettings(0, 5000, LogFile::Level::debug, 0);
    const std::string login = plain("ann", "secret");
    expectAfterHello(
        "> AUTH XOAUTH2 abc\n< 504 Unknown AUTH mechanism.\n"
        "> AUTH CRAM-MD5 abc\n< 535 Invalid initial response.\n"
        "> AUTH PLAIN\n< 334 VXNlcm5hbWU6\n> *\n< 501 Authentication aborted by client.\n"
        "> AUTH PLAIN x\n< 535 Authentication failed.\n"
        "> auth login\n< 334 VXNlcm5hbWU6\n> *\n< 501 Authentication aborted by client.\n"
        "> AUTH LOGIN x\n< 334 UGFzc3dvcmQ6\n> y\n< 501 Authentication failed, unable to decode.\n"
        "> AUTH PLAIN " +
        login +
        "\n< 235 Authentication success.\n"
        "> AUTH PLAIN " +
        login +
        "\n< 503 Incorrect state for AUTH.\n"
        "> \tAUTH\tPLAIN " +
        login +
        "\n< 500 Unknown Command.\n"
        "> RCPT TO:<x@other.org>\n< 250 Email address accepted. <x@other.org>\n");
    EXPECT_THAT(log(), AllOf(HasSubstr("PLAIN ***"), Not(HasSubstr(login))));

    // Too many failures stop his logins, and no mail.
    set([](SMTPSettings& s) { s.useAntiHammering = true; });
    for (int i = 0; i < 5; ++i)
        systems.antiHammering.countWrong({.remote = IPAddress("127.0.0.1"), .local = {}}, {"bob", std::to_string(i)});
    expectAfterHello("> AUTH PLAIN " + plain("bob", "secret") +
                     "\n< 535 Authentication failed, or AUTH disabled due to too many login failures.\n"
                     "> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n");
}

TEST_F(SMTPHandlerTest, AsksAtEachMailWhetherTheAccountMayStillSend) {
    const std::string mail = "> MAIL FROM:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n",
                      recipient = "> RCPT TO:<x@other.org>\n",
                      accepted = "< 250 Email address accepted. <x@other.org>\n",
                      gone = "< 421 Connection closing, the account may no longer send.\n< (gone)\n",
                      ended = "> MAIL FROM:<ann@example.com>\n" + gone;
    const User ann = *registry.findUser("ann", "example.com");
    const Group group = registry.groupOf(ann);
    const auto changeTo = [&](const User& user, const Group& rights) {
        registry.putUser("example.com", user);
        registry.groups.put(rights);
        load();
    };
    User disabled = ann, renewed = ann;
    disabled.enabled = false;
    renewed.password = "fresh";
    Group without = group, limited = group;
    without.allowSMTPAuth = false;
    limited.useMaxMailSendsPerDay = true;
    limited.maxMailSendsPerDay = 0;

    set([](SMTPSettings& s) { s.useSmtpAuthPopBefore = true; });
    smtp.registerPOPBeforeSMTP(IPAddress("127.0.0.2"), {"ann@example.com", "secret"});
    for (const auto& [user, rights] : {std::pair{disabled, group}, {renewed, group}, {ann, without}}) {
        SMTPDialogue loggedIn = connect(), hasReadMail = connect("127.0.0.2"), withoutSender = connect("127.0.0.2");
        loggedIn.follow("> HELO x\n< 250\n> AUTH PLAIN " + plain("ann", "secret") + "\n< 235");
        for (SMTPDialogue* other : {&hasReadMail, &withoutSender}) other->follow("> HELO x\n< 250");
        EXPECT_EQ(loggedIn.follow(mail + recipient + accepted), mail + recipient + accepted);
        changeTo(user, rights);
        EXPECT_EQ(loggedIn.follow(ended), ended);
        EXPECT_EQ(hasReadMail.follow(ended), ended);
        EXPECT_EQ(withoutSender.follow(recipient + gone), recipient + gone);
        expectAfterHello(recipient + "< 550 Account is not local, relaying disallowed. <x@other.org>\n", "127.0.0.2");
        changeTo(ann, group);
    }
    SMTPDialogue client = connect("127.0.0.2");
    client.follow("> HELO x\n< 250");
    changeTo(ann, limited);
    EXPECT_THAT(client.follow(mail + recipient + "< 550"), HasSubstr("< 550 Recipient refused."));
}

// Every wrong password costs time: all of them at once.
TEST_F(SMTPHandlerTest, RefusesWrongPasswordsSlowlyAndCountsThem) {
    set([](SMTPSettings& s) { s.useAntiHammering = true; });
    systems.antiHammering.applySettings({.maxFailedAttempts = 4});
    start();
    const auto logIn = [this](std::string login) {
        SMTPDialogue client(port());
        client.follow("<\n> HELO x\n<");
        return client.follow(login + "< 535");
    };
    const std::string cram = base64Encode("ann 00112233445566778899aabbccddeeff") + "\n";
    std::vector<std::future<std::string>> answers;
    for (const std::string& login : {"> AUTH PLAIN " + plain("ann", "wrong") + "\n",
                                     "> AUTH LOGIN " + base64Encode("ann") + "\n< 334\n> " + base64Encode("no") + "\n",
                                     "> AUTH CRAM-MD5\n< 334\n> " + cram})
        answers.push_back(std::async(std::launch::async, logIn, login));
    for (auto& answer : answers) EXPECT_THAT(answer.get(), HasSubstr("< 535 Authentication failed."));

    EXPECT_TRUE(systems.antiHammering.getBlockedList().empty());
    systems.antiHammering.countWrong({.remote = IPAddress("127.0.0.1"), .local = {}}, {"ann", "another"});
    ASSERT_EQ(systems.antiHammering.getBlockedList().size(), 1u) << "it was her fourth";
    EXPECT_EQ(systems.antiHammering.getBlockedList()[0].address, "127.0.0.1 (ann@example.com)");
}

TEST_F(SMTPHandlerTest, TheFixedLoginCountsExactlyAndNotWithoutAPassword) {
    set([](SMTPSettings& s) {
        s.useSmtpAuthLoginDetails = true;
        s.smtpAuthLoginUser = "Relay";
        s.smtpAuthLoginPass.text = "Open Sesame";
    });
    const auto logIn = [this](std::string_view user, std::string_view password) {
        auto client = std::make_shared<SMTPDialogue>(connect());  // with the settings of now
        client->follow("> HELO x\n<");
        return std::async(std::launch::async, [client, command = "AUTH PLAIN " + plain(user, password)] {
            (void)client->socket->send(command + "\r\n");
            return client->hear();
        });
    };
    EXPECT_EQ(logIn("relay", "Open Sesame").get(), "235 Authentication success.");
    auto wrongCase = logIn("relay", "open sesame"), account = logIn("ann", "secret");
    set([](SMTPSettings& s) { s.smtpAuthLoginPass.text.clear(); });
    auto noPassword = logIn("relay", "");
    for (auto* refused : {&wrongCase, &account, &noPassword}) EXPECT_EQ(refused->get(), "535 Authentication failed.");
}

}  // namespace
