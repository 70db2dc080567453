#include <gmock/gmock.h>

#include "access/imap4/imap4_handler.h"
#include "testing/access/test_imap4.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

class IMAP4FoldersTest : public ::testing::Test, protected TestIMAP4 {
protected:
    std::string dirUid(std::string_view folder) { return std::to_string(*open("ann")->directoryExists(folder)); }
};

TEST_F(IMAP4FoldersTest, SelectTellsWhatIsThere) {
    const MailFlags old{MailFlags::seen | MailFlags::forwarded};
    deliver("ann", "Inbox", "one", old);
    deliver("ann", "Inbox", "two");
    deliver("ann", "Inbox", "three", MailFlags{MailFlags::seen | MailFlags::recent});
    IMAP4Dialogue client = connect("ann");
    const std::string same =
        "< * FLAGS (\\Seen \\Answered \\Deleted \\Flagged \\Draft $MDNSent)\n< * OK [UNSEEN 2] First unseen mail.\n";
    const std::string end =
        "< * OK [UIDNEXT 4] Next mail UID number.\n< * OK [UIDVALIDITY " + dirUid("Inbox") + "] UIDVALIDITY value.\n";
    const std::string writable =
        "< * OK [PERMANENTFLAGS (\\Seen \\Answered \\Deleted \\Flagged \\Draft $MDNSent)] Limited to these flags.\n" +
        end + "< a OK [READ-WRITE] SELECT completed.\n";
    expect(client, "> a EXAMINE inbox\n< * 3 EXISTS\n< * 2 RECENT\n" + same +
                       "< * OK [PERMANENTFLAGS ()] No permanent flags permitted.\n" + end +
                       "< a OK [READ-ONLY] EXAMINE completed.\n");
    expect(client, "> a SELECT INBOX\n< * 3 EXISTS\n< * 2 RECENT\n" + same + writable);
    expect(client, "> a SELECT INBOX\n< * 3 EXISTS\n< * 0 RECENT\n" + same + writable);
    EXPECT_EQ(open("ann")->viewDirectory("TEST", "Inbox")->getMail(0).flags, old);

    expect(client,
           "> a SELECT None\n< a NO Select Failure: Mailbox does not exist or is not accessible.\n"
           "> a CHECK\n< a BAD Protocol Error: Check received in wrong state.\n"
           "> a EXAMINE None\n< a NO Examine Failure: Mailbox does not exist or is not accessible.\n"
           "> a SELECT \"../bob/Inbox\"\n< a NO Select Failure: Illegal directory.\n"
           "> a SELECT\n< a BAD Protocol Error: Too few arguments.\n");
}

TEST_F(IMAP4FoldersTest, ListShowsTheHierarchy) {
    IMAP4Dialogue client = connect("ann");
    for (const auto* folder : {"Work.2024", "Work.2025", "\"say \\\"hi\\\"\""})
        client.ask("CREATE " + std::string(folder));
    client.ask("DELETE Work");  // its sub-folders stay
    expect(
        client,
        "> a LIST \"\" \"\"\n< * LIST (\\Noselect \\HasChildren) \".\" \"\"\n< a OK LIST completed.\n"
        "> a LIST \"\" *\n< * LIST (\\HasNoChildren) \".\" \"INBOX\"\n"
        "< * LIST (\\HasNoChildren) \".\" \"say \\\"hi\\\"\"\n"
        "< * LIST (\\Noselect \\HasChildren) \".\" \"Work\"\n"
        "< * LIST (\\HasNoChildren) \".\" \"Work.2024\"\n< * LIST (\\HasNoChildren) \".\" \"Work.2025\"\n"
        "< a OK LIST completed.\n"
        "> a LIST Work. %\n"
        "< * LIST (\\HasNoChildren) \".\" \"Work.2024\"\n< * LIST (\\HasNoChildren) \".\" \"Work.2025\"\n"
        "< a OK LIST completed.\n"
        "> a SUBSCRIBE Gone.Old\n< a OK SUBSCRIBE completed.\n"
        "> a SUBSCRIBE Gone\n< a OK SUBSCRIBE completed.\n"
        "> a UNSUBSCRIBE Never\n< a OK UNSUBSCRIBE completed.\n"
        "> a LSUB \"\" *\n< * LSUB (\\HasNoChildren) \".\" \"INBOX\"\n< * LSUB (\\HasNoChildren) \".\" \"Gone.Old\"\n"
        "< * LSUB (\\HasChildren) \".\" \"Gone\"\n< a OK LSUB completed.\n");
    EXPECT_THAT(client.ask("SUBSCRIBE {10+}\r\nGone\r\n* OK"), ElementsAre("NO Subscribe Failure: Illegal directory."));
    (void)open("ann")->changeSubscribedDirectories("TEST", [](auto& list) {
        return list.add(
            "Gr\xC3\xBC\xC3\x9F"
            "e");
    });
    expect(client,
           "> a LSUB \"\" Gr*\n< * OK [ALERT] Folder \"Gr\xC3\xBC\xC3\x9F"
           "e\" contains illegal 8 bit characters. Cannot display using IMAP4\n< a OK LSUB completed.\n");
}

TEST_F(IMAP4FoldersTest, SubscriptionsFollowTheFoldersWhenAsked) {
    IMAP4Dialogue client = connect("ann");
    const auto subscribed = [&] {
        const auto list = open("ann")->viewSubscribedDirectories("TEST");
        std::string names;
        for (const std::string& name : list->items()) names += name + " ";
        return names;
    };
    const auto run = [&](std::string_view name) {
        client.ask("CREATE " + std::string(name));
        client.ask("CREATE " + std::string(name) + ".Sub");
        client.ask("SUBSCRIBE " + std::string(name) + ".Sub");
        EXPECT_THAT(client.ask("RENAME " + std::string(name) + " New" + std::string(name)),
                    ElementsAre("OK RENAME completed."));
    };
    run("A");
    EXPECT_EQ(subscribed(), "Inbox NewA.Sub ");
    set([](IMAP4Settings& s) { s.subscribeAutomatically = true; });
    run("B");
    EXPECT_EQ(subscribed(), "Inbox NewA.Sub NewB NewB.Sub ");
    client.ask("DELETE NewB");
    EXPECT_EQ(subscribed(), "Inbox NewA.Sub NewB.Sub ");
    EXPECT_THAT(log(), AllOf(HasSubstr("Action=[Auto Subscribe Directory], Details=[Remove=B, Add=NewB]"),
                             HasSubstr("Action=[Auto Subscribe Directory], Details=[Remove=NewB]")));

    deliver("ann", "Inbox", "one");
    expect(client,
           "> a CREATE NewA\n< a NO [ALREADYEXISTS] Create Failure: Directory already exists.\n"
           "> a DELETE INBOX\n< a NO Delete Failure: Unable to delete permanent directory.\n"
           "> a DELETE None\n< a NO Delete Failure: The directory does not exist.\n"
           "> a RENAME INBOX Old\n< a OK RENAME completed.\n"
           "> a STATUS Old (MESSAGES)\n< * STATUS \"Old\" (MESSAGES 1)\n< a OK STATUS completed.\n"
           "> a STATUS inbox (MESSAGES UNSEEN RECENT UIDVALIDITY)\n"
           "< * STATUS \"INBOX\" (MESSAGES 0 UNSEEN 0 RECENT 0 UIDVALIDITY 1)\n< a OK STATUS completed.\n"
           "> a STATUS inbox (FOO)\n< a NO Status Failure: Invalid status field specified.\n"
           "> a STATUS None (MESSAGES)\n< a NO Status Failure: The directory does not exist.\n"
           "> a STATUS inbox\n< a BAD Protocol Error: Too few arguments.\n");
}

TEST_F(IMAP4FoldersTest, AFolderHasTheNameThatItWasGivenOrIsNotMade) {
    IMAP4Dialogue client = connect("ann");
    expect(client,
           "> a CREATE CON\n< a OK CREATE completed.\n"
           "> a CREATE aux.Sub.\n< a OK CREATE completed.\n"
           "> a CREATE \"Work \"\n< a NO Create Failure: Illegal directory.\n"
           "> a CREATE \"Work .Sub\"\n< a NO Create Failure: Illegal directory.\n"
           "> a RENAME CON \" Work\"\n< a NO Rename Failure: Illegal directory.\n"
           "> a RENAME CON PRN\n< a OK RENAME completed.\n"
           "> a LIST \"\" PR*\n< * LIST (\\HasNoChildren) \".\" \"PRN\"\n< a OK LIST completed.\n");
}

TEST_F(IMAP4FoldersTest, ADeletedFolderIsNoLongerSelected) {
    IMAP4Dialogue client = connect("ann"), other = connect("ann");
    client.ask("CREATE Work");
    client.ask("SELECT Work");
    other.ask("SELECT Work");
    expect(client,
           "> a DELETE Work\n< a OK DELETE completed.\n"
           "> a CHECK\n< a BAD Protocol Error: Check received in wrong state.\n");
    client.ask("CREATE Work");  // another one, whatever its name
    // Whoever did not do it himself connects again, and knows what became of his command.
    const std::string bye = "< * BYE Connection Closing: The selected folder was renamed or deleted.\n< (gone)\n";
    expect(other, "> a CHECK\n< a NO The selected folder was renamed or deleted.\n" + bye);
    IMAP4Dialogue saving = connect("ann", "Work");
    client.ask("RENAME Work Former");
    saving.say("a APPEND INBOX {5+}\r\nhello\r\n");
    EXPECT_THAT(saving.hear(), HasSubstr("APPEND completed."));
    expect(saving, bye);
    client.ask("RENAME Former Work");
    IMAP4Dialogue idling = connect("ann", "Work");
    idling.say("a IDLE\r\n");
    EXPECT_EQ(idling.hear(), "+ IDLE accepted, awaiting DONE");
    client.ask("RENAME Work Rest");
    EXPECT_THAT(idling.hear(), HasSubstr("* BYE"));
}

}  // namespace
