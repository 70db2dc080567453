#include "address/string_compare.h"

#include <gtest/gtest.h>

namespace ovx {
namespace {

StringCompare condition(unsigned type, std::string_view text, bool list = false, bool caseSensitive = false) {
    StringCompare out;
    out.type.value = type;
    out.setText(text);
    out.useStringList = list;
    out.caseSensitive = caseSensitive;
    return out;
}

TEST(StringCompare, TestsEachWay) {
    struct Case {
        StringCompare condition;
        std::string_view value;
        bool matches;
    };
    const Case cases[] = {
        {condition(0, "abc"), "ABC", true},
        {condition(0, "abc", false, true), "ABC", false},
        {condition(0, "a;b", true), "B", true},
        {condition(0, "a;b", true), "ab", false},
        {condition(1, "abc"), "xABCx", true},
        {condition(1, "abc", false, true), "xABCx", false},
        {condition(1, ""), "x", false},
        {condition(2, "ab"), "ABc", true},
        {condition(2, "bc"), "abc", false},
        {condition(3, "x;;BC", true), "abc", true},
        {condition(3, "x;BC", true, true), "abc", false},
        {condition(4, "a"), "bcd", true},
        {condition(4, "a;b", true), "a", true},
        {condition(4, "a;b", true), "ab", false},
        {condition(4, ";", true), "ab", false},
        {condition(9, "a"), "a", false},
        {condition(1, "übergröße"), "Paket in ÜBERGRÖßE", true},
        {condition(1, "übergröße", false, true), "Übergröße", false},
        {condition(1, "fiyat"), "FİYAT TEKLİFİ", true},
    };
    for (const Case& c : cases) EXPECT_EQ(c.condition.matches(c.value), c.matches) << c.condition.describe() << c.value;

    EmailAddress address("me@x");
    address.setPersonalName("Me");
    EXPECT_TRUE(condition(StringCompare::equals, "\"Me\" <me@x>").matchesAddress(address));
}

TEST(StringCompare, DescribesItself) {
    EXPECT_EQ(condition(3, "abc", false, true).describe(), "ends with \"abc\" (case sensitive).");
    EXPECT_EQ(condition(4, "a;b", true).describe(), "does not contain one of the strings \"a;b\".");
    EXPECT_EQ(StringCompare::typeName(4), "Does Not Contain");
    EXPECT_EQ(StringCompare::typeName(5), "Invalid Match Type");
    EXPECT_EQ(StringCompare().validate().error(), MessageId::invalidString);
    EXPECT_TRUE(condition(0, "a").validate());
}

TEST(StringCompare, IsEditedByLines) {
    StringCompare c;
    c.setEditText("x\r\n\r\n X \r\ny");
    EXPECT_EQ(c.getText(), "x;y");
    EXPECT_TRUE(c.useStringList);
    EXPECT_EQ(c.getEditText(), "x\ny");
    c.setEditText("\t one \n");
    EXPECT_EQ(c, condition(StringCompare::contains, "one"));

    // A semicolon is a sign like others.
    c.setEditText("Act now; offer ends");
    EXPECT_EQ(c, condition(StringCompare::contains, "Act now; offer ends"));
    EXPECT_EQ(c.getEditText(), "Act now; offer ends");
    EXPECT_FALSE(c.matches("The job offer ends on Friday"));
    c.setEditText("Act now; offer ends\nyou won");
    EXPECT_EQ(c.getEditText(), "Act now; offer ends\nyou won");
    EXPECT_EQ(c.describe(), "contains one of the strings \"Act now; offer ends\", \"you won\".");
    SettingsFileIni file;
    writeFields(file, c, {});
    StringCompare read;
    readFields(file, read);
    EXPECT_FALSE(read.matches("The job offer ends on Friday"));
    EXPECT_TRUE(read.matches("Act now; offer ends on Friday"));
    EXPECT_TRUE(read.matches("See what you won"));
}

TEST(StringCompare, IsStoredAmongItsOwnersFields) {
    const StringCompare written = condition(3, "a\r\nb", true, true);
    SettingsFileIni file;
    writeFields(file, written, {});
    StringCompare read;
    readFields(file, read);
    EXPECT_EQ(read, written);
    file.setValue("stringtype", "7");
    readFields(file, read);
    EXPECT_EQ(read, written);
}

}  // namespace
}  // namespace ovx
