/*
 * Drives a backup tool from start to end against a test installation of the mail server: it packs
 * chosen sections into an archive, changes or replaces the server, restores, and compares files,
 * mailboxes and the tool's rows. The fixture keeps the archive outside the installation, so that a
 * test can put a fresh server in place of the old one and restore into it. A run is started first
 * and its rows are read next, and only then is the result looked at; backUp and restore keep that
 * order. A row is a name with a code, and no rows means that nothing was reported. Mail that a
 * restore adds to a mailbox already in use is expected under numbers from 10001 on.
 */
#include "tools/backup_tool.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "accounts/lists/mailing_list.h"
#include "accounts/registry/registry.h"
#include "core/files/file_pack.h"
#include "core/files/lock_file.h"
#include "testing/net/dialogue.h"
#include "testing/test_waiting.h"
#include "testing/tools/test_installation.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::StartsWith;
using Rows = std::vector<std::string>;
using Section = BackupSections;

// Paths are written with backslashes, as in the configuration files. Where a test calls
// std::filesystem itself, it has to pass them through platform::nativePath first.
const std::string annsFolder = "config\\accounts\\example.org\\ann\\";

// Sections that are not listed keep the state of a new BackupSections, which the tests rely on as
// not selected.
BackupSections only(std::initializer_list<Section::Index> wanted) {
    BackupSections sections;
    for (const auto index : wanted) sections[index].selected = true;
    return sections;
}

// The tool is a member of the derived struct, so the system that it works on, which comes from the
// base, is made before it and destroyed after it.
struct Server : TestInstallation {
    // Only a refusal to start fails the test here. What goes wrong during the run comes back as
    // rows, so that a test can expect it.
    Rows backUp(const std::string& path, const BackupSections& sections = Section::all(), bool overwrite = true) {
        EXPECT_TRUE(tool->startBackup(sections, path, overwrite));
        return rowsOf(tool);
    }
    // With an empty folder the files go to their own places; otherwise their whole paths are made
    // below that folder, as in APackWritesOnlyToItsOwnPlaces.
    Rows restore(const std::string& path, const BackupSections& sections = Section::all(), bool overwrite = true,
                 std::string_view folder = {}) {
        EXPECT_TRUE(tool->startRestore(sections, path, overwrite, folder));
        return rowsOf(tool);
    }
    Accounts::OpenAccount logIn(std::string_view login) {
        const auto account = accounts.logIn("test", login, "secret", true);
        // Throwing ends the test at once, so callers may use the result without a check of their
        // own.
        if (!account) throw std::runtime_error("no login");
        return *account;
    }
    // Returns the number that the new message got. The result is dereferenced unchecked, so the
    // folder must exist and take the message.
    static std::uint32_t put(AccountControl& account, std::string_view folder, std::uint32_t flags = 0) {
        return *account.insertEmail("test", *TestEmails::make("Subject: hello\n\ntext"), folder, {flags});
    }
    // "number:flags" of each message.
    static std::string contentOf(AccountControl& account, std::string_view folder) {
        // A folder that cannot be listed gives "(no folder)" and an empty one gives "", so the two
        // cannot be confused. Two messages, the first one flagged, give "1:64 2:0".
        const auto listing = account.viewDirectory("test", folder);
        std::string text = listing ? "" : "(no folder)";
        for (std::size_t i = 0; listing && i < listing->getCount(); ++i)
            text += (i ? " " : "") + std::to_string(listing->getMail(i).uid) + ":" +
                    std::to_string(listing->getMail(i).flags.bits);
        return text;
    }
    PoolJob<MailServerBackupTool> tool = makePoolJob<MailServerBackupTool>(system);
};

struct BackupTest : testing::Test {
    BackupTest() { server->addUser("ann"); }
    // A pack with one file, as a stranger could have made it.
    void forge(std::string_view title, std::string_view storedPath, std::string_view lockFile = {}) {
        // The pack is built properly around a harmless file first, and only then is the stored
        // path replaced in its bytes, because addFile takes a file that exists under the name it
        // is given.
        Server::write("forged", "forged");
        FilePack pack(outside.path());
        ASSERT_TRUE(pack.begin("", "") && pack.beginPart(title, lockFile) && pack.addFile("forged") &&
                    pack.finish(archive, true));
        std::string bytes = Server::read(archive);
        // The path field begins at byte 2 * 1376 + 4 = 2756 and takes 257 bytes. The new path is
        // filled up with zero bytes to just that length, so that nothing behind it moves. A
        // storedPath of more than 257 characters would make the subtraction wrap around.
        Server::write(archive, bytes.replace(2 * 1376 + 4, 257,
                                             std::string(storedPath) + std::string(257 - storedPath.size(), '\0')));
    }
    // Has to stand before archive, whose initialiser uses it, and before server, so that it
    // outlives each server that a test makes.
    TestFolder outside;
    const std::string archive = outside / "all.backup";
    // Optional so that emplace() can destroy the old installation before it builds the next one;
    // the archive is not touched by that.
    std::optional<Server> server{std::in_place};
};

TEST_F(BackupTest, AnEmptyInstallationBecomesTheServerThatWasBackedUp) {
    Server::write("config\\ldap.ini", "{ dbs\n{ -\nname=all\nfilepath=elsewhere\\all.ldap\n}\n}\n");
    Server::write("config\\mailserver.ini", "accountpath=mail\\\n");
    ASSERT_TRUE(platform::removeFile("config\\accountroot.txt"));  // to begin anew there
    // As with the files below, the content is the file's own path, so reading it back shows both
    // that the file is there and that it was not mixed up with another.
    Server::write("pages of b\\index.html", "pages of b\\index.html");
    Server::write("config\\webmail.ini", "{ domaintemplates\n{ -\ndomain=b.example\ndir=pages of b\\\n}\n}\n");
    server->load();
    server->addUser("bob", "b.example");
    // A backup domain takes only the addresses listed in a file. That file lies outside the usual
    // folders, so it comes back only if the backup follows the setting to it.
    server->edit([&](EditSession& session) {
        Domain spare = initNewDomain(server->accounts, "spare.example");
        spare.mode = DomainMode::backup;
        spare.useBackupAllowUsers = true;
        Server::write(spare.backupAllowUsersFile = "lists\\allowed.txt", "carl\n");
        EXPECT_TRUE(session.addDomain(spare));
    });
    ASSERT_TRUE(server->logIn("bob@b.example")->createDirectory("test", "Work"));
    // The folder and the flag are checked after the restore: "1:64" is message 1 with the flagged
    // bit still set.
    Server::put(*server->logIn("bob@b.example"), "Work", MailFlags::flagged);
    const std::string files[] = {"mail\\b.example\\bob\\@@@filestore\\sync",
                                 "config\\pop3retr\\x\\state.ini",
                                 "config\\certs\\a.key",
                                 "config\\dkim\\a.pem",
                                 "config\\spam\\notes",
                                 "webmail\\default\\a\\b.js",
                                 "pages of b\\index.html",
                                 "elsewhere\\all.ldap",
                                 "config\\messages\\own.txt",
                                 "config\\logs\\old.txt"};
    for (const std::string& file : files) Server::write(file, file);
    // Mail that was accepted but not yet delivered must not come back, or a restore would deliver
    // it a second time.
    Server::write("config\\accepted\\spooled", "once");
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    // The archive holds keys and account data, so exactly the owner's read and write bits are
    // expected.
    EXPECT_EQ(std::filesystem::status(platform::nativePath(archive)).permissions(), std::filesystem::perms(0600));

    // From here on there is a new installation without bob or b.example; what the checks below
    // find can only have come from the archive.
    server.emplace();
    server->start();
    EXPECT_THAT(server->restore(archive), IsEmpty());
    EXPECT_EQ(server->tool->getStatusText(), "Completed.");
    EXPECT_EQ(Server::contentOf(*server->logIn("bob@b.example"), "Work"), "1:64");
    // carl is in the restored list and dora is not. Without the list file, one of the two checks
    // would fail.
    EXPECT_TRUE(server->accounts.isLocalAddress(EmailAddress("carl@spare.example")));
    EXPECT_FALSE(server->accounts.isLocalAddress(EmailAddress("dora@spare.example")));
    for (const std::string& file : files) EXPECT_EQ(Server::read(file), file);
    EXPECT_FALSE(platform::fileExists("config\\accepted\\spooled"));
}

TEST_F(BackupTest, WhoeverHadAnAddressHadItAlsoAfterARestore) {
    // Makes a user and deletes him at once, so that only his former address is left.
    const auto add = [&](const char* name) {
        server->addUser(name);
        server->edit([&](EditSession& session) { EXPECT_TRUE(session.deleteUsers({name}, "example.org", false)); });
    };
    add("bob");
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    add("carl");
    server->addUser("dora");
    // bob's address is former in the archive, carl's only in the running server, and dora loses
    // hers through this restore. The list afterwards has to join all three sources; taking the
    // archive's file as it is would forget carl and dora.
    ASSERT_THAT(server->restore(archive), ElementsAre("dora@example.org 206"));
    const std::string former = Server::read("config\\accounts\\formeraddresses.txt");
    for (const char* name : {"bob@", "carl@", "dora@"}) EXPECT_THAT(former, HasSubstr(name));
}

TEST_F(BackupTest, RestoredOntoItselfAMailboxHasEveryMessageOnce) {
    // Port 0 lets the system choose a free port, which the test asks for below, so that parallel
    // runs do not collide.
    Server::write("config\\imap4.ini", "enabled=1\nports=0\nbindmethod=2\nbindips=127.0.0.1\n");
    server->start();
    const auto ann = server->logIn("ann@example.org");
    for (int i = 0; i < 3; ++i) Server::put(*ann, "Inbox");
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    // After the backup, message 1 gets a newer flag, message 3 goes, and a folder appears that the
    // archive does not know. The restore must leave the first and the last as they are and bring
    // back only the message that is missing.
    ASSERT_TRUE(ann->changeFlags("test", "Inbox", {1}, {.set = MailFlags::seen}));
    ASSERT_TRUE(ann->undoCopies("test", {3}, "Inbox"));
    ASSERT_TRUE(ann->createDirectory("test", "New"));
    // Numbers run through the whole account and not through one folder: Inbox had 1 to 3, so the
    // first message in New is 4.
    EXPECT_EQ(Server::put(*ann, "New"), 4u);

    Dialogue client(server->server.services().imap4.listeningPorts().front());
    // Gathers lines until the wanted text has come. "(gone)" ends the loop too, so a lost
    // connection shows as a failed match and not as an endless wait.
    const auto hearUntil = [&](std::string_view end) {
        std::string all;
        while (!containsText(all, end) && !containsText(all, "(gone)")) all += client.hear() + "\n";
        return all;
    };
    client.say("a LOGIN ann@example.org secret\r\nb SELECT Inbox\r\nc IDLE\r\n");
    // The line with "+ " tells that IDLE has begun. Without waiting for it, the restore could run
    // before the client listens, and the second EXISTS would prove nothing about notifying it.
    EXPECT_THAT(hearUntil("\n+ "), HasSubstr("* 2 EXISTS"));
    EXPECT_THAT(server->restore(archive), IsEmpty());
    EXPECT_THAT(hearUntil("EXISTS"), HasSubstr("* 3 EXISTS"));
    // Message 1 keeps the flag set after the backup, 2 was there all along and is not doubled, and
    // 3 returns as 10001, because a mail program may remember 3 as deleted.
    EXPECT_EQ(Server::contentOf(*ann, "Inbox"), "1:1 2:0 10001:0");
    EXPECT_EQ(Server::contentOf(*ann, "New"), "4:0");
    // The counter must have moved on with the restored message, or a new one could get a number
    // that is already in use.
    EXPECT_GT(Server::put(*ann, "Inbox"), 10'000u);
    // Without leave to overwrite, a mailbox that exists is reported and not merged.
    EXPECT_THAT(server->restore(archive, only({Section::mails}), false), ElementsAre("ann@example.org 528"));
}

TEST_F(BackupTest, AccountsThatHaveMovedSinceStayWhereTheyAre) {
    Server::write("config\\mailserver.ini", "accountpath=config\\accounts\\\r\n");
    server->load();
    // These become messages 1 and 2 of Inbox; the one put into Deleted after the move becomes 3.
    for (int i = 0; i < 2; ++i) Server::put(*server->logIn("ann@example.org"), "Inbox");
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    // The archive still names config\\accounts as the place of the accounts, while the running
    // server now uses larger\\. The folder is moved before the setting is changed and loaded, so
    // that the server finds its accounts there.
    ASSERT_TRUE(platform::moveFile("config\\accounts", "larger"));
    Server::write("config\\mailserver.ini", "accountpath=larger\\\r\n");
    server->load();
    const auto ann = server->logIn("ann@example.org");
    Server::put(*ann, "Deleted");
    ASSERT_TRUE(ann->undoCopies("test", {1}, "Inbox"));
    // First without the configuration, then with it, when the archived mailserver.ini would bring
    // back the old path. The second round also shows that message 1, already back as 10001, is
    // recognised and not added again.
    for (const auto& sections : {only({Section::accounts, Section::mails}), Section::all()}) {
        EXPECT_THAT(server->restore(archive, sections), IsEmpty());
        EXPECT_EQ(Server::contentOf(*server->logIn("ann@example.org"), "Inbox"), "2:0 10001:0");
        EXPECT_EQ(Server::contentOf(*server->logIn("ann@example.org"), "Deleted"), "3:0");
        EXPECT_THAT(Server::read("config\\mailserver.ini"), HasSubstr("accountpath=larger\\"));
        // The old folder must not be made again, or the accounts would exist in two places.
        EXPECT_FALSE(platform::folderExists("config\\accounts"));
    }
}

// Wherever the accounts of the lost server were, and whether their disk is here: what came to the new one stays with
// those whom it was for, above the numbers that mail programs know from either.
TEST_F(BackupTest, AReplacementKeepsTheMailThatItTookBeforeTheRestore) {
    // Makes a new installation whose accounts lie at the given path, with ann and carl in it. bob
    // is added only to the server that gets backed up.
    const auto begin = [&](const std::string& accounts) {
        server.emplace();
        Server::write("config\\mailserver.ini", "accountpath=" + accounts + "\r\n");
        server->load();
        for (const auto* name : {"ann", "carl"}) server->addUser(name);
    };
    const auto put = [&](const std::string& name, std::string_view folder) {
        Server::put(*server->logIn(name + "@example.org"), folder);
    };
    const std::string disk = outside / "disk\\", other = outside / "other\\", standard = "config\\accounts\\";
    // then is the accounts' folder at the time of the backup, now that of the replacement.
    // survives tells whether the old folder can still be reached, and first is what the first of
    // the two restores takes.
    const struct {
        std::string then, now;
        bool survives;
        BackupSections first = Section::all();
    } cases[] = {{disk, standard, false},
                 {standard, other, false},
                 {disk, other, false, only({Section::accounts, Section::mails})},
                 {disk, standard, true}};
    for (const auto& [then, now, survives, first] : cases) {
        begin(then);
        server->addUser("bob");
        // ann and bob each get message 1 in Inbox and message 2 in Sent.
        for (const auto* folder : {"Inbox", "Sent"}) put("ann", folder), put("bob", folder);
        server->edit([&](EditSession& session) {
            MailingList news = initNewMailingList(server->accounts, "news", "example.org");
            EXPECT_TRUE(session.addMailingList("example.org", news));
        });
        const std::string away = "example.org\\ann\\away.txt";
        Server::write(then + away, "I am away.");
        // The answer's text is named by its full path below the old folder, so the restore has to
        // make that reference hold wherever the accounts end up.
        Server::write(then + "example.org\\ann\\delivery.ini",
                      "{ autoresponses\nbodyisfilepath=1\nbodyfilepath=" + then + away + "\n}\n");
        ASSERT_THAT(server->backUp(archive), IsEmpty());
        // Came after the backup and is only on the old disk. It must survive a restore that finds
        // that disk again.
        if (survives) put("ann", "Inbox");
        // The standard folder lies inside the installation, so it needs no deleting here: the next
        // begin() replaces the whole installation.
        ASSERT_TRUE(survives || then == standard || deleteFolder(then));
        begin(now);
        for (const auto* name : {"ann", "ann", "ann", "carl"}) put(name, "Inbox");
        // The second round restores onto the result of the first, and the same counts are
        // expected, so nothing may be doubled.
        for (const auto& sections : {first, Section::all()}) {
            EXPECT_THAT(server->restore(archive, sections), IsEmpty()) << then;
            server->load();
            // If the old disk is here, the accounts are used there again; otherwise they stay in
            // the replacement's folder.
            EXPECT_EQ(Server::read((survives ? then : now) + away), "I am away.");
            const auto* news = server->accounts.getRegistry()->findMailingList("news", "example.org");
            EXPECT_TRUE(news && platform::fileExists(news->file.str()));
            const auto ann = server->logIn("ann@example.org");
            // ann has one message from the backup and three that the replacement took: 1 + 3 = 4.
            // With the old disk the later message is there as well: 2 + 3 = 5. Each number has
            // five digits and begins with 1.
            EXPECT_THAT(Server::contentOf(*ann, "Inbox"),
                        testing::MatchesRegex(survives ? "(1....:0 ?){5}" : "(1....:0 ?){4}"));
            EXPECT_THAT(Server::contentOf(*ann, "Sent"), testing::MatchesRegex("1....:0"));
            // carl had no mail at the time of the backup. If the accounts go back to the old disk,
            // his message is carried over and gets a new number; otherwise it stays where it is as
            // message 1.
            EXPECT_EQ(Server::contentOf(*server->logIn("carl@example.org"), "Inbox"), survives ? "10001:0" : "1:0");
            EXPECT_EQ(Server::contentOf(*server->logIn("bob@example.org"), "Inbox"), "1:0");
        }
        // The same paths serve the next case, which must not find mail of this one in them.
        for (const std::string& left : {disk, other}) (void)deleteFolder(left);
    }
}

TEST_F(BackupTest, MailOfABusyMailboxIsFetchedByTheNextRestoreOfAccounts) {
    const std::string disk = outside / "disk\\", standard = "config\\accounts\\", mailOnly = outside / "mail.backup";
    // Each server gets one message for ann, so two messages at the end mean that both sources were
    // joined.
    const auto begin = [&](const std::string& accounts) {
        server.emplace();
        Server::write("config\\mailserver.ini", "accountpath=" + accounts + "\r\n");
        server->load();
        server->addUser("ann");
        Server::put(*server->logIn("ann@example.org"), "Inbox");
    };
    begin(disk);
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    ASSERT_THAT(server->backUp(mailOnly, only({Section::mails})), IsEmpty());
    begin(standard);
    {
        // Holding the mailbox's lock file makes the mailbox busy during this restore, which has to
        // report that. The lock is released at the end of the block, before the next restore.
        LockFileGateway busy;
        busy.setPath(standard + "example.org\\ann\\sync");
        ASSERT_TRUE(busy.acquire(std::chrono::seconds(1)));
        EXPECT_THAT(server->restore(archive), Not(IsEmpty()));
    }
    // A restore of mail alone comes in between and must not lose track of what still waits in the
    // old folder; the restore with accounts then fetches it.
    EXPECT_THAT(server->restore(mailOnly), IsEmpty());
    EXPECT_THAT(server->restore(archive), IsEmpty());
    EXPECT_EQ(server->logIn("ann@example.org")->viewDirectory("TEST", "Inbox")->getCount(), 2u);
}

// Also when the restore that took his record away did not come to its end.
TEST_F(BackupTest, WhoeverWasMadeSinceIsNamedWithHisFolder) {
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    server->addUser("eve");
    Server::put(*server->logIn("eve@example.org"), "Inbox");
    const std::string whole = Server::read(archive);
    // Half an archive stops the restore on its way, possibly after eve's record is gone. Other
    // rows may come as well, hence Contains.
    Server::write(archive, whole.substr(0, whole.size() / 2));
    EXPECT_THAT(server->restore(archive), testing::Contains("eve@example.org 206"));
    Server::write(archive, whole);
    // eve is named again although her record may already have gone in the broken run, since that
    // run did not come to its end. The cause names the folder where her mail still lies.
    EXPECT_THAT(server->restore(archive), ElementsAre("eve@example.org 206"));
    EXPECT_THAT(server->tool->getLine(0).cause, testing::EndsWith(" config\\accounts\\example.org\\eve\\"));
    // After a restore that did come to its end, the same archive gives no more rows about her.
    EXPECT_THAT(server->restore(archive), IsEmpty());
}

TEST_F(BackupTest, DeletedMailThatCameBackCountsAsDeletedToday) {
    using std::chrono::hours;
    Server::put(*server->logIn("ann@example.org"), "Deleted");
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    // Forty days on, the message is past the time that Deleted keeps mail, as the next check shows
    // with an empty folder.
    platform::ClockShift clock(hours(24 * 40));
    ASSERT_EQ(Server::contentOf(*server->logIn("ann@example.org"), "Deleted"), "");
    // If the age were counted from the first deletion, the message would be gone again at the next
    // look. Two days after each restore it must still be there, and only once. The rows do not
    // matter here.
    for (const bool overwrite : {false, true}) {
        (void)server->restore(archive, only({Section::mails}), overwrite);
        clock.advance(hours(24 * 2));
        EXPECT_EQ(Server::contentOf(*server->logIn("ann@example.org"), "Deleted"), "10001:0") << overwrite;
    }
}

TEST_F(BackupTest, AFolderThatIsNowSpelledInOtherLettersStaysOne) {
    const auto ann = server->logIn("ann@example.org");
    ASSERT_TRUE(ann->createDirectory("test", "Work"));
    for (int i = 0; i < 2; ++i) Server::put(*ann, "Work");
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    // Only the case of the letters differs, so the archive's Work and the present WORK are one
    // folder. Message 2 is removed and 3 is new, so the result is 1, 3 and the returned 2 as
    // 10001.
    ASSERT_TRUE(ann->renameDirectory("test", "Work", "WORK"));
    ASSERT_TRUE(ann->undoCopies("test", {2}, "WORK"));
    Server::put(*ann, "WORK");
    EXPECT_THAT(server->restore(archive), IsEmpty());
    EXPECT_EQ(Server::contentOf(*ann, "Work"), "1:0 3:0 10001:0");
}

TEST_F(BackupTest, AFolderOnAnotherDiskComesBackThere) {
    const auto ann = server->logIn("ann@example.org");
    // The mailbox must know the folder Work, but its place on disk has to be free before the link
    // can take it.
    ASSERT_TRUE(ann->createDirectory("test", "Work") && platform::removeFolder(annsFolder + "Work"));
    std::filesystem::create_directory_symlink(platform::nativePath(outside.path()),
                                              platform::nativePath(annsFolder + "Work"));
    for (int i = 0; i < 2; ++i) Server::put(*ann, "Work");
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    ASSERT_TRUE(ann->changeFlags("test", "Work", {1}, {.set = MailFlags::seen}));
    ASSERT_TRUE(ann->undoCopies("test", {2}, "Work"));
    EXPECT_THAT(server->restore(archive), IsEmpty());
    // Message 1 keeps its later flag and 2 comes back under a new number, as in a folder that is
    // not reached through a link.
    EXPECT_EQ(Server::contentOf(*ann, "Work"), "1:1 10001:0");
}

TEST_F(BackupTest, AntiSpamDataAreReplacedOnlyWhenThatIsAllowed) {
    const std::string traps = "config\\spam\\spamtrap.txt";
    Server::write("config\\smtp.ini", "enabled=1\nports=0\nusespamtrap=1\n");
    Server::write(traps, "192.0.2.1\r\n");
    server->start();
    ASSERT_THAT(server->backUp(archive, only({Section::bayes})), IsEmpty());
    // Changed after the backup, so the content tells which of the two versions is in place.
    Server::write(traps, "192.0.2.2\r\n");
    // Of all the sections asked for, only the one in the archive gives a row, and the file keeps
    // the newer address.
    EXPECT_THAT(server->restore(archive, Section::all(), false), ElementsAre("Bayesian Filter Database 528"));
    EXPECT_THAT(Server::read(traps), HasSubstr("192.0.2.2"));
    EXPECT_THAT(server->restore(archive), IsEmpty());
    EXPECT_EQ(Server::read(traps), "192.0.2.1\r\n");
}

TEST_F(BackupTest, EstimatesAndListsByTheSection) {
    // Sizes are rounded to the nearest KB: 1535 bytes give 1, and the 1000 + 536 = 1536 bytes of
    // the two DKIM files give 2. The file in the deeper folder counts neither here nor in the
    // archive.
    Server::write("config\\certs\\a", std::string(1535, 'x'));
    Server::write("config\\dkim\\a", std::string(1000, 'x'));
    Server::write("config\\dkim\\b", std::string(536, 'x'));
    Server::write("config\\dkim\\deeper\\c", "not counted");
    const BackupSections wanted = only({Section::accounts, Section::certs, Section::dkim});
    ASSERT_TRUE(server->tool->startEstimate(wanted));
    EXPECT_THAT(Server::rowsOf(server->tool), IsEmpty());
    BackupSections found = server->tool->getSections();
    // An entry holds whether it is selected, then the size in KB, then the number of files.
    EXPECT_EQ(found[Section::certs], (Section::Entry{true, 1, 1}));
    EXPECT_EQ(found[Section::dkim], (Section::Entry{true, 2, 2}));
    EXPECT_EQ(found[Section::accounts].files, 6u);
    EXPECT_EQ(found[Section::mails], Section::Entry());

    ASSERT_THAT(server->backUp(archive, wanted), IsEmpty());
    ASSERT_TRUE(server->tool->startReadArchive(archive));
    EXPECT_THAT(Server::rowsOf(server->tool), IsEmpty());
    found = server->tool->getSections();
    // The archive counts more than the 1536 bytes of content: 1308 + 784 + 1536 = 3628 bytes.
    // Adding 512 before the division rounds to the nearest KB, so 4140 / 1024 gives 4.
    EXPECT_EQ(found[Section::dkim], (Section::Entry{true, (1308 + 2 * 392 + 1536 + 512) / 1024, 2}));
    EXPECT_EQ(found[Section::accounts].files, 6u);
    EXPECT_FALSE(found[Section::config].selected);
}

TEST_F(BackupTest, WhatLiesAtTheTargetStaysWheneverNoArchiveIsWritten) {
    // Reaches the accounts by another path. Together with USERS.ini in other letters it shows that
    // a target is judged by the file it leads to and not by its spelling.
    std::filesystem::create_directory_symlink("config/accounts", "link");
    const std::string users = Server::read("config\\accounts\\users.ini");
    // Targets that belong to the server, a folder, and a path whose folder does not exist: each
    // must be refused as a whole and leave what is there alone.
    for (const std::string& own :
         Rows{"link\\USERS.ini", annsFolder + "Inbox\\new", "config\\smtp.ini", "config", "nowhere\\a",
              "webmail\\default\\index.html", "WebMail\\Default\\all.backup", "remoteadmin\\all.backup"})
        EXPECT_THAT(server->backUp(own), ElementsAre("All 518")) << own;
    EXPECT_EQ(Server::read("config\\accounts\\users.ini"), users);
    Server::write(archive, "former");
    // Here the place is allowed, but a file exists and may not be overwritten.
    EXPECT_THAT(server->backUp(archive, Section::all(), false), ElementsAre("All 518"));

    Server::write(annsFolder + "@@@filestore\\large", std::string(2'000'000, 'x'));
    rlimit roomy{};
    ::getrlimit(RLIMIT_FSIZE, &roomy);
    // Lowers only the soft limit, so that it can be raised again afterwards. With 1,000,000 bytes
    // allowed, writing the 2,000,000 of the large file fails as on a full disk.
    const rlimit full{1'000'000, roomy.rlim_max};
    // By default this signal would end the process; ignored, it lets the write return an error
    // that the tool can report.
    std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    // The limit holds for the whole process, so the rows are kept and checked only after it has
    // been lifted.
    const Rows rows = server->backUp(archive);
    ::setrlimit(RLIMIT_FSIZE, &roomy);
    EXPECT_THAT(rows, ElementsAre("Account/User Data (ann@example.org) 523", "All 518"));
    EXPECT_EQ(Server::read(archive), "former");
    // The former archive is whole, and no half-written file was left beside it.
    EXPECT_THAT(platform::listNames(outside.path()), testing::Optional(ElementsAre("all.backup")));

    // The same during a restore: the file is the old one.
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    // Makes the present file differ from the archived one, so that a failed restore can be seen to
    // leave the old content.
    Server::write(annsFolder + "@@@filestore\\large", "old");
    ::setrlimit(RLIMIT_FSIZE, &full);
    const Rows restored = server->restore(archive);
    ::setrlimit(RLIMIT_FSIZE, &roomy);
    EXPECT_THAT(restored, ElementsAre("ann@example.org 528"));
    EXPECT_EQ(server->tool->getLine(0).cause, annsFolder + "@@@filestore\\large: file too large");
    EXPECT_EQ(Server::read(annsFolder + "@@@filestore\\large"), "old");
    // Nothing half-written may stay in the mailbox's folder either.
    EXPECT_THAT(platform::listNames(annsFolder + "@@@filestore"), testing::Optional(ElementsAre("large")));
}

TEST_F(BackupTest, WhatCannotBeHadFailsAlone) {
    server->addUser("bob");
    server->addUser("carl");
    // A template folder on a network share that is not there is one of four things that fail in
    // this backup.
    Server::write("config\\webmail.ini", "defaulttemplatedir=\\\\host\\share\\\n");
    server->load();
    ASSERT_TRUE(deleteFolder("config\\accounts\\example.org\\carl"));
    {
        // Both folders are unreachable only within this block; the archive is read after it.
        const UnreachableFolder keys("config\\dkim"), mailbox(annsFolder);
        EXPECT_THAT(server->backUp(archive),
                    ElementsAre("DKIM Keys 519", "WebMail Templates (\\\\host\\share\\) 524",
                                "Account/User Data (ann@example.org) 522", "Account/User Data (carl@example.org) 523"));
    }
    FilePack written;
    ASSERT_TRUE(written.open(archive));
    EXPECT_EQ(written.getTitle(), "Orvex Mail Server Backup");
    // bob's mailbox is the last part, so what failed around it neither stopped the backup nor left
    // a part of its own behind his.
    EXPECT_EQ(written.getPartTitle(written.getPartCount() - 1), ">>ACT<< bob@example.org");
}

TEST_F(BackupTest, APackWritesOnlyToItsOwnPlaces) {
    // The template folder now covers the whole configuration, so a template's path may lie inside
    // its section's folder and still belong to something else, such as config\\accepted.
    Server::write("config\\webmail.ini", "defaulttemplatedir=config\\\n");
    server->load();
    // A link in ann's folder that leads outside, for the case that goes through out\\.
    std::filesystem::create_directory_symlink(platform::nativePath(outside.path()),
                                              platform::nativePath(annsFolder + "out"));
    // Each path lies outside what its part may write: elsewhere on disk, climbing out with "..",
    // in another section's folder, in another account's mailbox, or in that of an account that
    // does not exist.
    const std::pair<std::string, std::string> cases[] = {
        {"SSL Certificates", outside / "evil"},
        {"SSL Certificates", "config\\certs\\..\\evil"},
        {"Configuration and Messages", "config\\accepted\\evil"},
        {"Configuration and Messages", annsFolder + "evil"},
        {"WebMail Templates", "config\\accepted\\evil"},
        {"Mailing List Data", "evil"},
        {"Accounts", "config\\accounts\\deeper\\evil"},
        {">>ACT<< ann@example.org", "config\\accounts\\example.org\\evil"},
        {">>ACT<< ann@example.org", annsFolder + "none\\..\\out\\evil"},
        {">>ACT<< nobody@example.org", annsFolder + "evil"},
    };
    for (const auto& [title, path] : cases) {
        // The part also names a lock file in a folder that does not exist. Taking that lock must
        // not make the folder, which is checked after the loop.
        forge(title, path, outside / "made\\sync");
        // The first 8 characters are the marker and its blank; the row names the account alone.
        EXPECT_THAT(server->restore(archive), ElementsAre(title.substr(title.starts_with(">") ? 8 : 0) + " 528"))
            << path;
        EXPECT_FALSE(platform::fileExists(platform::absolutePath(path))) << path;
    }
    EXPECT_FALSE(platform::folderExists(outside / "made"));

    forge("SSL Certificates", "config\\certs\\new");
    // A section that was not asked for is passed over without a row.
    EXPECT_THAT(server->restore(archive, only({Section::dkim})), IsEmpty());
    // The installation's own folder is refused as a place for a copy, while another folder gets
    // the file below its whole path, and config\\certs itself stays untouched.
    EXPECT_THAT(server->restore(archive, Section::all(), true, "."), ElementsAre("SSL Certificates 528"));
    EXPECT_THAT(server->restore(archive, Section::all(), true, outside / "copy"), IsEmpty());
    EXPECT_EQ(Server::read(outside / "copy\\config\\certs\\new"), "forged");
    EXPECT_FALSE(platform::fileExists("config\\certs\\new"));
}

TEST_F(BackupTest, AMailboxGetsTheFilesOfAMailboxAlone) {
    const std::string pack = ">>ACT<< ann@example.org";
    // Whether each file may come into ann's folder. Message folders take only names of messages,
    // while some folders with @@@ take other files and deeper paths too.
    const std::pair<std::string, bool> cases[] = {
        {"authorized_keys", false},
        {"Inbox\\run.sh", false},
        {"Inbox\\9_0_x", false},
        {"Inbox\\9_0_x.txt", true},
        {"@@@filestore\\run.sh", true},
        {"@@@logs\\access_1.txt", true},
        {"@@@pop3retr\\a\\b.ini", true},
        {"signtr.ini", true},
        {"Inbox\\deeper\\9_0_x.txt", false},
        {"away.txt", true},
    };
    // Because this names away.txt as the text of an answer, the file is accepted. It has to be
    // there before the cases run.
    Server::write(annsFolder + "delivery.ini",
                  "{ autoresponses\nbodyisfilepath=1\nbodyfilepath=" + annsFolder + "away.txt\n}\n");
    for (const auto& [file, isRestored] : cases) {
        forge(pack, annsFolder + file);
        EXPECT_EQ(server->restore(archive).empty(), isRestored) << file;
        EXPECT_EQ(platform::fileExists(annsFolder + file), isRestored) << file;
    }
}

TEST_F(BackupTest, TellsOfAnAnswersTextThatIsInNoPack) {
    // A text in the configuration or in the mailbox is packed along with its section; one
    // elsewhere is not, and the row's cause has to begin with its path.
    for (const auto& [text, isPacked] :
         {std::pair(outside / "away.txt", false), {"config\\away.txt", true}, {annsFolder + "away.txt", true}}) {
        Server::write(text, "I am away.");
        Server::write(annsFolder + "delivery.ini", "{ autoresponses\nbodyisfilepath=1\nbodyfilepath=" + text + "\n}\n");
        EXPECT_EQ(server->backUp(archive).empty(), isPacked) << text;
        // An empty prefix matches any text, so this checks the cause only where the text is not
        // packed.
        EXPECT_THAT(server->tool->getLine(0).cause, StartsWith(isPacked ? "" : text + ": "));
    }
}

TEST_F(BackupTest, ABackupHoldsNoFormerOneAndOnePackOfAccounts) {
    server->edit([&](EditSession& session) {
        Domain spare = initNewDomain(server->accounts, "spare.example");
        spare.mode = DomainMode::backup;
        spare.useBackupAllowUsers = true;
        Server::write(spare.backupAllowUsersFile, "carl\n");
        EXPECT_TRUE(session.addDomain(spare));
    });
    const BackupSections wanted = only({Section::config, Section::accounts});
    // Both archives go into the folder that is being packed. If the second took the first in, it
    // would be the larger one.
    for (const auto* path : {"config\\first.backup", "config\\second.backup"})
        ASSERT_THAT(server->backUp(path, wanted), IsEmpty());
    EXPECT_EQ(platform::getFileSize("config\\first.backup"), platform::getFileSize("config\\second.backup"));
    FilePack written;
    ASSERT_TRUE(written.open("config\\second.backup"));
    Rows titles;
    for (std::uint32_t i = 0; i < written.getPartCount(); ++i) titles.push_back(*written.getPartTitle(i));
    // Two sections make three parts, with the accounts in a single one although the domain's
    // settings name a list file besides.
    EXPECT_THAT(titles, ElementsAre("Configuration and Messages", "Accounts", "Mailing List Data"));
}

TEST_F(BackupTest, NothingIsRestoredWhileAccountsAreEdited) {
    forge("SSL Certificates", "config\\certs\\new");
    // The restore runs while the edit is still open. It has to refuse at once: waiting for the
    // edit would never end, since the edit waits for this function to return.
    server->edit([&](EditSession&) { EXPECT_THAT(server->restore(archive), ElementsAre("All 161")); });
    EXPECT_FALSE(platform::fileExists("config\\certs\\new"));
}

TEST_F(BackupTest, ABrokenArchiveSaysSo) {
    ASSERT_THAT(server->backUp(archive), IsEmpty());
    const std::string whole = Server::read(archive);
    // One archive has a wrong first byte, the other lacks its last byte. They get different codes,
    // and reading and restoring must agree on them.
    for (const auto& [bytes, row] :
         {std::pair("\4" + whole.substr(1), "All 526"), {whole.substr(0, whole.size() - 1), "All 527"}}) {
        Server::write(archive, bytes);
        EXPECT_THAT(server->restore(archive), ElementsAre(row));
        ASSERT_TRUE(server->tool->startReadArchive(archive));
        EXPECT_THAT(Server::rowsOf(server->tool), ElementsAre(row));
        // Nothing of a broken archive is shown, not even the parts that could still be read.
        EXPECT_EQ(server->tool->getSections(), BackupSections());
    }
}

// A file that its writer holds keeps the backup in the queue's section.
TEST_F(BackupTest, WhoUsesAMailboxThatIsPackedNeitherWaitsNorTakesItsMessagesOut) {
    {
        const auto ann = server->logIn("ann@example.org");
        ASSERT_TRUE(ann->createDirectory("test", "Later"));
        for (int i = 0; i < 3; ++i) Server::put(*ann, "Inbox");
        // Declared after ann and before the backup starts, so the file is open when the tool
        // reaches it and closed when the block ends; only then can the backup go on.
        const platform::File first(annsFolder + "Inbox\\" + platform::listNames(annsFolder + "Inbox")->front(),
                                   FileOpen::write);  // which the backup waits for
        ASSERT_TRUE(first.isOpen());
        ASSERT_TRUE(server->tool->startBackup(only({Section::mails}), archive, true));
        // Makes sure that the backup has come to ann's mailbox, so that the changes below really
        // fall into the time when it is packed.
        ASSERT_TRUE(waitUntil([&] { return containsText(server->tool->getStatusText(), "ann@example.org"); }));
        for (int i = 0; i < 300; ++i)  // before the mailbox is listed, and after that
            ASSERT_TRUE(ann->changeFlags("test", "Inbox", {2},
                                         {.set = i % 2 ? MailFlags::seen : 0u, .clear = i % 2 ? 0u : MailFlags::seen}));
        // Moves message 3 while its mailbox is being packed. It must be found in one of the
        // folders afterwards and not fall between them.
        ASSERT_TRUE(ann->moveEmails("test", {3}, "Inbox", "Later"));
        // Still running means that no change above had to wait for the backup to end.
        EXPECT_TRUE(server->tool->isRunning());
    }
    EXPECT_THAT(Server::rowsOf(server->tool), IsEmpty());

    server.emplace();
    server->addUser("ann");
    ASSERT_THAT(server->restore(archive), IsEmpty());
    const auto ann = server->logIn("ann@example.org");
    // The flags are left open, because the backup may have taken message 2 before or after any of
    // the changes. The mailbox already exists in the new server, hence the numbers from 10001 on.
    EXPECT_THAT(Server::contentOf(*ann, "Inbox"), testing::MatchesRegex("10001:.* 10002:.*"));
    EXPECT_THAT(Server::contentOf(*ann, "Later"), StartsWith("10003:"));
}

// Records and mailboxes are those of one moment, however long the rest takes.
TEST_F(BackupTest, AccountsThatChangeMeanwhileComeBackWithTheirMail) {
    for (const auto* name : {"bob", "cy"}) server->addUser(name);
    // Each user has one message, by which his mailbox is known again after the restore.
    for (const auto* name : {"ann", "bob", "cy"})
        Server::put(*server->logIn(name + std::string("@example.org")), "Inbox");
    {
        const platform::File first(annsFolder + "Inbox\\" + platform::listNames(annsFolder + "Inbox")->front(),
                                   FileOpen::write);  // which the backup waits for
        ASSERT_TRUE(first.isOpen());
        ASSERT_TRUE(server->tool->startBackup(only({Section::accounts, Section::mails}), archive, true));
        // Once ann's mailbox is being packed, the records have been taken; bob's and cy's
        // mailboxes are still to come.
        ASSERT_TRUE(waitUntil([&] { return containsText(server->tool->getStatusText(), "ann@example.org"); }));
        server->addUser("dora", "other.example");
        server->edit([&](EditSession& session) {
            // bob gets another name and domain, so his folder moves before the backup comes to it.
            // It must still be packed under the address that he had when the backup began.
            UserEdit bob = *server->accounts.getUser("bob", "example.org");
            bob.user.name = "robert";
            bob.domain = "other.example";
            EXPECT_TRUE(session.saveUser("bob", "example.org", bob));
            EXPECT_TRUE(session.deleteUsers({"cy"}, "example.org", true));
        });
    }
    // cy's mailbox was deleted with him, so it is the only one that cannot be packed.
    EXPECT_THAT(Server::rowsOf(server->tool), ElementsAre(StartsWith("Account/User Data (cy@example.org) ")));

    server.emplace();
    EXPECT_THAT(server->restore(archive), IsEmpty());
    // Both come back under their old addresses with their mail, and dora, who was added after the
    // records were taken, does not.
    for (const auto* name : {"ann", "bob"})
        EXPECT_EQ(Server::contentOf(*server->logIn(name + std::string("@example.org")), "Inbox"), "1:0") << name;
    EXPECT_FALSE(server->accounts.userExists("dora", "other.example"));
}

TEST_F(BackupTest, SendingRestsMeanwhileAndDoesNotBeginAgainInAStoppedServer) {
    Server::write("config\\outmail.ini", "enabled=1\n");
    server->start();
    // The reference must stay good through initAgain and deinit, as it is asked after both.
    const OutMail& sending = server->server.services().outMail;
    // The stopped case has to be the last one, since it leaves the system down.
    for (const bool isStopped : {false, true}) {
        std::vector<platform::File> held;
        // Files held open in the queue's folder keep the backup in that section until they are
        // cleared.
        for (int i = 0; i < 30; ++i) held.emplace_back("config\\outmail\\" + std::to_string(i), FileOpen::create);
        ASSERT_TRUE(server->tool->startBackup(only({Section::outMail}), archive, true));
        ASSERT_TRUE(waitUntil([&] { return server->tool->getStatusText() == "Building 'Outgoing Email Queue'..."; }));
        MailServer::Errors errors;
        // Setting the server up again in the middle must not start sending while the queue is
        // being packed.
        server->server.initAgain(errors);
        EXPECT_FALSE(sending.isInitialised());
        if (isStopped) server->system.deinit();
        held.clear();
        Server::await(*server->tool);
        // After the backup, sending begins again by itself, but not if the server was stopped
        // meanwhile.
        EXPECT_EQ(sending.isInitialised(), !isStopped);
    }
}

}  // namespace
}  // namespace ovx
