/*
 * Checks line reading, binary values and folder functions against real files. The line tests aim
 * at places where an end or a length meets the edge of the buffer or the limit. The binary test
 * reads values back in the order they were written, as the format carries no types. The folder
 * tests use symbolic links to show that counting and deleting do not follow them.
 */
#include "core/files/file_access.h"

#include <gmock/gmock.h>

#include "core/files/folders.h"
#include "platform/system.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {

std::vector<std::string> read(const std::string& path, bool bareLF = false) {
    FileAccessTxt file;
    if (bareLF) file.allowBareLF();
    std::vector<std::string> lines;
    std::string line;
    EXPECT_TRUE(file.open(path));
    while (file.readLine(line)) lines.push_back(line);
    // The word stands as an extra last line, so that comparing the lines also tells an error from
    // the plain end of the file.
    if (file.hasFailed()) lines.push_back("failed");
    return lines;
}

TEST(FileAccessTxt, EndsItsLinesAtCRLF) {
    TestFolder folder;
    const std::string path = folder / "text";
    // The same content is read twice, once with a bare LF as an end and once without. Just the CR
    // directly before an LF belongs to the end, so "a\rb\r\r\n" keeps its other two.
    const struct {
        const char* content;
        std::vector<std::string> lines, withBareLF;
    } cases[] = {
        {"a\r\n\r\nb", {"a", "", "b"}, {"a", "", "b"}},
        {"a\nb\r\n", {"a\nb"}, {"a", "b"}},
        {"", {}, {}},
        {"a\rb\r\r\n", {"a\rb\r"}, {"a\rb\r"}},
        {"\r\n", {""}, {""}},
        {"\n\na", {"\n\na"}, {"", "", "a"}},
    };
    for (const auto& c : cases) {
        ASSERT_TRUE(platform::replaceFile(path, c.content));
        EXPECT_EQ(read(path), c.lines) << c.content;
        EXPECT_EQ(read(path, true), c.withBareLF) << c.content;
    }
    // The buffer holds 32768 bytes. At 32766 the CR LF just fits, at 32767 the CR is the last byte
    // and the LF comes with the next fill, and at 32768 both do. The last length is the longest
    // line allowed.
    for (const int length : {32766, 32767, 32768, 1048576}) {  // ends that meet the buffer's
        const std::string line(std::size_t(length), 'x');
        ASSERT_TRUE(platform::replaceFile(path, line + "\r\nb"));
        EXPECT_EQ(read(path), (std::vector<std::string>{line, "b"})) << length;
    }
    // The line is one byte too long, and each end fails on its own way: with CR LF the loop stops
    // at 1048578 bytes before it sees the LF, the bare LF is found and the length refused, and
    // without an end the file runs out first.
    for (const char* end : {"\r\n", "\n", ""}) {
        ASSERT_TRUE(platform::replaceFile(path, std::string(1048577, 'x') + end));
        EXPECT_EQ(read(path, true), std::vector<std::string>{"failed"});
    }
}
TEST(FileAccessTxt, FindsItsWayBackToALine) {
    TestFolder folder;
    FileAccessTxt file;
    ASSERT_TRUE(file.open(folder / "text", FileOpen::create));
    for (int i = 0; i < 9000; ++i) ASSERT_TRUE(file.writeLine("line " + std::to_string(i)));
    EXPECT_EQ(file.getSize(), file.position());
    EXPECT_TRUE(file.close());
    ASSERT_TRUE(file.open(folder / "text", FileOpen::create));  // goes on at the end
    ASSERT_TRUE(file.writeLine("last"));
    EXPECT_TRUE(file.close());

    ASSERT_TRUE(file.open(folder / "text"));
    std::string line;
    for (int i = 0; i <= 5000; ++i) ASSERT_TRUE(file.readLine(line));
    // The position is that of the next line, not of the buffer's end. The 5001 lines read take 80
    // + 810 + 9000 + 44011 = 53901 bytes. Reading on to the end leaves that place behind, so the
    // seek must go to the file itself.
    const auto there = file.position();
    while (file.readLine(line)) continue;
    ASSERT_TRUE(file.seek(there));
    ASSERT_TRUE(file.readLine(line));
    EXPECT_EQ(line, "line 5001");
}
TEST(FileAccessTxt, AFullDiskIsAFailure) {
    if (!platform::fileExists("\\dev\\full")) GTEST_SKIP();
    FileAccessTxt file;
    ASSERT_TRUE(file.open("\\dev\\full", FileOpen::append));
    (void)file.writeLine("lost");
    // The short line was just buffered, so the device refuses it when closing flushes it.
    EXPECT_FALSE(file.close());
}

TEST(FileAccessBuf, ReadsBackWhatItWrote) {
    TestFolder folder;
    const std::string longest(1048576, 'x');
    FileAccessBuf file;
    ASSERT_TRUE(file.open(folder / "data", FileOpen::createNew));
    EXPECT_TRUE(file.writeUInt32(0xFEDCBA98) && file.writeString("") && file.writeString("text") &&
                file.writeByte(200));
    EXPECT_TRUE(file.writeInt64(-2) && file.writeString(longest) && file.writeString(std::string_view("a\0b", 3)));
    EXPECT_FALSE(file.writeString(longest + "x"));
    // The terms follow the writes: a text takes four bytes for its length and then its own, so
    // "text" takes 8 and the three bytes with a NUL take 7. The refused text adds nothing, not
    // even its length.
    EXPECT_EQ(file.getSize(), 4u + 4 + 8 + 1 + 8 + 4 + longest.size() + 7);
    // A length one above the limit with no text behind it. The last readString must refuse it
    // after taking its four bytes, which leaves the file at its end.
    EXPECT_TRUE(file.writeUInt32(1048577));
    EXPECT_TRUE(file.close());
    EXPECT_EQ(platform::readFile(folder / "data", 4), "\x98\xBA\xDC\xFE");

    std::uint32_t number;
    std::int64_t big;
    unsigned char byte;
    std::string text = "old";
    ASSERT_TRUE(file.open(folder / "data"));
    EXPECT_TRUE(file.readUInt32(number) && number == 0xFEDCBA98);
    EXPECT_TRUE(file.readString(text) && text.empty());
    EXPECT_TRUE(file.readString(text) && text == "text");
    EXPECT_TRUE(file.readByte(byte) && byte == 200);
    EXPECT_TRUE(file.readInt64(big) && big == -2);
    EXPECT_TRUE(file.readString(text) && text == longest);
    // The text stops at the NUL, yet all three bytes are used up, or the planted length would be
    // read from the wrong place.
    EXPECT_TRUE(file.readString(text) && text == "a");
    EXPECT_FALSE(file.isEof());
    EXPECT_FALSE(file.readString(text));
    EXPECT_TRUE(file.isEof());
}

TEST(Folders, AreMadeMeasuredAndDeletedWhole) {
    TestFolder folder;
    EXPECT_TRUE(createFolderPath(folder / "a\\b/c\\"));
    EXPECT_TRUE(createFilePath(folder / "a\\d\\file"));
    EXPECT_TRUE(createFilePath(folder / "a\\d\\file"));
    EXPECT_FALSE(createFolderPath(folder / "a\\d\\file\\e"));
    ASSERT_TRUE(platform::replaceFile(folder / "a\\b\\c\\text", "12345"));
    ASSERT_TRUE(platform::replaceFile(folder / "outside", "kept"));
    std::filesystem::create_symlink("..", platform::nativePath(folder / "a\\b\\up"));

    const FolderContents all = countFolderContents(folder / "a", true), top = countFolderContents(folder / "a", false);
    EXPECT_EQ(all.files, 2u);
    EXPECT_EQ(all.folders, 4u);  // with the link, which is not followed
    EXPECT_EQ(all.bytes, 5u);
    EXPECT_EQ(top.folders, 2u);
    EXPECT_EQ(getFolderSize(folder / "a", true), 5u);

    // This link leads back to the folder that holds "a", so following it while deleting would also
    // remove "outside".
    std::filesystem::create_directory_symlink(platform::nativePath(folder.path()),
                                              platform::nativePath(folder / "a\\out"));
    FolderContents deleted;
    EXPECT_TRUE(deleteFolder(folder / "a\\", &deleted));
    EXPECT_EQ(deleted.folders, 3u);
    // Two files and two links: deleting counts a link as a file, while countFolderContents above
    // counted one as a folder. The folders are b, c and d, without "a" itself.
    EXPECT_EQ(deleted.files, 4u);
    EXPECT_THAT(platform::listNames(folder.path()), testing::Optional(testing::ElementsAre("outside")));
}
TEST(Folders, TheRootAndTheProgramsOwnAreNeverDeleted) {
    const std::string own = platform::programFolder();
    TestFolder folder;
    std::filesystem::create_directory_symlink("/", platform::nativePath(folder / "root"));
    // The program's folder is tried as it is, through its parent and without its last separator.
    // The "." behind the link names the root it points to and not the link.
    for (const std::string& path : {std::string(), std::string("\\"), std::string("\\\\"), own, own + "..\\",
                                    own.substr(0, own.size() - 1), folder / "root\\.", folder / "missing"})
        EXPECT_FALSE(deleteFolder(path)) << path;
    EXPECT_TRUE(platform::folderExists(own));
}

}  // namespace
}  // namespace ovx
