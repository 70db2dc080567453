/*
 * Checks the reader and writer of comma-separated files through real files in a test folder. Some
 * tests compare the written bytes, some read hand-made content with mixed habits, and others send
 * texts through both directions and expect them back unchanged. Limits and refusals are covered
 * too, including that a refused field leaves the row in progress as it was.
 */
#include "core/files/csv_file.h"

#include <gtest/gtest.h>

#include "testing/test_folder.h"
namespace ovx {
namespace {

using namespace std::string_literals;

using Row = std::vector<std::string>;

TEST(SettingsFileCSV, WritesOneStrictForm) {
    const TestFolder folder;
    SettingsFileCSV csv;
    ASSERT_TRUE(csv.openWrite(folder / "a.csv"));
    EXPECT_FALSE(csv.addField("too early"));
    EXPECT_FALSE(csv.endRow());
    for (const char* name : {"a", "b c", "d"}) EXPECT_TRUE(csv.addHeaderField(name));
    EXPECT_TRUE(csv.endRow());
    EXPECT_FALSE(csv.addHeaderField("too late"));
    for (const char* field : {"x", "", "a\"b"}) EXPECT_TRUE(csv.addField(field));
    EXPECT_FALSE(csv.addField("beyond the header"));
    EXPECT_TRUE(csv.endRow());
    // 11 << 20 is 11534336 bytes, above the limit for a row. The refusal must queue nothing, since
    // "last" is then the sole field of the final row.
    EXPECT_FALSE(csv.addField(std::string(11 << 20, 'x')));
    EXPECT_TRUE(csv.addField("last"));
    EXPECT_TRUE(csv.closeWrite());
    EXPECT_EQ(platform::readFile(folder / "a.csv"), "a,\"b c\",d\r\nx,\"\",\"a\"\"b\"\r\nlast");
}

TEST(SettingsFileCSV, ReadsWhatOthersWrite) {
    const TestFolder folder;
    // One file holds a byte order mark before a quoted name, blanks inside and outside quotes, a
    // field over two lines, two charsets in one row, a row too short, one too long, and a quote
    // that stays open to the end.
    ASSERT_TRUE(platform::replaceFile(folder / "a.csv",
                                      "\xEF\xBB\xBF\"Name\", Mail ,Note\n"
                                      "\" in \", out ,\"a,b;\r\nc \"\"d\"\"\"\r\n"
                                      "caf\xE9,caf\xC3\xA9\r\n"
                                      "1,2,3,4,5\r\n"
                                      "x,\"never closed, \n"));
    SettingsFileCSV csv;
    ASSERT_TRUE(csv.openRead(folder / "a.csv"));
    EXPECT_FALSE(csv.hasBadHeader());
    std::size_t column = 0;
    EXPECT_TRUE(csv.findColumn("MAIL", column));
    EXPECT_EQ(column, 1u);
    EXPECT_EQ(csv.getColumnName(0), "Name");
    EXPECT_EQ(csv.getColumnName(3), "");
    const Row rows[] = {{" in ", "out", "a,b;\r\nc \"d\""},
                        {"caf\xC3\xA9", "caf\xC3\xA9", ""},
                        {"1", "2", "3"},
                        {"x", "never closed, \n", ""}};
    for (const Row& row : rows) {
        ASSERT_TRUE(csv.readNextRow());
        EXPECT_EQ((Row{csv.getField(0), csv.getField(1), csv.getField(2)}), row);
        EXPECT_EQ(csv.getField(3), "");
    }
    // The open quote took the last line feed into its field, so no fifth row follows, and the
    // field with a line end inside did not split its row.
    EXPECT_FALSE(csv.readNextRow());
    EXPECT_EQ(csv.getRowCount(), 4u);
}

TEST(SettingsFileCSV, TheFirstRowTellsWhatSeparates) {
    const TestFolder folder;
    // In "Miller, Ann;x7,Kq!w2" the comma before a blank is left out, which leaves one comma and
    // one semicolon. "Bob;y" has one semicolon and no comma, so the semicolon is chosen.
    const std::pair<std::string, Row> cases[] = {
        {"Name;Password\r\nMiller, Ann;x7,Kq!w2", {"Miller, Ann", "x7,Kq!w2"}},
        {"\xEF\xBB\xBFName\tPassword\r\nMiller, Ann\tx;y", {"Miller, Ann", "x;y"}},
        {"Name,Password\nAnn,x;y\tz", {"Ann", "x;y\tz"}},
        {"\"Name; first\",\"Pass;word\"\nAnn,x;y", {"Ann", "x;y"}},
        {"Name, first;Password\nAnn;x", {"Ann", "x"}},
        {"Name;City, street;Note\nMiller, Ann;Bonn;a,b\nBob;Ulm, Weg 1;", {"Miller, Ann", "Bonn", "a,b"}},
        {"Miller, Ann;x7,Kq!w2\nBob;y", {"Bob", "y"}},  // no titles
        {"ann,x;y,1\nbob,z,1", {"bob", "z", "1"}},
    };
    for (const auto& [text, fields] : cases) {
        ASSERT_TRUE(platform::replaceFile(folder / "a.csv", text));
        SettingsFileCSV csv;
        ASSERT_TRUE(csv.openRead(folder / "a.csv") && csv.readNextRow());
        Row row;
        for (std::size_t i = 0; i < csv.getColumnCount(); ++i) row.push_back(csv.getField(i));
        EXPECT_EQ(row, fields) << text;
    }
}

TEST(SettingsFileCSV, ReadsBackWhatItWrote) {
    const TestFolder folder;
    // A lone quote is written as four. The reader stores the first, stores the second, drops the
    // third as its pair and stores the fourth; stripping the outer two leaves one.
    const Row fields = {"plain",         " blanks ", "\"",           "\"\"quoted\"\"", "a,b;c",
                        "line\r\nend\n", "",         "\xE2\x82\xAC", "tab\t"};
    SettingsFileCSV out, in;
    ASSERT_TRUE(out.openWrite(folder / "a.csv"));
    for (const auto& field : fields) ASSERT_TRUE(out.addHeaderField(field));
    ASSERT_TRUE(out.endRow());
    for (const auto& field : fields) ASSERT_TRUE(out.addField(field));
    ASSERT_TRUE(out.endRow() && out.closeWrite());
    ASSERT_TRUE(in.openRead(folder / "a.csv"));
    // The header serves as a row of its own first, and reading the next row replaces that row but
    // not the column names checked below.
    ASSERT_TRUE(in.useHeaderAsRow() && in.readNextRow());
    ASSERT_EQ(in.getColumnCount(), fields.size());
    for (std::size_t i = 0; i < fields.size(); ++i) {
        EXPECT_EQ(in.getColumnName(i), fields[i]);
        EXPECT_EQ(in.getField(i), fields[i]);
    }
}

TEST(SettingsFileCSV, NoTextIsWrittenAsAFormula) {
    const TestFolder folder;
    // The second text of each pair is the exact written form. Guarding and quoting are separate
    // steps: the "+cmd" text gets both, the phone number is quoted just for its blanks.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"=1+1", "'=1+1"}, {"@SUM(A1)", "'@SUM(A1)"}, {"+cmd|' /C calc'!A0", "\"'+cmd|' /C calc'!A0\""},
        {"-2+3", "'-2+3"}, {"'=1+1", "''=1+1"},       {"+49 (30) 123/4-5", "\"+49 (30) 123/4-5\""},
        {"-", "-"},        {"O'Neill", "O'Neill"},    {"'tis", "'tis"},
    };
    for (const auto& [text, written] : cases) {
        SettingsFileCSV out, in;
        ASSERT_TRUE(out.openWrite(folder / "a.csv") && out.addHeaderField("a") && out.endRow() && out.addField(text) &&
                    out.closeWrite());
        // The data row was not ended, so no CR LF follows it.
        EXPECT_EQ(platform::readFile(folder / "a.csv"), "a\r\n" + std::string(written));
        ASSERT_TRUE(in.openRead(folder / "a.csv") && in.readNextRow());
        EXPECT_EQ(in.getField(0), text);
    }
}

TEST(SettingsFileCSV, RefusesFilesWithoutColumnsAndWithTooMany) {
    const TestFolder folder;
    SettingsFileCSV csv;
    EXPECT_FALSE(csv.openRead(folder / "missing.csv"));
    ASSERT_TRUE(platform::replaceFile(folder / "a.csv", ""));
    EXPECT_TRUE(csv.openRead(folder / "a.csv"));
    // An empty file opens well but has no columns, so there is no header to reuse and no row to
    // read.
    EXPECT_FALSE(csv.useHeaderAsRow() || csv.readNextRow());
    ASSERT_TRUE(platform::replaceFile(folder / "a.csv", "only one"));
    EXPECT_TRUE(csv.openRead(folder / "a.csv"));
    EXPECT_TRUE(csv.hasBadHeader());
    ASSERT_TRUE(platform::replaceFile(folder / "a.csv", "Ann Lee;ann@example.org\n"));
    EXPECT_TRUE(csv.openRead(folder / "a.csv") && csv.hasBadHeader());
    for (const std::size_t columns : {1000, 1001}) {
        // Commas alone make one more empty field than there are commas: 999 of them give 1000
        // columns.
        ASSERT_TRUE(platform::replaceFile(folder / "a.csv", std::string(columns - 1, ',')));
        EXPECT_EQ(csv.openRead(folder / "a.csv"), columns == 1000);
    }
}

// The s suffix keeps the text behind the NUL. CR LF gives one blank, while LF and the NUL after it
// give one each, hence the two before "d".
TEST(SettingsFileCSV, CleansFieldsToOneLine) { EXPECT_EQ(cleanCsvField("a\r\nb\rc\n\0d"s), "a b c  d"); }

}  // namespace
}  // namespace ovx
