// What an open account makes of a disk that others change, or that refuses.
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

#include "core/files/folders.h"
#include "platform/clock.h"
#include "testing/full_disk.h"
#include "testing/message/test_emails.h"
#include "testing/store/test_account.h"
static bool refusesTimes = false;  // as a disk does that knows no date after 2038
extern "C" int futimens(int file, const timespec* times) noexcept {
    if (refusesTimes) errno = EINVAL;
    return refusesTimes ? -1 : int(::syscall(SYS_utimensat, file, nullptr, times, 0));
}
namespace ovx {
namespace {
using testing::HasSubstr;
using Uids = std::vector<std::uint32_t>;

class AccountOnDisk : public testing::Test {
protected:
    std::string pathOf(std::uint32_t uid) { return a->viewDirectory("TEST", "Inbox")->findByUid(uid)->getPath(); }
    TestAccount a;
};

TEST_F(AccountOnDisk, KeepsItsSizeRightWhenFilesAreTakenAway) {
    for (int i = 0; i < 3; ++i) a.insert("Inbox", std::string(1024, 'x'));
    ASSERT_TRUE(a->changeFlags("TEST", "Inbox", {1, 2, 3}, {MailFlags::deleted, 0}));
    // The worst case: while the account is at work there, so that the folder does not look touched.
    const std::string inbox = platform::nativePath(a.file("Inbox"));
    const auto time = std::filesystem::last_write_time(inbox);
    ASSERT_TRUE(platform::removeFile(pathOf(2)));
    std::filesystem::last_write_time(inbox, time);

    const MailChange expunged = a->deleteEmails("TEST", "Inbox", true);
    EXPECT_TRUE(expunged);
    EXPECT_EQ(expunged.uids, (Uids{1, 3}));
    EXPECT_EQ(a->getAccountSizeKb(), 2u);
    EXPECT_EQ(a->viewDirectoryListingEx("TEST")->find("Inbox")->messageCount, 0u);
}

TEST_F(AccountOnDisk, NoticesThatItWasEmptied) {
    MailServerSettings settings;
    settings.maxAccountSizeKB = 1;
    a.general.set(settings);
    const std::string kilobyte(1024, 'x');
    a.insert("Archive", kilobyte);
    ASSERT_EQ(a.insert("Inbox", kilobyte), 0u);
    ASSERT_TRUE(deleteFolder(a.file("Archive")));
    EXPECT_EQ(a.insert("Inbox", kilobyte), 2u);

    const std::string path = pathOf(2);
    std::uint32_t seen = 0;
    a->checkForChanges(seen);
    ASSERT_TRUE(platform::removeFile(path));
    EXPECT_TRUE(a->checkForChanges(seen));
    EXPECT_FALSE(a->checkForChanges(seen));
    EXPECT_EQ(a.show("Inbox"), "");

    ASSERT_TRUE(deleteFolder(a.user.dir));
    EXPECT_EQ(a.insert("Inbox", "new"), 3u);
}

TEST_F(AccountOnDisk, ShowsRestoredMailAndKeepsItsNumbers) {
    a.insert("Inbox", "one");
    const std::string first = pathOf(1), data = *platform::readFile(a.file("config.ini"));
    a.insert("Inbox", "two");
    ASSERT_TRUE(a->createDirectory("TEST", "Later"));
    ASSERT_TRUE(a->undoCopies("TEST", {1, 2}, "Inbox"));
    ASSERT_TRUE(a->viewDirectoryListing("TEST"));

    ASSERT_TRUE(platform::replaceFile(first, "one"));
    ASSERT_TRUE(platform::replaceFile(a.file("config.ini"), data));
    EXPECT_EQ(a.show("Inbox"), "1:one");
    EXPECT_TRUE(a->viewDirectoryListing("TEST")->contains("Later"));
    a.open();
    EXPECT_EQ(a.insert("Inbox", "three"), 3u);
}

TEST_F(AccountOnDisk, ReadsMarksAndDeletesMessagesOfAnySpelling) {
    ASSERT_EQ(a.show("Inbox"), "");
    const std::string longest(200, 'e');
    for (const std::string& name :
         {std::string("1_0_a.eml"), std::string("2_0_b.TXT"), std::string("3_0_c"), std::string("004_00_d.txt"),
          "5_0_" + longest + ".txt", std::string("6_0_f g.h.txt"), std::string("my_old_mail.eml")})
        a.write("Inbox\\" + name, "x");
    EXPECT_EQ(a.show("Inbox"), "1:x 2:x 3:x 4:x 5:x 6:x");
    EXPECT_TRUE(a->changeFlags("TEST", "Inbox", {1, 5, 6}, {MailFlags::seen, 0}));
    EXPECT_TRUE(platform::fileExists(a.file("Inbox\\5_1_" + longest + ".txt")));
    EXPECT_TRUE(platform::fileExists(a.file("Inbox\\6_1_f g.h.txt")));
    EXPECT_TRUE(a->copyEmails("TEST", {1, 2}, "Inbox", "Archive"));
    EXPECT_TRUE(a->undoCopies("TEST", {3}, "Inbox"));
    EXPECT_TRUE(a->deleteEmails("TEST", "Inbox", false));
    EXPECT_EQ(a.show("Deleted"), "10008:x 10009:x 10010:x 10011:x 10012:x");
    EXPECT_EQ(platform::listNames(a.file("Inbox")), std::vector<std::string>{"my_old_mail.eml"});
}

TEST_F(AccountOnDisk, LetsItsOwnerMakeRoomOnAFullDisk) {
    a.insert("Inbox", "one");
    const platform::ClockShift later(std::chrono::hours(13));  // the automatic deletion is due
    a.open();
    std::vector<bool> worked;
    {
        const FullDisk full;
        worked = {bool(a->logIn("TEST")), bool(a->changeFlags("TEST", "Inbox", {1}, {MailFlags::deleted, 0})),
                  bool(a->deleteEmails("TEST", "Inbox", true)), bool(a->deleteEmails("TEST", "Deleted", false)),
                  bool(a->createDirectory("TEST", "New"))};
    }
    EXPECT_EQ(worked, (std::vector{true, true, true, true, false}));
    EXPECT_EQ(a.show("Inbox") + a.show("Deleted"), "");
    EXPECT_FALSE(a->viewDirectoryListing("TEST")->contains("New"));
}

// The account's data is written, and only then the disk refuses.
TEST_F(AccountOnDisk, HasEachMailThatCountsAsDelivered) {
    const TestEmails emails;
    ASSERT_TRUE(a->deliverEmail("TEST", *TestEmails::make("Subject: one\n\n"), {}, nullptr));
    const EmailPtr mail = TestEmails::make("Subject: two\n\n");
    refusesTimes = true;
    (void)a->deliverEmail("TEST", *mail, {}, nullptr);
    refusesTimes = false;
    a.open();
    EXPECT_TRUE(a->deliverEmail("TEST", *mail, {}, nullptr));
    EXPECT_EQ(a->viewDirectory("TEST", "Inbox")->getCount(), 2u);
}

TEST_F(AccountOnDisk, TakesNothingForEmptyThatItCannotLookAt) {
    a.insert("Archive", "kept");
    ASSERT_TRUE(a->createDirectory("TEST", "Work"));
    {
        const UnreachableFolder archive(a.file("Archive")), work(a.file("Work"));
        EXPECT_EQ(a.show("Archive"), "error 246");
        EXPECT_FALSE(a->deleteDirectory("TEST", "Work", false));
    }
    {
        const UnreachableFolder files(a.file("@@@filestore"));
        EXPECT_FALSE(a->viewFileStore("TEST"));
        EXPECT_FALSE(a->deleteFileStoreFile("TEST", "report.pdf"));
    }
    {
        const UnreachableFolder data(a.file("config.ini"));
        EXPECT_THAT(a->viewDirectoryListing("TEST").status().cause(), HasSubstr("symbolic links"));
    }
    EXPECT_NE(*a->directoryExists("Work"), 0u);
    EXPECT_EQ(a.show("Archive"), "1:kept");
    EXPECT_THAT(a.log(), HasSubstr("Action=[View Directory], Details=[Archive: too many levels of symbolic links]"));
}

}  // namespace
}  // namespace ovx
