#include <gmock/gmock.h>

#include <functional>
#include <future>
#include <set>

#include "access/pop3.h"
#include "core/text/base64.h"
#include "core/text/hex.h"
#include "testing/access/test_neighbours.h"
#include "testing/accounts/test_service.h"
#include "testing/net/dialogue.h"

using namespace ovx;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

namespace {

class POP3HandlerTest : public ::testing::Test, protected Neighbours, protected TestService<POP3> {
protected:
    POP3HandlerTest() : TestService(static_cast<Neighbours&>(*this), static_cast<Neighbours&>(*this)) {}

    // A connection that has heard the greeting, and the challenge in it.
    Dialogue connect(std::string* challenge = nullptr) {
        Dialogue client(port());
        const std::string greeting = client.hear();
        if (challenge) *challenge = greeting.substr(greeting.rfind('<'));
        return client;
    }
    Dialogue logIn() {
        Dialogue client = connect();
        client.follow("> USER ann\n<\n> PASS secret\n<");
        return client;
    }
    void expect(std::string_view script) { EXPECT_EQ(connect().follow(script), script); }

    std::uint32_t put(std::string_view text, MailFlags flags = {}) { return deliver("ann", inboxName, text, flags); }
    std::vector<std::string> show(std::string_view folder) {
        std::vector<std::string> all;
        if (const auto listing = open("ann")->viewDirectory("TEST", folder))
            listing->mails().each([&](const MailState& mail) {
                all.push_back(platform::readFile(mail.getPath()).value_or("") + " " + std::to_string(mail.flags.bits));
            });
        return all;
    }
};

TEST_F(POP3HandlerTest, AnswersBeforeALogin) {
    EXPECT_THAT(
        Dialogue(port()).hear(),
        ::testing::MatchesRegex(
            "\\+OK Welcome to example.com, with Quenbyte Orvex Mail Server 7.0.1 <[0-9]+\\.[0-9]+@example.com>"));
    expect(
        "> NOO\n< -ERR Bad command.\n"
        "> STAT\n< -ERR Bad command, please send the USER command.\n"
        "> RETR 1\n< -ERR Bad command, please send the USER command.\n"
        "> USER\n< -ERR Bad command, please send the USER command.\n"
        "> QUIT \n< -ERR Bad command, please send the USER command.\n"
        "> APOP ann\n< -ERR Bad command, please send the USER command.\n"
        "> APOP ann \n< -ERR Bad command, please send the USER command.\n"
        "> PASS x\n< -ERR Please send USER command first.\n"
        "> AUTH PLAIN AGFubgBzZWNyZXQ=\n< -ERR Authentication mode not supported.\n"
        "> STLS\n< -ERR TLS is not currently enabled.\n"
        "> capa\n< +OK Capability list follows\n< USER\n< UIDL\n< TOP\n< SASL PLAIN CRAM-MD5 CRAM-SHA1\n"
        "< PIPELINING\n< .\n"
        "> auth plain\n< + \n> *\n< -ERR Authentication aborted by user.\n");
    expect("> Quit\n< +OK Thanks for visiting.\n< (gone)\n");
}

TEST_F(POP3HandlerTest, LogsInInEveryWay) {
    put("Subject: a\r\n\r\n");
    addRemoteMailbox(*open("ann"), "far.example");
    struct Way {
        std::string command;
        std::function<std::string(const std::string& challenge)> login;
    };
    const Way ways[] = {
        {"USER ann", [](auto&) { return "pass secret"; }},
        {"USER bob",
         [](auto& c) { return "APOP ann " + toLowerCase(bytesToHex(digest(DigestType::md5, c + "secret"))); }},
        {"AUTH PLAIN", [](auto&) { return base64Encode(std::string("\0ann\0secret", 11)); }},
        {"AUTH CRAM-MD5", [](auto& c) { return base64Encode("ann " + hmacMd5Hex("secret", c)); }},
        {"AUTH CRAM-SHA1", [](auto& c) { return base64Encode("ann " + hmacSha1Hex("secret", c)); }},
    };
    std::set<std::string> challenges;
    for (const auto& [command, login] : ways) {
        std::string challenge;
        Dialogue client = connect(&challenge);
        EXPECT_TRUE(challenges.insert(challenge).second) << challenge;
        const bool isCram = command.find("CRAM") != command.npos;
        EXPECT_THAT(client.follow("> " + command + "\n<"),
                    HasSubstr(isCram ? "< + " + base64Encode(challenge) : "< +"));
        client.follow("> " + login(challenge));
        EXPECT_EQ(client.hear(), "+OK Welcome ann, your inbox contains 1 emails (14 octets).") << command;
    }
    EXPECT_EQ(seen, std::vector<std::string>(std::size(ways), "127.0.0.1 ann@example.com"));
    addRemoteMailbox(*open("bob"), "switched.off.example", false);
    EXPECT_THAT(connect().follow("> USER bob\n<\n> PASS secret\n<"), HasSubstr("+OK Welcome bob"));
    EXPECT_EQ(fetched, std::vector<std::string>(std::size(ways), "far.example for ann@example.com"));
    EXPECT_THAT(log(), HasSubstr("127.0.0.1 -> Success: Action=[Login], Details=[ann@example.com]"));
}

// Every wrong password costs time: all of them at once.
TEST_F(POP3HandlerTest, RefusesWrongPasswordsSlowlyAndCountsThem) {
    user("none", "example.com", "");
    load();
    service.applyLogSettings(0, 5000, LogFile::Level::debug, 0);
    systems.antiHammering.applySettings({.maxFailedAttempts = 4});
    const std::string digest(32, '0'),
        incorrect = "< -ERR Incorrect username and password, please restart from USER.\n",
        failed = "< -ERR Authentication failed.\n";
    const std::string scripts[] = {
        "> USER ann\n< +OK Please send PASS now.\n> PASS wr ong\n" + incorrect +
            "> PASS secret\n< -ERR Please send USER command first.\n",
        "> USER none\n< +OK Please send PASS now.\n> PASS  \n" + incorrect,
        "> APOP ann " + digest + "\n" + failed,
        "> APOP none " + digest + "\n" + failed,
        "> APOP nobody " + digest + "\n" + failed,
        "> AUTH PLAIN\n< + \n> " + base64Encode(std::string("\0ann\0wrong", 10)) + "\n" + failed,
        "> AUTH CRAM-MD5\n<\n> " + base64Encode("ann " + digest) + "\n" + failed,
    };
    std::vector<std::future<std::string>> answers;
    for (const std::string& script : scripts)
        answers.push_back(std::async(std::launch::async, [client = std::make_shared<Dialogue>(connect()), &script] {
            return client->follow(script);
        }));
    for (std::size_t i = 0; i < answers.size(); ++i) {
        const std::string said = answers[i].get();
        EXPECT_THAT(scripts[i], ::testing::EndsWith(said.substr(said.rfind("> "))));
    }
    EXPECT_TRUE(systems.antiHammering.getBlockedList().empty());
    systems.antiHammering.countWrong({.remote = IPAddress("127.0.0.1"), .local = {}}, {"ann", "another"});
    ASSERT_EQ(systems.antiHammering.getBlockedList().size(), 1u) << "it was her fourth";
    EXPECT_EQ(systems.antiHammering.getBlockedList()[0].address, "127.0.0.1 (ann@example.com)");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Login], Details=[ann], Error=[Incorrect password.]"));
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Login], Details=[nobody], Error=[User does not exist.]"));
    for (const auto& secret : {std::string("wr ong"), digest, base64Encode(std::string("\0ann\0wrong", 10))})
        EXPECT_THAT(log(), Not(HasSubstr(secret)));
}

TEST_F(POP3HandlerTest, WhatTheServerCollectsFromItselfCountsForWhomItIs) {
    set([](POP3Settings& s) { s.useAntiHammering = true; });
    const auto collect = [this](std::string_view domain, std::string password) {
        std::string challenge;
        Dialogue client = connect(&challenge);
        const OwnVisits::Visit visit(systems.ownVisits, "+OK Welcome " + challenge, domain);
        return client.follow("> USER ann\n<\n> PASS " + password + "\n<");
    };
    for (int i = 0; i < 5; ++i) EXPECT_THAT(collect("evil.test", std::to_string(i)), HasSubstr("-ERR Incorrect"));
    EXPECT_THAT(collect("evil.test", "secret"), HasSubstr("-ERR Incorrect"));
    EXPECT_THAT(collect("example.com", "secret"), HasSubstr("+OK Welcome ann"));
    EXPECT_THAT(connect().follow("> USER bob\n<\n> PASS secret\n<"), HasSubstr("+OK Welcome bob"));
    EXPECT_EQ(systems.antiHammering.getBlockedList()[0].address, "retrievals of evil.test for ann@example.com");
    for (const char* name : {"eve", "fay", "gus", "hal", "ian"}) {
        std::string challenge;
        Dialogue client = connect(&challenge);
        const OwnVisits::Visit visit(systems.ownVisits, "+OK Welcome " + challenge, "example.com");
        (void)client.follow("> USER " + std::string(name) + "\n<\n> PASS guess\n<");
    }
    EXPECT_THAT(collect("example.com", "secret"), HasSubstr("+OK Welcome ann")) << "colleagues cannot end that";
}

TEST_F(POP3HandlerTest, RefusesWhomTheRightsExclude) {
    Group group = *accounts.getGroup(defaultGroupName);
    group.allowPOP3 = false;
    registry.groups.put(group);
    load();
    expect(
        "> USER ann\n< +OK Please send PASS now.\n"
        "> PASS secret\n< -ERR POP3 access is disabled for this account, please restart from USER.\n"
        "> PASS secret\n< -ERR POP3 access is disabled for this account, please restart from USER.\n"
        "> STAT\n< -ERR Bad command, please send the USER command.\n");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Login], Details=[ann@example.com: POP3 access disallowed.]"));
    EXPECT_TRUE(seen.empty());
}

TEST_F(POP3HandlerTest, ListsMarksAndDeletes) {
    const std::uint32_t first = put("one", {MailFlags::seen | MailFlags::deleted | MailFlags::hasAttachments});
    put("three");
    put("fifteen bytes..", {MailFlags::flagged});
    const auto suffix = [&](std::size_t i) {
        return open("ann")->viewDirectory("TEST", inboxName)->getMail(i).getSuffix();
    };
    const std::string id1 = suffix(0), id3 = suffix(2);

    Dialogue client = logIn();
    put("later");
    const std::string script =
        "> STAT\n< +OK 3 23\n"
        "> LIST\n< +OK 3 messages (23 octets)\n< 1 3\n< 2 5\n< 3 15\n< .\n"
        "> LIST 0\n< -ERR No such mail.\n> LIST 4\n< -ERR No such mail.\n"
        "> LIST 99999999999\n< -ERR No such mail.\n> TOP  1\n< -ERR No such mail.\n"
        "> LIST -1\n< -ERR Bad command.\n> TOP 1\n< -ERR Bad command.\n> TOP 10\n< -ERR Bad command.\n"
        "> USER ann\n< -ERR Bad command.\n> STLS\n< -ERR Bad command.\n"
        "> DELE 2\n< +OK message 2 deleted.\n> dele 2\n< -ERR message 2 already deleted.\n"
        "> RETR 2\n< -ERR message 2 is deleted.\n> TOP 2 1\n< -ERR message 2 is deleted.\n"
        "> LIST 2\n< -ERR message 2 is deleted.\n> UIDL 02\n< -ERR message 2 is deleted.\n"
        "> STAT\n< +OK 2 18\n"
        "> LIST\n< +OK 2 messages (18 octets)\n< 1 3\n< 3 15\n< .\n"
        "> LIST 3\n< +OK 3 15\n> UIDL 3\n< +OK 3 " +
        id3 +
        "\n"
        "> UIDL\n< +OK 2 messages\n< 1 " +
        id1 + "\n< 3 " + id3 +
        "\n< .\n"
        "> NOOP\n< +OK No problem.\n"
        "> HELP\n< +OK Commands accepted: USER, PASS, LIST, TOP, UIDL, STAT, RETR, DELE, RSET, CAPA, APOP, AUTH "
        "CRAM-MD5, "
        "AUTH CRAM-SHA1, AUTH PLAIN, STLS, HELP, NOOP and QUIT.\n"
        "> RSET\n< +OK All messages undeleted, your inbox contains 3 emails (23 octets).\n"
        "> DELE 1\n< +OK message 1 deleted.\n> DELE 3\n< +OK message 3 deleted.\n";
    EXPECT_EQ(client.follow(script), script);
    client.socket->close();  // without QUIT nothing is deleted
    EXPECT_EQ(show(inboxName).size(), 4u);

    // What other programs marked meanwhile stays on the messages.
    client = logIn();
    client.follow("> DELE 1\n<\n> DELE 2\n<\n> DELE 3\n<");
    (void)open("ann")->changeFlags("TEST", inboxName, {first}, {MailFlags::answered, 0});
    (void)open("ann")->deleteEmailsByUid("TEST", {first + 1}, inboxName, false);
    EXPECT_EQ(client.follow("> QUIT\n<\n<"), "> QUIT\n< +OK Thanks for visiting.\n< (gone)\n");
    EXPECT_THAT(show(inboxName), ElementsAre("later 16"));
    EXPECT_THAT(show("Deleted"),
                ElementsAre("three 16",
                            "one " + std::to_string(MailFlags::seen | MailFlags::hasAttachments | MailFlags::answered),
                            "fifteen bytes.. 64"));
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Quit (Purge Flagged Emails)], Details=[Deleted 3 emails.]"));
}

TEST_F(POP3HandlerTest, SendsWhatIsStored) {
    struct Case {
        std::string_view stored, retr, top0, top1;
    };
    const Case cases[] = {
        {"A: b\r\n\r\n.\r\n..two\r\n\r\nend", "< A: b\n< \n< ..\n< ...two\n< \n< end\n< .\n", "< A: b\n< \n< .\n",
         "< A: b\n< \n< ..\n< .\n"},
        {"\r\nbody\r\n", "< \n< body\n< .\n", "< \n< \n< .\n", "< \n< body\n< .\n"},
        {"A: b\r\n", "< A: b\n< \n< .\n", "< A: b\n< \n< .\n", "< A: b\n< \n< .\n"},
        {"", "< \n< .\n", "< \n< .\n", "< \n< .\n"},
    };
    for (const Case& one : cases) put(one.stored);
    Dialogue client = logIn();
    int number = 0;
    for (const auto& [stored, retr, top0, top1] : cases) {
        const std::string n = std::to_string(++number);
        const auto expectAnswer = [&](const std::string& command, const std::string& first, std::string_view rest) {
            const std::string script = "> " + command + "\n< +OK " + first + "\n" + std::string(rest);
            EXPECT_EQ(client.follow(script), script);
        };
        expectAnswer("RETR " + n, std::to_string(stored.size()) + " octets", retr);
        expectAnswer("TOP " + n + " 0", "Message header and 0 lines being sent.", top0);
        expectAnswer("TOP " + n + " 1", "Message header and 1 lines being sent.", top1);
    }

    // Many clients take a bare line feed for the end of a line.
    put("A: b\r\n\r\nend\n.\nmore\r\n");
    client = logIn();
    client.follow("> RETR 5\n<\n<\n<");
    EXPECT_EQ(client.hear(), "end\n..\nmore");
}

TEST_F(POP3HandlerTest, SendsAnEndlessLineAsOne) {
    const std::string dots(3 << 20, '.');
    put(dots + "\r\n\r\n");
    Dialogue client = logIn();
    client.say("RETR 1\r\n");
    (void)client.hear();
    std::string sent, piece(65536, '\0');
    while (!sent.ends_with("\r\n.\r\n")) {
        const std::size_t size = client.socket->receive(piece, std::chrono::seconds(30)).value_or(0);
        ASSERT_GT(size, 0u);
        sent.append(piece, 0, size);
    }
    EXPECT_TRUE(sent == "." + dots + "\r\n\r\n.\r\n");
}

TEST_F(POP3HandlerTest, FindsAMessageThatOthersMarkedAndMissesOneThatIsGone) {
    const std::uint32_t first = put("one\r\n\r\n"), second = put("two\r\n\r\n");
    Dialogue client = logIn();
    (void)open("ann")->changeFlags("TEST", inboxName, {first}, {MailFlags::seen, 0});
    (void)open("ann")->deleteEmailsByUid("TEST", {second}, inboxName, false);
    const std::string_view script =
        "> RETR 1\n< +OK 7 octets\n< one\n< \n< .\n"
        "> RETR 2\n< -ERR Server Error: Unable to open mail file.\n"
        "> STAT\n< +OK 2 14\n";
    EXPECT_EQ(client.follow(script), script);
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Retrieve Email], Details=[UID=2: Unable to open mail file.]"));
}

TEST_F(POP3HandlerTest, EndsWhenTheAccountMayNotBeUsedAnyMore) {
    Dialogue client = logIn();
    User disabled = *registry.findUser("ann", "example.com");
    disabled.enabled = false;
    registry.putUser("example.com", disabled);
    load();
    EXPECT_EQ(client.hear(), "-ERR Connection Closing: Account is disabled.");
    EXPECT_EQ(client.hear(), "(gone)");
}

TEST_F(POP3HandlerTest, ForgetsUnderTLSWhatWasSaidInTheClear) {
    useTLS();
    Dialogue client = connect();
    const std::string_view capabilities =
        "> CAPA\n< +OK Capability list follows\n< USER\n< UIDL\n< TOP\n< SASL PLAIN CRAM-MD5 CRAM-SHA1\n< PIPELINING\n";
    const std::string clear = std::string(capabilities) + "< STLS\n< .\n> USER ann\n< +OK Please send PASS now.\n";
    EXPECT_EQ(client.follow(clear), clear);
    EXPECT_EQ(client.follow("> STLS\n<"), "> STLS\n< +OK Begin TLS negotiation now.\n");
    ASSERT_TRUE(client.socket->startClientTLS("localhost"));
    const std::string secure = "> PASS secret\n< -ERR Please send USER command first.\n" + std::string(capabilities) +
                               "< .\n> STLS\n< -ERR SSL/TLS already initialised.\n";
    EXPECT_EQ(client.follow(secure), secure);
}

}  // namespace
