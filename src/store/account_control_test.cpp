#include "store/account_control.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "core/files/folders.h"
#include "platform/clock.h"
#include "platform/native_paths.h"
#include "records/store/delivery_control.h"
#include "testing/power_cut.h"
#include "testing/store/test_account.h"
namespace ovx {
namespace {
using testing::HasSubstr;
using Uids = std::vector<std::uint32_t>;

std::optional<MessageId> codeOf(const Status& status) { return status ? std::nullopt : std::optional(status.error()); }

TEST(AccountControl, StoresCopiesMovesAndDeletesMessages) {
    TestAccount a;
    EXPECT_EQ(a.insert("", "one"), 1u);
    EXPECT_EQ(a.insert("INBOX", "two", {MailFlags::seen | MailFlags::hasAttachments}), 2u);
    EXPECT_EQ(a.insert("Nowhere", "lost"), 0u);
    EXPECT_EQ(a.insert("a/b", "lost"), 0u);
    EXPECT_EQ(a.insert("Inbox", "three"), 3u);

    const MailChange copied = a->copyEmails("TEST", {3, 1}, "Inbox", "Archive");
    EXPECT_TRUE(copied);
    EXPECT_EQ(copied.uids, (Uids{4, 5}));
    EXPECT_EQ(a.show("Archive"), "4:three 5:one");
    // All or none.
    EXPECT_EQ(a->copyEmails("TEST", {2, 99}, "Inbox", "Archive").error(), MessageId::uidDoesNotExist);
    EXPECT_EQ(a.show("Archive"), "4:three 5:one");

    const MailChange moved = a->moveEmails("TEST", {2, 1}, "Inbox", "Archive");
    EXPECT_EQ(moved.oldUids, (Uids{1, 2}));
    EXPECT_EQ(moved.uids, (Uids{6, 7}));
    EXPECT_EQ(a.show("Inbox"), "3:three");
    EXPECT_EQ(a->viewDirectory("TEST", "archive")->findByUid(7)->flags.bits,
              std::uint32_t(MailFlags::seen | MailFlags::hasAttachments));

    // Deleted messages go into their folder, and from there for good.
    EXPECT_TRUE(a->changeFlags("TEST", "Archive", {4, 6}, {MailFlags::deleted, 0}));
    EXPECT_EQ(a->deleteEmails("TEST", "Archive", true).uids, (Uids{4, 6}));
    EXPECT_EQ(a.show("Archive"), "5:one 7:two");
    EXPECT_EQ(a.show("Deleted"), "8:three 9:one");
    EXPECT_FALSE(a->viewDirectory("TEST", "Deleted")->findByUid(8)->flags.has(MailFlags::deleted));
    EXPECT_TRUE(a->deleteEmailsByUid("TEST", {8, 1234}, "Deleted", false));
    EXPECT_EQ(a.show("Deleted"), "9:one");

    // What a new session finds on disk is what this one knew.
    const std::string archive = a.show("Archive");
    const auto totals = *a->viewDirectoryListingEx("TEST");
    a.open();
    EXPECT_EQ(a.show("Archive"), archive);
    EXPECT_EQ(*a->viewDirectoryListingEx("TEST"), totals);
    EXPECT_EQ(a->getNextMailUid(), 10u);
    EXPECT_THAT(a.log(), HasSubstr("Success: Service=[TEST], Action=[Move Emails], Details=[From=Inbox, To=Archive: "
                                   "Moved 2 out of the 2 original emails.]"));
    EXPECT_THAT(a.log(), HasSubstr("Failed: Service=[TEST], Action=[Copy Mail], Details=[UID=99, From=Inbox, "
                                   "To=Archive], Error=[The UID does not exist.]"));
}

TEST(AccountControl, MarksStoredMailThatHasAttachments) {
    TestAccount a;
    a.insert("Inbox", "Subject: plain\n\ntext", {MailFlags::seen});
    a.insert("Inbox", "Content-Type: application/pdf; name=a.pdf\n\n%PDF", {MailFlags::seen});
    const auto listing = a->viewDirectory("TEST", "Inbox");
    EXPECT_EQ(listing->getMail(0).flags, MailFlags{MailFlags::seen});
    EXPECT_EQ(listing->getMail(1).flags, MailFlags{MailFlags::seen | MailFlags::hasAttachments});
}

TEST(AccountControl, ChangesSingleFlagsAndLeavesTheOthers) {
    TestAccount a;
    a.insert("Inbox", "one", {MailFlags::recent | MailFlags::learnedAsSpam});
    a.insert("Inbox", "two", {MailFlags::recent});
    const auto mine = *a->viewDirectory("TEST", "Inbox");  // a session's older view
    EXPECT_TRUE(a->changeFlags("TEST", "Inbox", {1}, {MailFlags::seen, MailFlags::recent}));
    for (const std::size_t changed : {1, 0})
        EXPECT_EQ(a->changeFlags("TEST", "Inbox", {1}, {MailFlags::flagged, 0}).changed, changed);
    const std::uint32_t expected = MailFlags::seen | MailFlags::flagged | MailFlags::learnedAsSpam;
    EXPECT_EQ(a->viewDirectory("TEST", "Inbox")->findByUid(1)->flags.bits, expected);
    EXPECT_EQ(platform::readFile(a->findMailFile(*mine.findByUid(1))), "one");

    const MailChange partly = a->changeFlags("TEST", "Inbox", {2, 77}, {MailFlags::answered, 0});
    EXPECT_EQ(partly.error(), MessageId::uidDoesNotExist);
    EXPECT_TRUE(partly.partial);
    EXPECT_EQ(partly.uids, Uids{2});

    // One that cannot get its new name is another matter than one that is gone.
    MailState blocked = partly.mails.at(0);
    blocked.flags.set(MailFlags::flagged);
    ASSERT_TRUE(platform::makeFolder(blocked.getPath()));
    EXPECT_EQ(a->changeFlags("TEST", "Inbox", {77, 2}, {MailFlags::flagged, 0}).error(),
              MessageId::accountAccessFailed);

    // Another program renames a file behind the account's back.
    const auto other = *a->viewDirectory("TEST", "Inbox")->findByUid(2);
    MailState renamed = other;
    renamed.flags = {MailFlags::draft};
    ASSERT_TRUE(platform::moveFile(other.getPath(), renamed.getPath()));
    EXPECT_TRUE(a->changeFlags("TEST", "Inbox", {2}, {MailFlags::seen, 0}));
    EXPECT_EQ(MailState::fromFile(other.resolvePath())->flags.bits, std::uint32_t(MailFlags::draft | MailFlags::seen));

    EXPECT_EQ(a->markEmailsRead("TEST", "Inbox").uids.size(), 0u);
    EXPECT_TRUE(a->changeFlags("TEST", "Inbox", {1, 2}, {0, ~0u}));
    EXPECT_EQ(a->viewDirectory("TEST", "Inbox")->getUnseenCount(), 2u);
    EXPECT_EQ(a->markEmailsRead("TEST", "Inbox").uids, (Uids{1, 2}));
}

TEST(AccountControl, FoldersAndChoicesOutliveAPowerCut) {
    TestAccount a;
    a.group.defaultDirs = ExtensionList("Sent");
    a.group.useDefaultDirs = true;
    a.open();
    const auto isSafe = [&](std::string_view name) { return outlivesPowerCut(a.file(name)); };
    a.insert("Sent", "its first");
    EXPECT_TRUE(isSafe("Sent"));
    ASSERT_TRUE(a->createDirectory("TEST", "Work"));
    EXPECT_TRUE(isSafe("Work") && isSafe("config.ini"));
    ASSERT_TRUE(a->renameDirectory("TEST", "Work", "Play"));
    EXPECT_TRUE(isSafe("Play") && isSafe("config.ini"));
}

TEST(AccountControl, MakesRenamesAndDeletesFolders) {
    TestAccount a;
    a.group.permanentDirs = ExtensionList("Sent");
    a.open();
    const auto made = a->createDirectory("TEST", " Work.2026.May. ");
    EXPECT_TRUE(made);
    EXPECT_EQ(*a->directoryExists("work.2026.MAY"), made.dirUid);
    EXPECT_NE(*a->directoryExists("Work.2026"), 0u);
    EXPECT_NE(*a->directoryExists("Work"), 0u);
    EXPECT_EQ(*a->directoryExists("Play"), 0u);

    const struct {
        std::optional<MessageId> expected;
        Status got;
    } refusals[] = {
        {MessageId::accountDirectoryAlreadyExists, a->createDirectory("TEST", "inbox").status},
        {MessageId::illegalDirectory, a->createDirectory("TEST", "a/b").status},
        {MessageId::illegalDirectory, a->createDirectory("TEST", "@@@LOGS").status},
        {MessageId::illegalDirectory, a->createDirectory("TEST", "\xC3\xA4").status},
        {MessageId::illegalDirectory, a->createDirectory("TEST", " . ").status},
        {MessageId::permanentDirectoryNotDeleted, a->deleteDirectory("TEST", "INBOX", true)},
        {MessageId::permanentDirectoryNotDeleted, a->deleteDirectory("TEST", "sent", true)},
        {MessageId::accountDirectoryDoesNotExist, a->deleteDirectory("TEST", "Play", true)},
        {MessageId::permanentDirectoryNotRenamed, a->renameDirectory("TEST", "Inbox", "x").status},
        {MessageId::accountDirectoryAlreadyExists, a->renameDirectory("TEST", "Work", "Inbox").status},
        {MessageId::accountDirectoryDoesNotExist, a->renameDirectory("TEST", "Play", "x").status},
    };
    for (std::size_t i = 0; i < std::size(refusals); ++i) EXPECT_EQ(codeOf(refusals[i].got), refusals[i].expected) << i;

    for (const char* own : {"delivery.ini", "Config.INI.x", "@@@logs.x", "sync.x.y"})
        EXPECT_EQ(codeOf(a->createDirectory("TEST", own).status), MessageId::illegalDirectory) << own;
    EXPECT_TRUE(a->createDirectory("TEST", "x.sync"));
    EXPECT_TRUE(a->createDirectory("TEST", "x.ini"));
    EXPECT_EQ(codeOf(a->renameDirectory("TEST", "x", "delivery").status), MessageId::illegalDirectory);

    a.insert("Work.2026.May", "kept");
    const auto renamed = a->renameDirectory("TEST", "work", "Job.Old");
    EXPECT_TRUE(renamed);
    EXPECT_EQ(*a->directoryExists("Job.Old"), renamed.dirUid);
    EXPECT_EQ(a.show("Job.Old.2026.May"), "1:kept");
    EXPECT_NE(*a->directoryExists("Job"), 0u);
    EXPECT_EQ(*a->directoryExists("Work.2026.May"), 0u);
    EXPECT_TRUE(a->renameDirectory("TEST", "Job.Old.2026.May", "job.old.2026.MAY"));
    EXPECT_EQ(a.show("Job.Old.2026.May"), "1:kept");

    // A mere step on the way to others has no folder of its own, but its new name can be taken all the same.
    EXPECT_TRUE(a->deleteDirectory("TEST", "Job.Old", true));
    EXPECT_EQ(codeOf(a->renameDirectory("TEST", "Job.Old", "Sent").status), MessageId::accountDirectoryAlreadyExists);
    EXPECT_TRUE(a->renameDirectory("TEST", "Job.Old", "Job.New"));
    EXPECT_EQ(a.show("Job.New.2026.May"), "1:kept");

    // A folder that is in no list keeps its mail.
    ASSERT_TRUE(platform::makeFolder(a.file("Play")));
    a.write("Play\\9_0_s.txt", "precious");
    EXPECT_EQ(codeOf(a->renameDirectory("TEST", "Job", "Play").status), MessageId::directoryNotRenamed);
    a.open();
    EXPECT_TRUE(a->viewDirectoryListing("TEST")->contains("Play"));
    EXPECT_EQ(a.show("Play"), "9:precious");

    EXPECT_EQ(codeOf(a->deleteDirectory("TEST", "Play", false)), MessageId::directoryNotEmpty);
    EXPECT_TRUE(a->deleteDirectory("TEST", "Play", true));
    EXPECT_FALSE(a->viewDirectoryListing("TEST")->contains("Play"));
}

TEST(AccountControl, NeverGivesANumberTwice) {
    TestAccount a;
    MailServerSettings settings;
    settings.maxAccountSizeKB = UINT32_MAX;  // so that storing a message looks at no folder
    a.general.set(settings);
    for (int i = 0; i < 3; ++i) a.insert("Inbox", "x");
    const std::string data = *platform::readFile(a.file("config.ini"));
    const auto halfWritten = [&](std::string_view text) {
        a.write("config.ini", text);
        a.open();
        return a.insert("Inbox", "y");
    };
    EXPECT_EQ(halfWritten(data.substr(0, data.find("nextmailuid"))), 10'003u);
    ASSERT_TRUE(platform::removeFile(a.file("config.ini")));
    a.open();
    EXPECT_EQ(a.insert("Inbox", "z"), 20'003u);

    // A counter that lags behind the messages: one that was stored twice under a number shows both, and the next ones
    // are higher.
    EXPECT_EQ(halfWritten(data), 4u);
    a.write("Inbox\\4_0_other.txt", "w");
    a.open();
    EXPECT_EQ(a.show("Inbox"), "1:x 2:x 3:x 4:y 10003:y 20003:z 30003:w");
    EXPECT_EQ(a->getNextMailUid(), 30'004u);
}

TEST(AccountControl, GivesNoNumberOfDeletedMailAgainAfterAPowerCut) {
    TestAccount a;
    AccountOptions keepsNothing;
    keepsNothing.usePutDeletedIntoDir = false;
    ASSERT_TRUE(a->save(keepsNothing));
    const auto stored = [&] { return *platform::readFile(a.file("config.ini")); };
    const auto openWith = [&](std::string_view data, std::string_view key, std::string_view value) {
        SettingsFileIni file;
        file.parse(data);
        file.setValue(key, value);
        EXPECT_TRUE(file.save(a.file("config.ini")));
        a.open();
    };
    // What is on the disk is the last that was flushed.
    std::string flushed = stored();
    std::uint32_t latest = 0;
    for (int i = 0; i < 5; ++i) latest = a.insert("Inbox", "x");
    EXPECT_EQ(latest, 5u);
    ASSERT_TRUE(a->deleteEmails("TEST", "Inbox", false));
    a.open();
    EXPECT_EQ(a.insert("Inbox", "the server alone was started"), 6u);
    openWith(flushed, "diskrun", "the one before");
    latest = a.insert("Inbox", "y");
    EXPECT_GT(latest, 10'000u);
    EXPECT_EQ(a.insert("Inbox", "z"), latest + 1);

    // Whoever goes beyond what was reserved has more of it flushed.
    flushed = stored();
    openWith(flushed, "mailuidsreserved", "5");
    latest = a.insert("Inbox", "1");
    SettingsFileIni file;
    file.parse(stored());
    EXPECT_GT(file.getUInt("mailuidsreserved"), latest);

    // A copy of a while ago that somebody puts back keeps its time.
    ASSERT_TRUE(a->deleteEmails("TEST", "Inbox", false));
    ASSERT_TRUE(platform::replaceFile(a.file("config.ini"), flushed));
    ASSERT_TRUE(platform::setLastWriteTime(a.file("config.ini"), platform::now() - 300'000'000'000));
    a.open();
    EXPECT_GT(a.insert("Inbox", "2"), latest + 1);
}

TEST(AccountControl, EmptiesDeletedMailDaysAfterItWasDeletedWhateverItsAge) {
    using std::chrono::hours;
    TestAccount a;
    const auto insertOld = [&](std::string_view text) {
        const std::uint32_t uid = a.insert("Inbox", text);
        const std::string path = a->viewDirectory("TEST", "Inbox")->findByUid(uid)->getPath();
        EXPECT_TRUE(platform::setLastWriteTime(path, 1'000'000'000'000'000'000));
        a.open();
    };
    const auto later = [&](int days) {
        a.open();
        const platform::ClockShift shift(hours(24 * days + 1));
        return a.show("Deleted");
    };
    insertOld("first");
    insertOld("second");
    ASSERT_TRUE(a->deleteEmailsByUid("TEST", {1}, "Inbox", false));
    {
        const platform::ClockShift shift(hours(24 * 20));
        ASSERT_TRUE(a->deleteEmailsByUid("TEST", {2}, "Inbox", false));
        EXPECT_EQ(a.show("Deleted"), "3:first 4:second");
    }
    EXPECT_EQ(later(30), "3:first 4:second");
    EXPECT_EQ(later(32), "4:second");
    EXPECT_EQ(later(50), "4:second");
    EXPECT_EQ(later(52), "");
}

TEST(AccountControl, SeesWhatAnotherOneChanged) {
    TestAccount a;
    a.insert("Inbox", "one");
    platform::WakeUp wake;
    a->watch(wake);
    std::uint32_t seen = 0;
    EXPECT_TRUE(a->checkForChanges(seen));
    EXPECT_FALSE(a->checkForChanges(seen));

    const auto other = a.openAgain();
    EXPECT_TRUE(other->copyEmails("OTHER", {1}, "Inbox", "Inbox"));
    EXPECT_TRUE(a->checkForChanges(seen));
    EXPECT_EQ(a.show("Inbox"), "1:one 2:one");
    EXPECT_EQ(a.insert("Inbox", "three"), 3u);
    EXPECT_TRUE(wake.wait(std::chrono::milliseconds(0)));
    wake.clear();
    EXPECT_TRUE(a->changeFlags("TEST", "Inbox", {1}, {MailFlags::seen, 0}));
    EXPECT_TRUE(wake.wait(std::chrono::milliseconds(0)));
    wake.clear();
    // What came can be seen while somebody works on the account; a login is no news.
    EXPECT_TRUE(a->logIn("TEST"));
    EXPECT_FALSE(wake.isSet());
    std::size_t count = 0;
    EXPECT_TRUE(a->change<Redirection>([&](Redirection&) {
        const auto inbox = a->getLatest(1);
        count = inbox ? inbox->getCount() : 0;
        return Status();
    }));
    EXPECT_EQ(count, 3u);
    EXPECT_EQ(a->getLatest(99), nullptr);

    // Small changes are written into the file where it stands; it reads as if it had been written whole.
    const std::string patched = *platform::readFile(a.file("config.ini"));
    SettingsFileIni file;
    file.parse(patched);
    EXPECT_EQ(file.text(), patched);
    EXPECT_EQ(file.getUInt("nextmailuid"), 4u);

    // A folder that others have changed on disk needs a look there.
    a.write("Inbox\\9_0_nine.txt", "nine");
    a.insert("Sent", "four");
    EXPECT_EQ(a->getLatest(1), nullptr);
    a->unwatch(wake);
}

TEST(AccountControl, KeepsToItsLimits) {
    TestAccount a;
    MailServerSettings settings;
    settings.maxAccountSizeKB = 100;
    settings.maxMailSizeKB = 50;
    a.general.set(settings);
    const auto insert = [&](std::size_t bytes) {
        (void)platform::replaceFile(a.root / "mail.txt", std::string(bytes, 'x'));
        const auto uid = a->insertFinishedFile("TEST", a.root / "mail.txt", "Inbox", {});
        return uid ? std::nullopt : std::optional(uid.error());
    };
    EXPECT_EQ(insert(50 * 1024 + 512), MessageId::emailExceedsMaxSize);
    EXPECT_EQ(insert(50 * 1024 + 511), std::nullopt);
    EXPECT_EQ(a->getAccountSizeKb(), 50u);
    EXPECT_EQ(insert(50 * 1024), std::nullopt);
    EXPECT_EQ(insert(1024), MessageId::accountFull);
    EXPECT_EQ(a->addFileStoreFile("TEST", a.root / "mail.txt", "x").error(), MessageId::accountFull);
    EXPECT_EQ(a->getNextMailUid(), 3u);

    a.group.useMaxMailSizeKB = true;
    a.group.maxMailSizeKB = 1;
    a.parkRecords();
    EXPECT_EQ(a->getMaxMailSizeBytes(), 1024u);
    EXPECT_TRUE(a->moveAllEmails("TEST", "Inbox", "Deleted"));
    EXPECT_TRUE(a->deleteEmails("TEST", "Deleted", false));
    EXPECT_EQ(a->getAccountSizeKb(), 0u);
    EXPECT_EQ(insert(2048), MessageId::emailExceedsMaxSize);
}

// As mail programs do it, whose "Delete" copies into the folder for deleted mail first.
TEST(AccountControl, LetsItsOwnerTidyUpWhenItIsFull) {
    TestAccount a;
    MailServerSettings settings;
    settings.maxAccountSizeKB = 100;
    a.general.set(settings);
    for (int i = 0; i < 10; ++i) ASSERT_EQ(a.insert("Inbox", std::string(10 * 1024, 'x')), unsigned(i + 1));
    ASSERT_EQ(a.insert("Inbox", "more"), 11u);
    ASSERT_EQ(a.insert("Inbox", std::string(1024, 'y')), 0u);
    settings.maxMailSizeKB = 1;  // the mail is there already
    a.general.set(settings);

    const auto moveByCopy = [&](std::uint32_t uid, std::string_view from, std::string_view to) {
        const MailChange copied = a->copyEmails("TEST", {uid}, from, to);
        return copied && a->undoCopies("TEST", {uid}, from) ? copied.uids.front() : 0;
    };
    EXPECT_EQ(moveByCopy(1, "Inbox", "Deleted"), 12u);
    EXPECT_EQ(moveByCopy(2, "Inbox", "Archive"), 13u);
    EXPECT_EQ(a->getAccountSizeKb(), 100u);

    // Everything at once, though it is a bit more than there may be. It takes no room on the disk, and counts once when
    // the originals are gone.
    a->tellOfNoRoom(1, nullptr);
    const auto all = [&](std::string_view folder) {
        std::vector<std::uint32_t> uids;
        a->viewDirectory("TEST", folder)->mails().each([&](const MailState& mail) { uids.push_back(mail.uid); });
        return uids;
    };
    const auto inbox = all("Inbox");
    EXPECT_TRUE(a->copyEmails("TEST", inbox, "Inbox", "Archive"));
    EXPECT_GT(a->getAccountSizeKb(), 180u);
    EXPECT_EQ(a->copyEmails("TEST", all("Archive"), "Archive", "Inbox").error(), MessageId::accountFull);
    EXPECT_EQ(a.insert("Inbox", std::string(1024, 'y')), 0u);
    EXPECT_TRUE(a->undoCopies("TEST", inbox, "Inbox"));
    EXPECT_LT(a->getAccountSizeKb(), 103u);

    settings.maxAccountSizeKB = 10;  // less than is there
    a.general.set(settings);
    const auto archive = all("Archive");
    EXPECT_TRUE(a->copyEmails("TEST", archive, "Archive", "Inbox"));
    EXPECT_EQ(a->copyEmails("TEST", archive, "Archive", "Inbox").error(), MessageId::accountFull);
    EXPECT_TRUE(a->undoCopies("TEST", all("Inbox"), "Inbox"));
    if (const auto far = platform::makeTemporaryFile("\\dev\\shm", "ovxtest_")) {  // a disk on which they take room
        ASSERT_TRUE(platform::removeFile(*far) && platform::makeFolder(*far));
        std::filesystem::create_directory_symlink(platform::nativePath(*far), platform::nativePath(a.file("Sent")));
        EXPECT_EQ(a->copyEmails("TEST", archive, "Archive", "Sent").error(), MessageId::accountFull);
        EXPECT_TRUE(all("Sent").empty());
        EXPECT_TRUE(deleteFolder(*far));
    }

    TestAccount b;
    settings.maxMailSizeKB = settings.maxAccountSizeKB = 100;
    b.general.set(settings);
    ASSERT_EQ(b.insert("Inbox", std::string(90 * 1024, 'x')), 1u);  // what takes up the room goes first
    EXPECT_TRUE(b->copyEmails("TEST", {1}, "Inbox", "Deleted"));
}

TEST(AccountControl, KeepsTheUsersFiles) {
    TestAccount a;
    ASSERT_TRUE(platform::replaceFile(a.root / "source", "content"));
    for (const char* expected : {"report.pdf", "2_report.pdf", "3_report.pdf"})
        EXPECT_EQ(*a->addFileStoreFile("TEST", a.root / "source", "report.pdf"), expected);
    EXPECT_EQ(*a->addFileStoreFile("TEST", a.root / "source", "REPORT.PDF"), "4_REPORT.PDF");
    for (const char* bad : {"a\\b", "x/../../b/c", "@@@logs", ".", "a\tb"})
        EXPECT_EQ(a->addFileStoreFile("TEST", a.root / "source", bad).error(), MessageId::illegalFileName) << bad;
    EXPECT_TRUE(a->deleteFileStoreFile("TEST", "2_REPORT.pdf"));
    EXPECT_TRUE(a->deleteFileStoreFile("TEST", "never there"));
    const auto files = a->viewFileStore("TEST");
    ASSERT_EQ(files->getCount(), 3u);
    EXPECT_EQ(platform::readFile(files->getFilePath(2)), "content");
}

TEST(AccountControl, TakesOverChangedRecordsAndMendsItself) {
    TestAccount a;
    a.insert("Inbox", "one");
    a.group.enableUsers = false;
    a.parkRecords();
    EXPECT_FALSE(a->canUseImap4());
    EXPECT_EQ(a->viewDirectory("TEST", "Inbox").error(), MessageId::accountDisabled);
    EXPECT_TRUE(a->forceViewDirectoryListing("TEST"));
    a.group.enableUsers = true;
    a.parkRecords();
    EXPECT_TRUE(a->canUseImap4());
    EXPECT_EQ(a.show("Inbox"), "1:one");

    // One operation that fails leaves the others alone.
    ASSERT_TRUE(platform::moveFile(a.file("config.ini"), a.file("away")));
    ASSERT_TRUE(platform::makeFolder(a.file("config.ini")));
    EXPECT_EQ(a.insert("Inbox", "two"), 0u);
    ASSERT_TRUE(platform::removeFolder(a.file("config.ini")));
    ASSERT_TRUE(platform::moveFile(a.file("away"), a.file("config.ini")));
    EXPECT_NE(a.insert("Inbox", "three"), 0u);
    EXPECT_EQ(a->viewDirectory("TEST", "Inbox")->getCount(), 2u);

    // A removed account does not come back.
    a->markRemoved();
    std::filesystem::remove_all(platform::nativePath(a.user.dir));
    EXPECT_EQ(codeOf(a->logIn("TEST")), MessageId::accountDisabled);
    EXPECT_EQ(a->forceViewDirectoryListing("TEST").error(), MessageId::accountDisabled);
    EXPECT_FALSE(platform::folderExists(a.user.dir));
}

TEST(AccountControl, EmptiesOldMailFromTheFolderOfDeletedMessages) {
    TestAccount a;
    a.insert("Deleted", "old");
    a.insert("Inbox", "kept");
    const platform::ClockShift later(std::chrono::hours(24 * 31 + 1));
    a.insert("Deleted", "new");
    a.open();
    EXPECT_EQ(a.show("Deleted"), "3:new");
    EXPECT_EQ(a.show("Inbox"), "2:kept");
}

TEST(AccountControl, StartsAsACopyOfAnotherAccount) {
    TestAccount a, b;
    a.insert("Inbox", "one");
    EXPECT_TRUE(a->createDirectory("TEST", "Work"));
    a.insert("Work", "two");
    ASSERT_TRUE(platform::makeFolder(a.file("@@@pop3retr\\host")));
    a.write("@@@pop3retr\\host\\state", "seen");
    EXPECT_TRUE(b->forceCopyContentsFrom("TEST", *a.account));
    EXPECT_EQ(b.show("Inbox") + b.show("Work"), "1:one2:two");
    EXPECT_EQ(platform::readFile(b.file("@@@pop3retr\\host\\state")), "seen");
    EXPECT_TRUE(a->deleteDirectory("TEST", "Work", true));
    EXPECT_EQ(b.show("Work"), "2:two");
}

}  // namespace
}  // namespace ovx
