// FETCH, SEARCH and UID as a client speaks them.
#include <gmock/gmock.h>

#include "testing/access/test_imap4.h"
#include "testing/test_waiting.h"

using namespace ovx;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

namespace {

class IMAP4FetchTest : public ::testing::Test, protected TestIMAP4 {
protected:
    IMAP4FetchTest() {
        for (const char* text :
             {"Subject: one\r\n\r\n1\r\n", "Subject: two\r\n\r\n22\r\n", "Subject: three\r\n\r\n333\r\n"})
            deliver("ann", "Inbox", text, {0});
    }
};

TEST_F(IMAP4FetchTest, AnswersWithWhatWasAsked) {
    IMAP4Dialogue client = connect("ann", "Inbox");
    expect(client,
           "> a FETCH 1:2 (FLAGS UID)\n< * 1 FETCH (FLAGS () UID 1)\n< * 2 FETCH (FLAGS () UID 2)\n"
           "< a OK FETCH completed.\n"
           "> a FETCH 1,3 RFC822.SIZE\n< * 1 FETCH (RFC822.SIZE 19)\n< * 3 FETCH (RFC822.SIZE 23)\n"
           "< a OK FETCH completed.\n"
           "> a UID FETCH 2 RFC822.SIZE\n< * 2 FETCH (RFC822.SIZE 20 UID 2)\n< a OK FETCH completed.\n"
           "> a UID FETCH 2 (uid flags)\n< * 2 FETCH (UID 2 FLAGS ())\n< a OK FETCH completed.\n"
           "> a UID FETCH 9 FLAGS\n< a OK FETCH completed.\n"
           "> a FETCH 9 FLAGS\n< a NO Fetch Failure: Invalid message set.\n"
           "> a FETCH 1 (FLAGS BOGUS)\n< a NO Fetch Failure: Invalid fetch field specified.\n"
           "> a FETCH 1\n< a BAD Protocol Error: Too few arguments.\n"
           "> a FETCH 1 (BODY.PEEK[9] BODY.PEEK[TEXT]<1.9> FLAGS)\n< * 1 FETCH (BODY[9] NIL BODY[TEXT]<1> {2}\n< \n"
           "<  FLAGS ())\n< a OK FETCH completed.\n");
    // Each macro stands for its items; the larger one covers the smaller one that stands alone.
    const auto count = [&](std::string_view items) {
        const std::string line = client.ask("FETCH 1 " + std::string(items)).front();
        int found = 0;
        for (std::size_t at = 0; (at = line.find("FLAGS", at)) != line.npos; ++at) ++found;
        return found;
    };
    EXPECT_EQ(count("(UID FULL ALL FLAGS)"), 2);
    EXPECT_EQ(count("(FULL ALL)"), 2);
    EXPECT_EQ(count("FAST"), 1);
}

TEST_F(IMAP4FetchTest, ReadingMarksMessages) {
    IMAP4Dialogue reader = connect("ann");
    reader.ask("EXAMINE Inbox");
    expect(reader, "> a FETCH 1 RFC822.TEXT\n< * 1 FETCH (RFC822.TEXT {3}\n< 1\n< )\n< a OK FETCH completed.\n");
    IMAP4Dialogue client = connect("ann", "Inbox");
    expect(client,
           "> a FETCH 1 (FLAGS BODY[TEXT] FLAGS)\n< * 1 FETCH (FLAGS () BODY[TEXT] {3}\n< 1\n"
           "<  FLAGS (\\Seen))\n< * 1 FETCH (FLAGS (\\Seen))\n< a OK FETCH completed.\n"
           "> a FETCH 1 RFC822.TEXT\n< * 1 FETCH (RFC822.TEXT {3}\n< 1\n< )\n< a OK FETCH completed.\n");
    // What the server and others have noted on a message meanwhile stays.
    (void)open("ann")->changeFlags("TEST", "Inbox", {2}, {MailFlags::forwarded, 0});
    expect(client, "> a NOOP\n< a OK NOOP completed.\n");  // its own marks are no client's business
    client.ask("FETCH 2 RFC822");
    EXPECT_EQ(open("ann")->viewDirectory("TEST", "Inbox")->findByUid(2)->flags.bits,
              MailFlags::forwarded | MailFlags::seen);
    EXPECT_THAT(log(), HasSubstr("Action=[Fetch Mail Data], Details=[IDs=2]"));
}

TEST_F(IMAP4FetchTest, LeavesOutWhatCannotBeRead) {
    IMAP4Dialogue client = connect("ann", "Inbox");
    ASSERT_TRUE(platform::removeFile(open("ann")->viewDirectory("TEST", "Inbox")->findByUid(2)->getPath()));
    expect(client,
           "> a FETCH 1:3 BODY.PEEK[TEXT]\n< * 1 FETCH (BODY[TEXT] {3}\n< 1\n< )\n"
           "< * 3 FETCH (BODY[TEXT] {5}\n< 333\n< )\n< a NO Fetch Failure: The UID does not exist.\n"
           "> a SEARCH NOT BODY 1\n< * SEARCH 3\n< a OK SEARCH completed.\n");
}

TEST_F(IMAP4FetchTest, AClientThatGoesIsNoTroubleOfTheAccount) {
    deliver("ann", "Inbox", "\r\n" + std::string(20'000'000, 'x'));
    {
        IMAP4Dialogue client = connect("ann", "Inbox");
        client.say("a FETCH 4 RFC822\r\n");
        client.hear();
    }
    ASSERT_TRUE(waitUntil([&] { return log().find("Fetch Mail Data") != std::string::npos; }));
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Fetch Mail Data]"));
}

TEST_F(IMAP4FetchTest, TellsTheSizeOfWhatItSends) {
    IMAP4Dialogue client = connect("ann", "Inbox");
    const std::string path = open("ann")->viewDirectory("TEST", "Inbox")->findByUid(2)->getPath();
    ASSERT_TRUE(platform::File(path, platform::File::Open::createEmpty).write("Subj"));
    expect(client,
           "> a FETCH 2 (RFC822.SIZE BODY.PEEK[])\n< * 2 FETCH (RFC822.SIZE 4 BODY[] {4}\n< Subj)\n< a OK FETCH "
           "completed.\n");
}

TEST_F(IMAP4FetchTest, TakesNoUnreadableMessageForGoneOrEmpty) {
    IMAP4Dialogue client = connect("ann", "Inbox");
    const std::string path = open("ann")->viewDirectory("TEST", "Inbox")->findByUid(2)->getPath();
    ASSERT_TRUE(platform::removeFile(path));  // or it would be found again where it is put aside
    const UnreachableFolder unreadable(path);
    expect(client,
           "> a FETCH 2 BODY.PEEK[]\n< a NO Fetch Failure: Access to the account failed (may be too busy).\n"
           "> a SEARCH NOT BODY 22\n< * SEARCH 1 3\n< a NO Search Failure: Access to the account failed (may be too "
           "busy).\n");
}

TEST_F(IMAP4FetchTest, Searches) {
    IMAP4Dialogue client = connect("ann", "Inbox");
    client.ask("STORE 2 +FLAGS (\\Seen)");
    client.ask("UID COPY 1 Inbox");  // 4
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"SEARCH UNSEEN", "* SEARCH 1 3 4"},
        {"UID SEARCH SEEN", "* SEARCH 2"},
        {"SEARCH 2:9 UNSEEN", "* SEARCH 3 4"},
        {"SEARCH 9 UNSEEN", "* SEARCH"},
        {"SEARCH UID 2:3 UNSEEN", "* SEARCH 3"},
        {"SEARCH 1:2 UID 2:3", "* SEARCH 2"},
        {"SEARCH 9 UID 2:3", "* SEARCH"},
        {"SEARCH (1:2 (UNSEEN))", "* SEARCH 1"},
        {"SEARCH LARGER 19", "* SEARCH 2 3"},
        {"SEARCH SUBJECT \"t\" NOT TEXT {2+}\r\n22", "* SEARCH 3"},
        {"SEARCH (SUBJECT {1+}\r\nt) SEEN", "* SEARCH 2"},
        {"SEARCH SUBJECT 1", "* SEARCH"},
        {"SEARCH TEXT \"1\"", "* SEARCH 1 4"},
        {"SEARCH UID", "NO Protocol Error: Invalid UID set specified."},
        {"SEARCH UID abc SEEN", "BAD Protocol Error: Invalid search field specified."},
        {"SEARCH", "BAD Protocol Error: Too few arguments."},
        {"SEARCH CHARSET", "BAD Protocol Error: Too few arguments."},
        {"SEARCH CHARSET UTF-8 SEEN",
         "NO [BADCHARSET (\"base64\" \"quoted-printable\" \"us-ascii\")] Search Failure: Unsupported charset "
         "specified."},
        {"SEARCH CHARSET base64 SUBJECT \"dGhyZWU=\"", "* SEARCH 3"},
        {"UID SEARCH CHARSET quoted-printable SUBJECT \"thr=65e\"", "* SEARCH 3"},
        {"SEARCH CHARSET base64 SUBJECT \"three\"",
         "BAD Protocol Error: Charset Base64 does not match all search strings."},
        {"UID MOVE 1 x", "NO UID Failure: Invalid UID command specified."},
        {"UID FETCH", "BAD Protocol Error: Too few arguments."},
    };
    for (const auto& [command, answer] : cases) EXPECT_EQ(client.ask(command).front(), answer) << command;
    EXPECT_THAT(log(), HasSubstr("Action=[Search Directory], Details=[Directory=Inbox: Matched 3 emails.]"));
}

}  // namespace
