/*
 * Checks `FilePack` by writing real archives into a test folder, reading them back and comparing
 * names, bytes and times. Sources come from `put`, which gives them one fixed write time; odd or
 * damaged archives come from `forge` or from cutting and patching good bytes. Several tests build
 * on the layout that `KeepsItsFormat` pins: 1376 bytes before the first file, then a 392-byte
 * record and the content.
 */
#include "core/files/file_pack.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "core/files/folders.h"
#include "core/time/mail_dates.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {
using testing::ElementsAre;

struct FilePackTest : testing::Test {
    // Must stand before `pack`, which takes its path on construction.
    TestFolder folder;
    FilePack pack{folder.path()};
    const platform::FileTime time = *timeStampToFileTime("20240105090807", true);

    // The time is set last, since writing the content would change it.
    std::string put(std::string_view name, std::string_view content) {
        const std::string path = folder / name;
        EXPECT_TRUE(createFilePath(path) && platform::replaceFile(path, content) &&
                    platform::setLastWriteTime(path, time));
        return path;
    }
    // An archive of one file with any stored path, as a stranger could have made it.
    std::string forge(std::string_view storedPath) {
        const std::string source = put("forged", "content"), archive = folder / "forged.pack";
        // Overwrites, so that one test can forge several archives in turn.
        EXPECT_TRUE(pack.begin("", "") && pack.addFile(source) && pack.finish(archive, true));
        std::string bytes = platform::readFile(archive).value();
        // Patches the path field in place, behind the four bytes of the content length. Zeros fill
        // it to its 257 bytes, so nothing behind it moves. The path must not be longer than that,
        // or the unsigned subtraction wraps.
        bytes.replace(1376 + 4, 257, std::string(storedPath) + std::string(257 - storedPath.size(), '\0'));
        EXPECT_TRUE(platform::replaceFile(archive, bytes));
        return archive;
    }
};

TEST_F(FilePackTest, RestoresWhatItPacked) {
    put("data\\a.txt", "text");
    put("data\\deep\\b", std::string(100'000, 'b'));
    put("data\\deep\\sync", "");
    // Leads from `deep` back to `data`. A walk that followed it would pack the same files again
    // and again.
    std::filesystem::create_directory_symlink("..", platform::nativePath(folder / "data\\deep\\up"));
    ASSERT_TRUE(pack.begin("Users", "part"));
    EXPECT_TRUE(pack.addFolder(folder / "data", true, {"sync"}));
    EXPECT_FALSE(pack.addFile(folder / "missing"));
    // 2 + 255 = 257 characters, one more than a path may have.
    EXPECT_FALSE(pack.addFile("x\\" + std::string(255, 'y')));
    const auto part = pack.finishToTempFile();
    ASSERT_TRUE(part);
    ASSERT_TRUE(pack.begin(std::string(300, 't'), "all"));
    EXPECT_TRUE(pack.addFile(folder / "data\\a.txt"));
    EXPECT_TRUE(pack.addPart(*part) && pack.addPart(*part));
    // A plain text is no archive. Its refusal must not cost the one being built, which the next
    // line finishes.
    EXPECT_FALSE(pack.addPart(folder / "data\\a.txt"));
    ASSERT_TRUE(pack.isBuilding() && pack.finish(folder / "backup", false));

    ASSERT_TRUE(pack.open(folder / "backup"));
    // The title field has 256 bytes, one of them for the closing zero, so 300 characters are cut
    // to 255.
    EXPECT_EQ(pack.getTitle(), std::string(255, 't'));
    EXPECT_EQ(pack.getInfo(), "all");
    EXPECT_EQ(pack.getTimeStamp().size(), 14u);
    EXPECT_EQ(pack.getPartTitle(1), "Users");
    // `a.txt` and `deep\b`: `sync` was excluded and the link not followed.
    EXPECT_EQ(pack.getPartFileCount(0), 2u);
    // The length of a part leaves out its 68-byte header.
    EXPECT_EQ(pack.getPartLength(1), platform::getFileSize(*part).value_or(0) - 68);
    EXPECT_FALSE(pack.getPartTitle(2));

    // Stored paths are absolute, so the source's whole path repeats below `out`.
    const std::string stored = folder / "out" + folder.path();
    EXPECT_TRUE(pack.extractEntry(0, false, {folder / "out", {}}));
    EXPECT_EQ(platform::readFile(stored + "data\\a.txt"), "text");
    // `deep` is packed only in the nested parts, which `extractEntry` leaves alone.
    EXPECT_FALSE(platform::folderExists(stored + "data\\deep"));
    EXPECT_FALSE(pack.extractAll(false, true, {folder / "out", {}}));  // the first is there, the others come
    EXPECT_EQ(platform::readFile(stored + "data\\deep\\b"), std::string(100'000, 'b'));
    EXPECT_EQ(platform::lastWriteTime(stored + "data\\deep\\b"), time);
    EXPECT_THAT(platform::listNames(stored + "data\\deep"), testing::Optional(ElementsAre("b")));
    EXPECT_TRUE(pack.extractAll(true, true, {folder / "out", {}}));

    EXPECT_TRUE(platform::replaceFile(folder / "data\\a.txt", "newer"));
    // With an empty folder the stored path itself counts, so the changed source gets its packed
    // content back.
    EXPECT_TRUE(pack.extractEntry(0, true, {"", {folder / "data"}}));
    EXPECT_EQ(platform::readFile(folder / "data\\a.txt"), "text");
}

TEST_F(FilePackTest, KeepsItsFormat) {
    const std::string source = put("a", "xyz"), archive = folder / "pack";
    ASSERT_TRUE(pack.begin("title", "info") && pack.addFile(source) && pack.finish(archive, false));
    const std::string bytes = platform::readFile(archive).value();
    // Header, block, file record and content; the first two make the 1376 used elsewhere.
    ASSERT_EQ(bytes.size(), 68u + 1308 + 392 + 3);
    // Reads up to the first zero, which drops the padding of a text field.
    const auto text = [&](std::size_t at) { return std::string(bytes.c_str() + at); };
    EXPECT_EQ(bytes.substr(0, 5), std::string("\3\0\0\0\0", 5));
    EXPECT_EQ(text(68), "title");
    EXPECT_EQ(text(68 + 256).size(), 14u);
    // No parts and one file, as two four-byte numbers with the lowest byte first.
    EXPECT_EQ(bytes.substr(68 + 276, 8), std::string("\0\0\0\0\1\0\0\0", 8));
    EXPECT_EQ(text(68 + 284), "info");
    EXPECT_EQ(bytes.substr(1376, 4), std::string("\3\0\0\0", 4));
    EXPECT_EQ(text(1376 + 4), source);
    for (const std::size_t at : {268, 288, 308}) EXPECT_EQ(text(1376 + at), "20240105090807");
    EXPECT_EQ(text(1376 + 392), "xyz");
}

TEST_F(FilePackTest, AFullPartGoesOnInAnother) {
    // Room for exactly two files: 1376 + 2 * 1392 = 4160 bytes. The third would make it 5552 and
    // so opens a second part.
    ASSERT_TRUE(pack.begin("", "") && pack.beginPart("mail", "lock", 1376 + 2 * (392 + 1000)));
    for (const char* name : {"a", "b", "c"}) EXPECT_TRUE(pack.addFile(put(name, std::string(1000, *name))));
    // Even alone in a part it would take 1376 + 392 + 3000 = 4768 bytes, above the 4160 allowed.
    EXPECT_FALSE(pack.addFile(put("large", std::string(3000, 'x'))));
    // No `endPart` came before: `finish` also completes a part that is still open.
    ASSERT_TRUE(pack.finish(folder / "pack", false) && pack.open(folder / "pack"));
    EXPECT_EQ(pack.getPartCount(), 2u);
    EXPECT_EQ(pack.getPartFileCount(0), 2u);
    EXPECT_EQ(pack.getPartTitle(1), "mail");
    EXPECT_EQ(pack.openPart(1)->getInfo(), "lock");
    EXPECT_TRUE(pack.extractAll(false, true, {folder / "out", {}}));
    EXPECT_EQ(platform::readFile(folder / "out" + folder.path() + "c"), std::string(1000, 'c'));
}

TEST_F(FilePackTest, TheOldArchiveStaysUntilTheNewOneIsWhole) {
    const std::string target = put("backup", "old");
    ASSERT_TRUE(pack.begin("", ""));
    EXPECT_FALSE(pack.finish(target, false));
    EXPECT_FALSE(pack.isBuilding());
    EXPECT_EQ(platform::readFile(target), "old");
    // The failed attempt leaves no half-written file beside the target.
    EXPECT_THAT(platform::listNames(folder.path()), testing::Optional(ElementsAre("backup")));
    ASSERT_TRUE(pack.begin("", "") && pack.finish(target, true));
    // An archive without files is just header and block, and extracting it succeeds.
    EXPECT_EQ(platform::getFileSize(target).value_or(0), 1376u);
    EXPECT_TRUE(pack.open(target) && pack.extractAll(false, true, {folder / "out", {}}));
}

// A file whose bytes end before its size says so is what one that is cut while it is packed looks like.
TEST_F(FilePackTest, AShrunkenSourceSpoilsNothingBehindIt) {
    // Files in sysfs report a larger size than they yield, which shows the case without a race.
    const std::string shorter = "\\sys\\kernel\\mm\\transparent_hugepage\\enabled";
    if (!platform::fileExists(shorter)) GTEST_SKIP();
    ASSERT_TRUE(pack.begin("", ""));
    EXPECT_FALSE(pack.addFile(shorter));
    EXPECT_TRUE(pack.addFile(put("a", "text")));
    ASSERT_TRUE(pack.finish(folder / "pack", false) && pack.open(folder / "pack"));
    // Only the whole file counts, and extracting it shows that the failed one left no stray bytes
    // in its way.
    EXPECT_EQ(pack.getFileCount(), 1u);
    EXPECT_TRUE(pack.extractAll(true, false, {"", {folder.path()}}));
}

TEST_F(FilePackTest, NothingLeavesItsFolder) {
    // `out` puts stored paths below the folder; `home` takes them as they are and accepts them
    // only inside it.
    const FilePack::Destination out{folder / "out", {}}, home{"", {folder / "out"}};
    // Parts such as `..` are dropped, not resolved: the first two paths end as `out\escaped`, the
    // third as `out\out\escaped`.
    for (const char* stored : {"..\\..\\escaped", "/../escaped", "out\\..\\.\\escaped"}) {
        ASSERT_TRUE(pack.open(forge(stored)));
        EXPECT_TRUE(pack.extractAll(true, false, out));
        EXPECT_FALSE(pack.extractAll(true, false, home));
    }
    EXPECT_TRUE(platform::fileExists(folder / "out\\escaped"));
    EXPECT_TRUE(platform::fileExists(folder / "out\\out\\escaped"));
    EXPECT_THAT(platform::listNames(folder.path()), testing::Optional(ElementsAre("forged", "forged.pack", "out")));
    ASSERT_TRUE(pack.open(forge(folder / "out\\home")));
    EXPECT_TRUE(pack.extractAll(true, false, home));
    EXPECT_TRUE(platform::fileExists(folder / "out\\home"));

    // One link leads out of the folder, the other to a file outside it. The first must stop the
    // extraction, the second be replaced itself.
    std::filesystem::create_directory_symlink("..", platform::nativePath(folder / "out\\link"));
    std::filesystem::create_symlink("../forged", platform::nativePath(folder / "out\\file"));
    ASSERT_TRUE(pack.open(forge("link\\escaped")));
    EXPECT_FALSE(pack.extractAll(true, false, out));
    ASSERT_TRUE(pack.open(forge("file")));
    // Comes after `forge`, which wrote "content" there; otherwise a write through the link would
    // go unnoticed.
    put("forged", "untouched");
    EXPECT_TRUE(pack.extractAll(true, false, out));
    EXPECT_EQ(platform::readFile(folder / "forged"), "untouched");
    // Without its `..` this path has no file name left.
    ASSERT_TRUE(pack.open(forge("..")));
    EXPECT_FALSE(pack.extractAll(true, false, out));
}

TEST_F(FilePackTest, ABrokenArchiveIsAFailure) {
    const std::string archive = forge("a"), whole = platform::readFile(archive).value();
    // Cuts within the header, one byte before the block's end, within the file record and one byte
    // before the content's end. Either `open` or the extraction may notice.
    for (const std::size_t length : {std::size_t(3), std::size_t(1375), std::size_t(1500), whole.size() - 1}) {
        ASSERT_TRUE(platform::replaceFile(archive, whole.substr(0, length)));
        EXPECT_FALSE(pack.open(archive) && pack.extractAll(true, true, {folder / "out", {}})) << length;
    }
    // Only the version differs, 4 instead of 3. The failed `open` leaves no reader, so extracting
    // fails too.
    ASSERT_TRUE(platform::replaceFile(archive, "\4" + whole.substr(1)));
    EXPECT_FALSE(pack.open(archive));
    EXPECT_FALSE(pack.extractAll(true, true, {folder / "out", {}}));
    // None of the failures above may have created even the folder.
    EXPECT_FALSE(platform::folderExists(folder / "out"));
}

}  // namespace
}  // namespace ovx
