/*
 * Runs whole IMAP4 conversations against a server listening on a local port and compares its
 * answers line by line. Most tests open an IMAP4Dialogue, send raw text or a script in which "> "
 * marks what the client sends and "< " what it must hear, and then look at the log or the folders
 * for side effects. The fixture's accounts, registry and settings are shared with the running
 * service, so a test changes them before it opens the connection that should notice.
 */
#include "access/imap4/imap4_handler.h"

#include <gmock/gmock.h>

#include "core/text/base64.h"
#include "testing/access/test_imap4.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

namespace {

class IMAP4HandlerTest : public ::testing::Test, protected TestIMAP4 {};

// One connection walks through the states in order. Commands that need a login or a folder are
// refused first, then the login succeeds, and after it LOGIN itself is out of place while CHECK
// still lacks a folder.
TEST_F(IMAP4HandlerTest, AnswersTheCommandsOfASession) {
    IMAP4Dialogue client(port());
    EXPECT_EQ(client.greeting, "* OK Welcome to example.com, with Quenbyte Orvex Mail Server 7.0.1.");
    expect(client,
           "> a CAPABILITY\n"
           "< * CAPABILITY IMAP4rev1 IDLE LITERAL+ UIDPLUS CHILDREN AUTH=PLAIN AUTH=CRAM-MD5 AUTH=CRAM-SHA1\n"
           "< a OK CAPABILITY completed.\n"
           "> a CAPABILITY x\n< a BAD Protocol Error: Too many arguments.\n"
           "> a1\n< a1 BAD Protocol Error: No command following tag.\n"
           "> a XYZ\n< a BAD Protocol Error: Unknown command.\n"
           "> a SELECT INBOX\n< a BAD Protocol Error: Select received in wrong state.\n"
           "> a IDLE\n< a BAD Protocol Error: Idle received in wrong state.\n"
           "> a UID FETCH 1 FLAGS\n< a BAD Protocol Error: Uid received in wrong state.\n"
           "> a APPEND INBOX {5}\n< a BAD Protocol Error: Append received in wrong state.\n"
           "> a STARTTLS\n< a NO Start TLS Failure: SSL/TLS is not currently available.\n"
           "> a LOGIN ann@example.com\n< a BAD Protocol Error: Too few arguments.\n"
           "> a AUTHENTICATE GSSAPI\n< a NO Authenticate Failure: Authentication method not supported.\n"
           "> a AUTHENTICATE PLAIN\n< + \n> *\n< a BAD Authenticate Failure: Aborted by user.\n"
           "> a  noop  \n< a OK NOOP completed.\n"
           "> a login \"ann@example.com\" \"secret\"\n< a OK LOGIN completed.\n"
           "> a LOGIN ann@example.com secret\n< a BAD Protocol Error: Login received in wrong state.\n"
           "> a CHECK\n< a BAD Protocol Error: Check received in wrong state.\n"
           "> a LOGOUT\n< * BYE IMAP4rev1 Server logging out.\n< a OK LOGOUT completed.\n< (gone)\n");
    // LOGOUT has ended the first connection, so the empty line needs a new one. It has no tag to
    // repeat, hence the answer with "*".
    client = IMAP4Dialogue(port());
    client.say("\r\n");
    EXPECT_EQ(client.hear(), "* BAD Protocol Error: Empty command.");
}

TEST_F(IMAP4HandlerTest, RefusesForNowWhileNobodyKnowsTheUsers) {
    // This object is never loaded, which is the state the test is about. Both ways to log in must
    // then give the server's own trouble as the reason, not a wrong password.
    Accounts unread(systems);
    systems.accounts = &unread;
    const std::string reason = systems.messages.getText(MessageId::accountAccessFailed);
    IMAP4Dialogue client(port());
    EXPECT_THAT(client.ask("LOGIN ann@example.com secret"), ElementsAre("NO Login Failure: " + reason));
    EXPECT_THAT(client.ask("AUTHENTICATE CRAM-MD5"), ElementsAre("NO Authenticate Failure: " + reason));
    // The service is stopped before the pointer goes back, so that no session is still using
    // `unread` when it is destroyed at the end of the test.
    service.deinit();
    systems.accounts = &accounts;
}

// --- Commands of many kinds of words

TEST_F(IMAP4HandlerTest, LogsInWithEveryPasswordAndShowsNone) {
    // Passwords are looked for in the log below, so it is set to its most talkative level here.
    service.applyLogSettings(0, 5000, LogFile::Level::debug, 0);
    // Each password could be mistaken for syntax: braces within quotes, a word that begins like a
    // literal but does not end like one, and a literal of six octets with blanks, quotes and a
    // bracket in it.
    const std::pair<std::string, std::string> cases[] = {
        // a password and how it is sent
        {"(two)  blanks {5}", "\"(two)  blanks {5}\""},
        {"{5}x", "{5}x"},
        {" 'x' )", "{6+}\r\n 'x' )"},
    };
    for (const auto& [password, sent] : cases) {
        // The user gets a new password in each round, and load() makes the server know it before
        // the next connection logs in.
        user("ann", "example.com", password);
        load();
        EXPECT_THAT(IMAP4Dialogue(port()).ask("LOGIN ann@example.com " + sent), ElementsAre("OK LOGIN completed."));
        EXPECT_THAT(log(), AllOf(HasSubstr("t LOGIN ***"), Not(HasSubstr(password))));
    }
    // A quoted command name, or one behind another quoted word, must not get the password past the
    // masking. The answers do not matter here, only what the log shows.
    for (const char* line : {"\"LOGIN\" ann@example.com secret", "\"of two\" \"login\" ann@example.com secret"})
        (void)IMAP4Dialogue(port()).ask(line);
    EXPECT_THAT(log(), AllOf(HasSubstr("t \"LOGIN\" ***"), Not(HasSubstr("secret"))));
}

TEST_F(IMAP4HandlerTest, ReadsLiteralsByTheirOctets) {
    IMAP4Dialogue client(port());
    client.say("a LOGIN {15}\r\n");
    EXPECT_EQ(client.hear(), "+ Send next part of command.");
    client.say("ann@example.com {6}\r\n");
    EXPECT_EQ(client.hear(), "+ Send next part of command.");
    client.say("secret\r\n");
    EXPECT_EQ(client.hear(), "a OK LOGIN completed.");
    expect(client, "> a CREATE {4+}\n> Work\n< a OK CREATE completed.\n");
    // Three commands in one write. W"rk fills its four octets, quote included. Of "abcdef" three
    // octets are the name, and "def" is left over and refused. The NOOP behind it must still be
    // read as a command of its own.
    client.say("a CREATE {4+}\r\nW\"rk\r\na SUBSCRIBE {3+}\r\nabcdef\r\na NOOP\r\n");
    expect(client,
           "< a OK CREATE completed.\n< a BAD Protocol Error: Unexpected additional characters received.\n"
           "< a OK NOOP completed.\n"
           "> a STATUS {4+}\n> W\"rk (MESSAGES)\n< * STATUS \"W\\\"rk\" (MESSAGES 0)\n< a OK STATUS completed.\n"
           "> a RENAME {4+}\n> W\"rk Rest\n< a OK RENAME completed.\n");
}

// What was announced with "+" is on its way, whatever the server thinks of the command.
TEST_F(IMAP4HandlerTest, NeverRunsTheOctetsOfARefusedCommand) {
    IMAP4Dialogue client = connect("ann");
    // The octets of the literal are themselves a complete command of 15 octets. Should the server
    // lose count after a refusal, it would run them and create the folder Evil.
    const std::string evil = "x CREATE Evil\r\n", announced = " {" + std::to_string(evil.size()) + "+}\r\n" + evil;
    const std::string longWord(20480, 'x'), tooLong = "* BAD Protocol Error: Command buffer exceeded.";
    struct Case {
        std::string sent, answer;
    };
    std::string manyWords;
    for (int i = 0; i < 257; ++i) manyWords += " w";
    // The last two rows meet the limit of 20480 octets from both sides: "a NOOP " takes 7, so
    // 20473 more just fit and are refused for their arguments, while 20474 are one too many.
    // SEARCH is in the wrong state because no folder is selected.
    const Case cases[] = {
        {"a APPEND Nowhere" + announced + "\r\n",
         "a NO [TRYCREATE] Append Failure: Destination mailbox does not exist."},
        {"a APPEND INBOX (\\Recent)" + announced + "\r\n", "a BAD Protocol Error: Invalid flags specified."},
        {"a SEARCH SUBJECT" + announced + " ALL" + announced + "\r\n",
         "a BAD Protocol Error: Search received in wrong state."},
        {"a CREATE" + announced + "more\r\n", "a BAD Protocol Error: Unexpected additional characters received."},
        {"a CREATE" + announced + " more\r\n", "a BAD Protocol Error: Too many arguments."},
        {"a NOOP" + manyWords + announced + "\r\n", "a BAD Protocol Error: Argument limit exceeded."},
        {"a NOOP " + longWord + announced + announced + "\r\n", tooLong},
        {"a CREATE {20470+}\r\n" + longWord.substr(0, 20470) + "\r\n", tooLong},
        {"a CREATE {30000}\r\n", tooLong},  // waits, so there is nothing to skip
        {"a NOOP " + longWord.substr(0, 20473) + "\r\n", "a BAD Protocol Error: Too many arguments."},
        {"a NOOP " + longWord.substr(0, 20474) + "\r\n", tooLong},
    };
    for (const Case& c : cases) {
        // The NOOP goes out in the same write. Its answer must come directly after the one
        // refusal, which shows that nothing was skipped too far and nothing was answered twice.
        client.say(c.sent + "b NOOP\r\n");
        EXPECT_EQ(client.hear(), c.answer) << c.sent.substr(0, 80);
        EXPECT_EQ(client.hear(), "b OK NOOP completed.") << c.sent.substr(0, 80);
    }
    // An empty listing proves that none of the literals was run.
    EXPECT_THAT(client.ask("LIST \"\" Evil"), ElementsAre("OK LIST completed."));
}

// --- Logging in

TEST_F(IMAP4HandlerTest, LogsInByChallengeAndRefusesWhoMayNot) {
    set([](IMAP4Settings& s) { s.useAntiHammering = true; });
    // Eve's password is right and her account is enabled, so the group's missing IMAP4 right is
    // the one reason left to refuse her.
    Group closed;
    closed.name = "closed";
    closed.enableUsers = true;
    closed.allowIMAP4 = false;
    registry.groups.put(closed);
    user("eve", "example.com", "secret", "closed");
    load();
    IMAP4Dialogue client(port());
    expect(client,
           "> a LOGIN eve@example.com secret\n< a NO Login Failure: IMAP4 access is disabled for this account.\n");

    client.say("a AUTHENTICATE CRAM-MD5\r\n");
    // The first two characters are the "+ " before the base64 text. The decoded bytes go into the
    // HMAC below.
    const auto challenge = base64DecodeBytes(client.hear().substr(2));
    ASSERT_TRUE(challenge);
    EXPECT_THAT(*challenge, AllOf(::testing::StartsWith("<"), HasSubstr("@example.com>")));
    // Added before the login completes, since it is the login that sets off the retrieval checked
    // below.
    addRemoteMailbox(*open("ann"), "far.example");
    client.say(base64Encode("ann@example.com " + hmacMd5Hex("secret", *challenge)) + "\r\n");
    EXPECT_EQ(client.hear(), "a OK AUTHENTICATE completed.");
    EXPECT_THAT(fetched, ElementsAre("far.example for ann@example.com"));

    client = IMAP4Dialogue(port());
    client.say("a AUTHENTICATE PLAIN\r\n");
    EXPECT_EQ(client.hear(), "+ ");
    // The length is given because the text begins with a zero byte, where a plain C string would
    // end: 1 + 15 + 1 + 6 = 23.
    client.say(base64Encode(std::string("\0ann@example.com\0secret", 23)) + "\r\n");
    EXPECT_EQ(client.hear(), "a OK AUTHENTICATE completed.");

    // Wrong passwords cost time, in whatever way they come, and then shut her out.
    AntiHammerLimits strict;
    // One failure on each of the two connections makes two, so they must be counted together for
    // the right password to be refused afterwards.
    strict.maxFailedAttempts = 2;
    systems.antiHammering.applySettings(strict);
    IMAP4Dialogue wrong(port()), challenged(port());
    wrong.say("a LOGIN ann@example.com wrong\r\n");
    challenged.say("a AUTHENTICATE CRAM-SHA1\r\n");
    challenged.hear();
    challenged.say(base64Encode("ann@example.com 00") + "\r\n");
    const std::string shutOut = "Invalid username or password, or IP Address blocked due to too many login failures.\n";
    // Only the beginnings are compared: whichever failure is counted second may already get the
    // longer text about a block.
    EXPECT_THAT(wrong.hear(), ::testing::StartsWith("a NO Login Failure: Invalid username or password"));
    EXPECT_THAT(challenged.hear(), ::testing::StartsWith("a NO Authenticate Failure: Invalid "));
    expect(wrong, "> a LOGIN ann@example.com secret\n< a NO Login Failure: " + shutOut);
    // Eve still gets her own reason over the same connection, so the block on ann does not shut
    // out everybody at this address.
    expect(wrong,
           "> a LOGIN eve@example.com secret\n< a NO Login Failure: IMAP4 access is disabled for this account.\n");
    EXPECT_THAT(log(), AllOf(HasSubstr("Details=[eve@example.com: IMAP4 access disallowed.]"),
                             HasSubstr("Action=[Login], Details=[ann@example.com], Error=[")));
}

TEST_F(IMAP4HandlerTest, EndsASessionWhoseLoginWouldBeRefusedNow) {
    const Domain domain = *accounts.getDomain("example.com");
    const User ann = *accounts.getUserRecord("ann", "example.com");
    const Group group = *accounts.getUserGroup("ann", "example.com");
    User disabled = ann, renewed = ann;
    disabled.enabled = false;
    renewed.password = "fresh";
    Group without = group;
    without.allowIMAP4 = false;
    // The last case leaves the user alone and takes the right from the group, which is told to the
    // client in the same words as a disabled account.
    const std::tuple<User, Group, std::string_view> cases[] = {{disabled, group, "Account is disabled."},
                                                               {renewed, group, "Incorrect password."},
                                                               {ann, without, "Account is disabled."}};
    for (const auto& [user, rights, why] : cases) {
        IMAP4Dialogue client = connect("ann", "INBOX");
        // The session is already open and sends nothing. The changed records alone must make the
        // server say BYE and hang up.
        open("ann")->parkRecords(domain, user, rights);
        EXPECT_EQ(client.hear(), "* BYE Connection Closing: " + std::string(why));
        EXPECT_EQ(client.hear(), "(gone)");
        // The old records go back so that the next round can log in again.
        open("ann")->parkRecords(domain, ann, group);
    }
}

}  // namespace
