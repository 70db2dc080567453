#include <gmock/gmock.h>

#include "access/imap4/imap4_handler.h"
#include "testing/access/test_imap4.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

namespace {

class IMAP4TransferTest : public ::testing::Test, protected TestIMAP4 {
protected:
    void deliverMany(int count) {
        for (int i = 1; i <= count; ++i) deliver("ann", "Inbox", "mail " + std::to_string(i));
    }
    AccountSubDirState listing(std::string_view folder) { return *open("ann")->viewDirectory("TEST", folder); }
    std::string textOf(std::string_view folder, std::size_t index) {
        return platform::readFile(listing(folder).getMail(index).getPath()).value_or("(no file)");
    }
    std::string dirUid(std::string_view folder) { return std::to_string(*open("ann")->directoryExists(folder)); }
};

TEST_F(IMAP4TransferTest, AppendKeepsEveryOctet) {
    IMAP4Dialogue client = connect("ann", "INBOX");
    const std::string texts[] = {
        "Subject: x\r\n\r\nlast line without an end",
        "Subject: x\r\n\r\n" + std::string(5000, 'l') + "\r\n.\r\na NOOP\r\n\r\n",
        "bare\nline\rends and a " + std::string(1, '\0') + "\r\n",
        std::string(300000, 'x') + "\r\n",
    };
    std::size_t count = 0;
    for (const std::string& text : texts) {
        const std::string size = std::to_string(text.size());
        client.say("a APPEND \"INBOX\" (\\Seen \\Flagged) \"17-Jul-1996 02:44:25 -0700\" {" + size + "}\r\n");
        EXPECT_EQ(client.hear(), "+ Send next part of command.");
        client.say(text + "\r\n");
        ++count;
        EXPECT_EQ(client.hear(), "* " + std::to_string(count) + " EXISTS");
        EXPECT_EQ(client.hear(), "* " + std::to_string(count) + " RECENT");
        EXPECT_EQ(client.hear(),
                  "a OK [APPENDUID " + dirUid("Inbox") + " " + std::to_string(count) + "] APPEND completed.");
        EXPECT_EQ(textOf("Inbox", count - 1), text);
    }
    const MailState mail = listing("Inbox").getMail(0);
    EXPECT_EQ(mail.flags.bits, MailFlags::recent | MailFlags::seen | MailFlags::flagged);
    EXPECT_EQ(mail.time, 837596665 * platform::FileTime(1'000'000'000));
    EXPECT_THAT(platform::listNames(emails.folder() / "temp"), ::testing::Optional(IsEmpty()));
    client.say("a APPEND {5+}\r\nINBOX {2+}\r\nhi\r\n");  // the folder's name can be a literal too
    client.hear(), client.hear();
    EXPECT_THAT(client.hear(), HasSubstr("APPEND completed."));
}

TEST_F(IMAP4TransferTest, AppendRefusesBeforeTheMessageIsSent) {
    systems.set([](MailServerSettings& s) { s.maxMailSizeKB = 1; });
    IMAP4Dialogue client = connect("ann");
    expect(client,
           "> a APPEND INBOX {1025}\n< a NO Append Failure: Email exceeds maximum mail size.\n"
           "> a APPEND None {5}\n< a NO [TRYCREATE] Append Failure: Destination mailbox does not exist.\n"
           "> a APPEND INBOX (\\Junk) {5}\n< a BAD Protocol Error: Invalid flags specified.\n"
           "> a APPEND INBOX () yesterday {5}\n< a BAD Protocol Error: Invalid date specified.\n"
           "> a APPEND INBOX yesterday {5}\n< a BAD Protocol Error: Invalid flags/date specified.\n"
           "> a APPEND INBOX\n< a BAD Protocol Error: Too few arguments.\n"
           "> a APPEND INBOX () {5}\n< + Send next part of command.\n> hello\n"
           "< a OK [APPENDUID 1 1] APPEND completed.\n");
}

TEST_F(IMAP4TransferTest, ExpungeCountsDownAndCloseIsSilent) {
    deliverMany(5);
    IMAP4Dialogue client = connect("ann", "INBOX");
    expect(client,
           "> a STORE 2,4 +FLAGS (\\Deleted)\n< * 2 FETCH (FLAGS (\\Deleted))\n< * 4 FETCH (FLAGS (\\Deleted))\n"
           "< a OK STORE completed.\n"
           "> a UID EXPUNGE 1:3\n< * 2 EXPUNGE\n< a OK EXPUNGE completed.\n"
           "> a EXPUNGE\n< * 3 EXPUNGE\n< a OK EXPUNGE completed.\n"
           "> a EXPUNGE\n< a OK EXPUNGE completed.\n"
           "> a EXPUNGE 1\n< a BAD Protocol Error: Too many arguments.\n"
           "> a UID EXPUNGE x\n< a NO Expunge Failure: Invalid message set.\n"
           "> a STORE 1 +FLAGS \\Deleted\n< * 1 FETCH (FLAGS (\\Deleted))\n< a OK STORE completed.\n"
           "> a CLOSE 1\n< a BAD Protocol Error: No arguments expected.\n"
           "> a CLOSE\n< a OK CLOSE completed.\n"
           "> a CLOSE\n< a BAD Protocol Error: Close received in wrong state.\n");
    EXPECT_EQ(listing("Inbox").getCount(), 2u);

    client.ask("EXAMINE INBOX");
    expect(client,
           "> a EXPUNGE\n< a NO [READONLY] Read-Only access granted.\n"
           "> a STORE 99 FLAGS (\\Seen)\n< a NO [READONLY] Read-Only access granted.\n");
}

TEST_F(IMAP4TransferTest, CopyIsWholeOrNothing) {
    deliverMany(5);
    open("ann")->createDirectory("TEST", "Work");
    IMAP4Dialogue client = connect("ann", "INBOX");
    const std::string work = dirUid("Work"), inbox = dirUid("Inbox");
    (void)open("ann")->deleteEmailsByUid("TEST", {4}, "Inbox", false);
    client.ask("NOOP");  // 4 is now the message 5
    expect(client, "> a COPY 1:2,4 Work\n< a OK [COPYUID " + work + " 5,1:2 7:9] COPY completed.\n");
    EXPECT_EQ(textOf("Work", 0), "mail 5");

    // Gone on disk, while the client still counts it.
    (void)open("ann")->deleteEmailsByUid("TEST", {2}, "Inbox", false);
    expect(client,
           "> a COPY 1:4 Work\n< * 2 EXPUNGE\n< a NO Copy Failure: The UID does not exist.\n"
           "> a COPY 9 Work\n< a NO Copy Failure: Invalid message set.\n"
           "> a COPY 1 None\n< a NO [TRYCREATE] Copy Failure: Destination folder does not exist.\n"
           "> a UID COPY 99 Work\n< a OK COPY completed, 0 messages copied.\n"
           "> a UID COPY 1 Work\n< a OK COPY completed.\n"
           "> a COPY 3 INBOX\n< * 4 EXISTS\n< * 0 RECENT\n< a OK [COPYUID " +
               inbox + " 5 12] COPY completed.\n");
    EXPECT_EQ(listing("Work").getCount(), 4u);

    deliver("ann", "Inbox", std::string(2000, 'x'));
    systems.set([](MailServerSettings& s) { s.maxAccountSizeKB = 3; });
    client.ask("NOOP");
    // As much as there may be fits in again beyond the limit, or not everything could be moved into the trash at once.
    expect(client, "> a COPY * Work\n< a OK [COPYUID " + work +
                       " 13 14] COPY completed.\n> a COPY * Work\n< a OK [COPYUID " + work +
                       " 13 15] COPY completed.\n> a COPY * Work\n< a NO Copy Failure: Mailbox may be full.\n");
}

TEST_F(IMAP4TransferTest, StoreChangesSingleFlags) {
    const MailFlags marks{MailFlags::seen | MailFlags::forwarded | MailFlags::learnedAsSpam |
                          MailFlags::hasAttachments};
    deliver("ann", "Inbox", "one", marks);
    deliver("ann", "Inbox", "two");
    IMAP4Dialogue client = connect("ann", "INBOX");
    deliver("ann", "Inbox", "three");
    // Changed by another one since.
    (void)open("ann")->changeFlags("TEST", "Inbox", {1}, {MailFlags::answered, 0});
    expect(client,
           "> a STORE 1 +FLAGS.SILENT (\\Deleted)\n< * 3 EXISTS\n< * 1 RECENT\n"
           "< * 1 FETCH (FLAGS (\\Seen \\Answered))\n< * 1 FETCH (FLAGS (\\Seen \\Answered \\Deleted))\n"
           "< a OK STORE completed.\n"
           "> a UID STORE 3 FLAGS \\Flagged\n< * 3 FETCH (FLAGS (\\Flagged) UID 3)\n< a OK STORE completed.\n"
           "> a STORE 3,1 -flags (\\Deleted \\Flagged)\n< * 1 FETCH (FLAGS (\\Seen \\Answered))\n"
           "< * 3 FETCH (FLAGS ())\n< a OK STORE completed.\n"
           "> a STORE 1 FLAGS ()\n< * 1 FETCH (FLAGS ())\n< a OK STORE completed.\n"
           "> a UID STORE 99 +FLAGS (\\Seen)\n< a OK STORE completed.\n"
           "> a UID STORE x +FLAGS (\\Seen)\n< a NO Store Failure: Invalid ID specified.\n"
           "> a STORE 4 +FLAGS (\\Seen)\n< a NO Store Failure: Invalid message set.\n"
           "> a STORE 1 BOGUS (\\Seen)\n< a BAD Protocol Error: Invalid flag type specified.\n"
           "> a STORE 1 BOGUS (\\Recent)\n< a NO Store Failure: Invalid flag specified.\n"
           "> a STORE 1 FLAGS\n< a BAD Protocol Error: Too few arguments.\n");
    EXPECT_EQ(listing("Inbox").getMail(0).flags.bits, marks.bits & ~MailFlags::seen);
    EXPECT_THAT(log(), AllOf(HasSubstr("Action=[Store Flags], Details=[IDs=1: 1 emails.]"),
                             HasSubstr("Action=[Store Flags], Details=[UIDs=99: 0 emails.]")));

    set([](IMAP4Settings& s) { s.autoExpungeDeletedMails = true; });
    client.ask("STORE 2 +FLAGS (\\Deleted)");
    EXPECT_EQ(listing("Inbox").getCount(), 2u);
    EXPECT_THAT(client.ask("NOOP"), ElementsAre("* 2 EXPUNGE", "OK NOOP completed."));
}

// The disk refuses: nobody is told of what did not happen.
TEST_F(IMAP4TransferTest, FailuresAreToldAsSuch) {
    deliverMany(2);
    AccountOptions options;
    options.putDeletedIntoDir = "Trash";
    options.usePutDeletedIntoDir = true;
    ASSERT_TRUE(open("ann")->createDirectory("TEST", "Trash"));
    ASSERT_TRUE(open("ann")->save(options));
    IMAP4Dialogue client = connect("ann", "INBOX");
    client.ask("STORE 1 +FLAGS (\\Deleted)");

    // What is in the way: of the message's next name, and of the folder for deleted messages.
    const MailState second = listing("Inbox").getMail(1);
    const std::string folder = *second.folder, trash = folder.substr(0, folder.size() - 6) + "Trash";
    const std::string next =
        folder + MessageFileName{second.uid, MailFlags{MailFlags::seen}, second.getSuffix()}.text();
    ASSERT_TRUE(platform::makeFolder(next));
    ASSERT_TRUE(platform::removeFolder(trash));
    ASSERT_TRUE(platform::replaceFile(trash, "no folder"));
    const std::string text = systems.messages.getText(MessageId::accountAccessFailed) + "\n";
    expect(client, "> a STORE 2 +FLAGS (\\Seen)\n< * 2 FETCH (FLAGS ())\n< a NO Store Failure: " + text +
                       "> a EXPUNGE\n< a NO Expunge Failure: " + text + "> a CLOSE\n< a NO Close Failure: " + text);
    ASSERT_TRUE(platform::removeFile(trash));
    expect(client, "> a EXPUNGE\n< * 1 EXPUNGE\n< a OK EXPUNGE completed.\n");
}

}  // namespace
