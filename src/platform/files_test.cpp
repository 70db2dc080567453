#include "platform/files.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "platform/joint_replacement.h"
#include "testing/power_cut.h"
#include "testing/test_folder.h"
namespace ovx::platform {
namespace {
using Open = File::Open;
using testing::ElementsAre;

TEST(Files, APathWithBackslashesReachesTheDisk) {
    TestFolder folder;
    ASSERT_TRUE(makeFolder(folder / "Users"));
    ASSERT_TRUE(replaceFile(folder / "Users\\accounts.ini", "x"));
    EXPECT_EQ(::access((nativePath(folder.path()) + "Users/accounts.ini").c_str(), F_OK), 0);
    EXPECT_TRUE(fileExists(folder / "Users/accounts.ini"));
    EXPECT_FALSE(fileExists(folder / "Users"));
    EXPECT_TRUE(folderExists(folder / "Users\\"));
    EXPECT_FALSE(fileExists(folder / std::string_view("Users\\accounts.ini\0.jpg", 23)));
}

TEST(Files, WhatCannotBeLookedAtIsNotAbsent) {
    TestFolder folder;
    EXPECT_TRUE(fileIsAbsent(folder / "none"));
    EXPECT_TRUE(readFile(folder / "none").isAbsent());
    EXPECT_TRUE(listFolder(folder / "none").isAbsent());

    const File held(folder / "held", Open::create);
    EXPECT_TRUE(readFile(folder / "held").cause().isLocked());
    EXPECT_TRUE(makeFolder(folder / "held").cause().isTaken());

    const UnreachableFolder closed(folder / "closed");
    EXPECT_FALSE(fileExists(folder / "closed\\file") || fileIsAbsent(folder / "closed\\file"));
    EXPECT_FALSE(folderExists(folder / "closed") || folderIsAbsent(folder / "closed"));
    EXPECT_EQ(replaceFile(folder / "closed\\file", "x").cause().text(), "too many levels of symbolic links");
}

TEST(Files, NamesArePeoplesInAnyCase) {
    TestFolder folder;
    ASSERT_TRUE(makeFolder(folder / "Users"));
    ASSERT_TRUE(replaceFile(folder / "Users\\Accounts.ini", "x"));
    EXPECT_EQ(findAnyCase(folder / "USERS\\accounts.INI"), folder / "Users\\Accounts.ini");
    EXPECT_EQ(findAnyCase(folder / "users\\New.ini"), folder / "Users\\New.ini");
    EXPECT_EQ(findAnyCase(folder / "nowhere\\Accounts.INI"), folder / "nowhere\\Accounts.INI");
    ASSERT_TRUE(replaceFile(folder / "Users\\accounts.ini", "y"));  // an exact name wins
    EXPECT_EQ(findAnyCase(folder / "users\\accounts.ini"), folder / "Users\\accounts.ini");
}

TEST(Files, AReplacedFileIsAlwaysYoungerAndForItsOwnerAlone) {
    TestFolder folder;
    const std::string path = folder / "settings.ini";
    auto last = replaceFile(path, "0");
    ASSERT_TRUE(last);
    for (int i = 1; i < 50; ++i) {
        const auto time = replaceFile(path, std::to_string(i));
        ASSERT_TRUE(time);
        EXPECT_GT(*time, *last);
        EXPECT_EQ(lastWriteTime(path), time);
        last = time;
    }
    ASSERT_TRUE(setLastWriteTime(path, *last + 3600'000'000'000));  // the clock was set back meanwhile
    EXPECT_GT(replaceFile(path, "late").value(), *last + 3600'000'000'000);
    EXPECT_EQ(readFile(path), "late");
    EXPECT_EQ(readFile(path, 2), "la");
    struct stat s {};
    ASSERT_EQ(::stat(nativePath(path).c_str(), &s), 0);
    EXPECT_EQ(s.st_mode & 0777, 0600u);
    EXPECT_THAT(listNames(folder.path()), testing::Optional(ElementsAre("settings.ini")));
    EXPECT_FALSE(replaceFile(folder / "missing\\settings.ini", "x"));
}

TEST(Files, AReaderAlwaysFindsAWholeFile) {
    TestFolder folder;
    const std::string path = folder / "settings.ini";
    ASSERT_TRUE(replaceFile(path, std::string(5000, 'a')));
    std::atomic<bool> done = false;
    std::thread writer([&] {
        for (int i = 0; i < 100; ++i) EXPECT_TRUE(replaceFile(path, std::string(5000, char('a' + i % 26))));
        done = true;
    });
    while (!done) {
        const auto content = readFile(path);
        EXPECT_TRUE(content && *content == std::string(5000, content->front()));
    }
    writer.join();
}

// Kills a program in the middle of its saves, again and again.
TEST(Files, AKillLeavesAWholeOldOrAWholeNewFile) {
    TestFolder folder;
    const std::string path = folder / "accounts.ini";
    ASSERT_TRUE(replaceFile(path, std::string(300'000, 'a')));
    for (int round = 0; round < 20; ++round) {
        int saved[2];
        ASSERT_EQ(::pipe(saved), 0);
        const pid_t child = ::fork();
        if (child == 0) {
            for (int i = 0;; ++i)
                if (!replaceFile(path, std::string(300'000 + std::size_t(i % 26) * 1000, char('a' + i % 26))) ||
                    ::write(saved[1], "", 1) != 1)
                    ::_exit(1);
        }
        ::close(saved[1]);
        char byte;
        for (int i = 0; i < 3; ++i) ASSERT_EQ(::read(saved[0], &byte, 1), 1);
        ::usleep(unsigned(round) * 100);  // another moment of the save each time
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        ::close(saved[0]);

        const auto content = readFile(path);
        ASSERT_TRUE(content && !content->empty());
        const char letter = content->front();
        EXPECT_EQ(content->size(), 300'000u + unsigned(letter - 'a') * 1000u);
        EXPECT_EQ(content->find_first_not_of(letter), std::string::npos);
    }
}

TEST(Files, FilesThatAreReplacedTogetherOutliveAPowerCut) {
    for (const std::vector<std::string>& names : {std::vector<std::string>{"one"}, {"one", "two"}}) {
        TestFolder folder;
        JointReplacement change(folder.path());
        for (const std::string& name : names) ASSERT_TRUE(change.add(name, "new"));
        ASSERT_TRUE(change.takePlace());
        for (const std::string& name : names) EXPECT_TRUE(outlivesPowerCut(folder / name)) << name;
    }
}

TEST(Files, MovesAndCopiesSpareWhatIsThere) {
    TestFolder folder;
    const std::string a = folder / "a", b = folder / "b", c = folder / "c";
    ASSERT_TRUE(replaceFile(a, "first"));
    ASSERT_TRUE(replaceFile(b, "second"));
    ASSERT_TRUE(setLastWriteTime(a, 1'000'000'000'000'000'000));
    EXPECT_FALSE(moveFile(a, b));
    EXPECT_FALSE(copyFile(a, b));
    EXPECT_FALSE(linkOrCopy(a, b));
    EXPECT_FALSE(copyFile(a, a, true));
    EXPECT_EQ(readFile(b), "second");
    EXPECT_TRUE(copyFile(a, b, true));
    EXPECT_EQ(readFile(b), "first");
    EXPECT_EQ(lastWriteTime(b), 1'000'000'000'000'000'000);
    EXPECT_TRUE(moveFile(a, c));
    EXPECT_FALSE(fileExists(a));
    EXPECT_TRUE(linkOrCopy(c, a));
    EXPECT_TRUE(renameOver(c, b));
    EXPECT_EQ(readFile(b), "first");
    EXPECT_FALSE(moveFile(folder / "missing", a));
    // Another file system, where there is one.
    if (folderExists("\\dev\\shm")) {
        const auto far = makeTemporaryFile("\\dev\\shm", "ovxtest_");
        ASSERT_TRUE(far);
        EXPECT_FALSE(moveFile(b, *far));
        EXPECT_TRUE(renameOver(b, *far));
        EXPECT_FALSE(fileExists(b));
        EXPECT_TRUE(moveFile(*far, b));
        EXPECT_EQ(readFile(b), "first");
        EXPECT_FALSE(fileExists(*far));
    }
}

TEST(Files, ListingsComeSortedWithoutRegardToCase) {
    TestFolder folder;
    ASSERT_TRUE(makeFolder(folder / "x"));
    for (const auto* name : {"b.txt", "A.txt", "c.txt", "a.txt", "x\\y"}) {
        File made;
        ASSERT_TRUE(made.open(folder / name, Open::createNew) && made.write("12345"));
    }
    ASSERT_EQ(::symlink("x", (nativePath(folder.path()) + "link").c_str()), 0);
    ASSERT_EQ(::symlink("nowhere", (nativePath(folder.path()) + "dangling").c_str()), 0);
    EXPECT_THAT(listNames(folder.path()),
                testing::Optional(ElementsAre("A.txt", "a.txt", "b.txt", "c.txt", "dangling", "link", "x")));
    const auto folders = listFolder(folder.path(), Entries::folders), files = listFolder(folder.path(), Entries::files);
    ASSERT_TRUE(folders && files);
    ASSERT_EQ(folders->size(), 2u);
    EXPECT_EQ((*folders)[0].name, "link");
    EXPECT_TRUE(isLink(folder / "link\\"));
    EXPECT_FALSE(isLink(folder / "x"));
    ASSERT_EQ(files->size(), 5u);
    EXPECT_EQ((*files)[2].size, 5u);
    EXPECT_FALSE(listNames(folder / "missing"));
}

TEST(File, AWriterExcludesEverybodyAndReadersShare) {
    TestFolder folder;
    const std::string path = folder / "queue.dat";
    File writer(path, Open::createNew);
    ASSERT_TRUE(writer.write("content"));
    EXPECT_FALSE(File(path, Open::read).isOpen());
    EXPECT_FALSE(File(path, Open::createEmpty).isOpen());  // and does not empty it first
    EXPECT_FALSE(readFile(path));
    EXPECT_TRUE(File(path, Open::append).isOpen());
    writer.close();
    EXPECT_FALSE(File(path, Open::createNew).isOpen());

    File reader(path, Open::read), second(path, Open::read);
    EXPECT_TRUE(reader.isOpen() && second.isOpen());
    EXPECT_FALSE(File(path, Open::write).isOpen());
    reader.close();
    second.close();
    ASSERT_TRUE(writer.open(path, Open::write));
    EXPECT_TRUE(writer.write(", more"));
    writer.close();
    EXPECT_EQ(readFile(path), "content, more");

    EXPECT_FALSE(File(folder.path(), Open::read).isOpen());
    EXPECT_FALSE(File(folder / "missing", Open::write).isOpen());
    File old(path, Open::read);
    EXPECT_TRUE(old.isStillAt(path));
    ASSERT_TRUE(replaceFile(path, "new"));
    EXPECT_FALSE(old.isStillAt(path));
}

}  // namespace
}  // namespace ovx::platform
