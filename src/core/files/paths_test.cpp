#include "core/files/paths.h"

#include <gtest/gtest.h>

namespace ovx {
namespace {

TEST(Paths, KeepStrangersBelowTheirFolder) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"(a/b/../c)", R"(a\c)"},
        {R"(../../x)", "x"},
        {R"(a/b/../../../c/d)", R"(c\d)"},
        {R"(a/../..)", ""},
        {R"(/x/./y)", R"(\x\y)"},
        {R"(C:\dir\con\f.txt)", R"(C:\dir\con\f.txt)"},
        {R"(C:\..\..\f.txt)", R"(C:\f.txt)"},
        {R"(//server/share/../x)", R"(\\server\x)"},
        {R"(a\\\b)", R"(a\b)"},
        {R"(a/.git/b)", R"(a\b)"},
        {R"(a/b/)", R"(a\b)"},
        {R"(a/.../b)", R"(a\b)"},
        {R"(///../x)", R"(\\\x)"},
        {"", ""},
        {std::string_view("a.txt\0.png", 10), "a.txt"},
    };
    for (const auto& [given, safe] : cases) EXPECT_EQ(sanitizeRelativePath(given), safe) << given;
}

TEST(Paths, ComeApartAtTheirSeparators) {
    struct Case {
        std::string_view path, folder, name, extension;
    };
    const Case cases[] = {
        {R"(C:\a\b.txt)", R"(C:\a)", "b.txt", "txt"},
        {"a/b/archive.tar.gz", "a/b", "archive.tar.gz", "gz"},
        {R"(dir.d\file)", "dir.d", "file", ""},
        {R"(\b.txt)", "", "b.txt", "txt"},
        {R"(C:\a\)", R"(C:\a)", "", ""},
        {"name.", "", "name.", ""},
        {".profile", "", ".profile", "profile"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(getFolderPart(c.path), c.folder) << c.path;
        EXPECT_EQ(getFileNamePart(c.path), c.name) << c.path;
        EXPECT_EQ(getFileExtension(c.path), c.extension) << c.path;
    }
    EXPECT_EQ(normalizeFolderPath("C:/data"), R"(C:\data\)");
    EXPECT_EQ(normalizeFolderPath(R"(a\b\)", false), "a/b/");
    EXPECT_EQ(normalizeFolderPath(""), "");
    EXPECT_EQ(ensureTrailingBackslash("a/b"), R"(a/b\)");
    EXPECT_EQ(ensureTrailingBackslash("a/"), "a/");
}

TEST(Paths, KnowContentTypes) {
    EXPECT_EQ(getMimeTypeForExtension("JPG"), "image/jpeg");
    EXPECT_EQ(getMimeTypeForExtension(".jpg"), "application/octet-stream");
    EXPECT_EQ(getMimeTypeForExtension("potm"), "application/vnd.ms-powerpoint.presentation.macroEnabled.12");
}

}  // namespace
}  // namespace ovx
