#include "core/settings/settings_file.h"

#include <gtest/gtest.h>

#include <random>

#include "testing/test_folder.h"
namespace ovx {
namespace {

using namespace std::string_literals;

const std::string mark = "\xEF\xBB\xBF";

std::string reread(std::string_view text) {
    SettingsFileIni tree;
    tree.parse(text);
    return tree.text().substr(mark.size());
}

TEST(SettingsFile, WritesValuesThenIndentedSections) {
    SettingsFileIni tree;
    tree.setValue("a", "1");
    SettingsFileIni* section = tree.addSection("s");
    section->setBool("on", true);
    section->addSection("-")->setInt("n", -5);
    tree.setUInt("b", 4294967295u);
    EXPECT_EQ(tree.text(), mark + "a=1\r\nb=4294967295\r\n{ s\r\n on=1\r\n { -\r\n  n=-5\r\n }\r\n}\r\n");
}

TEST(SettingsFile, ReadsWhatPeopleWrite) {
    struct Case {
        std::string text, result;
    };
    const Case cases[] = {
        {"x=1\r\ny=3\r\nX=2", "y=3\r\nX=2\r\n"},                     // the later one wins and stands at its place
        {"-=a\r\n-=b\r\n-=a\r\n", "-=a\r\n-=b\r\n-=a\r\n"},          // a list keeps all
        {mark + "=1\r\nnothing\r\n \t k =a=b \r\n", "k =a=b \r\n"},  // blanks count, except in front
        {"{s\na=1\n}\nb=2\n", "b=2\r\n{ s\r\n a=1\r\n}\r\n"},        // other line ends, a value behind a section
        {"x=1\r\n{ x\r\n}\r\n", "{ x\r\n}\r\n"},                     // values and sections share their names
        {"{ x\r\n}\r\nx=1\r\n", "x=1\r\n"},
        {"{\r\na=1\r\n{ b\r\n}\r\n}\r\nc=1\r\n", "c=1\r\n"},  // a block without a name goes as a whole
        {"a=1\r\n}\r\nb=2\r\n", "a=1\r\n"},                   // a stray end ends the file
        {"{ open\r\na=1", "{ open\r\n a=1\r\n}\r\n"},
        {"a=\xE9\r\nrelayPass=\xE9\r\n", "a=\xC3\xA9\r\nrelayPass=\xE9\r\n"},  // passwords keep their bytes
        {std::string("a=1\0"
                     "2\r\n",
                     7),
         "a=1\r\n"},
    };
    for (const Case& c : cases) EXPECT_EQ(reread(c.text), c.result) << c.text;
}

TEST(SettingsFile, ValuesAndNamesNeverBreakOutOfTheirLine) {
    SettingsFileIni tree;
    tree.setValue("a", "x\r\nadmin=1\n}\0"s);
    tree.setValue("k\r\nadmin", "1");
    tree.addSection("s\n}")->setValue("b", "2");
    SettingsFileIni read;
    read.parse(tree.text());
    EXPECT_FALSE(read.contains("admin"));
    EXPECT_EQ(read.getValue("a"), "x  admin=1 } ");
    EXPECT_EQ(read.getSection("s }")->getValue("b"), "2");
}

TEST(SettingsFile, MultiLineTextSurvivesWithAllItsBackslashes) {
    const std::string text = "a\r\nb\\n c:\\temp\\\\\n\r\\";
    SettingsFileIni tree;
    tree.setMultiLineValue("t", text);
    EXPECT_EQ(tree.getValue("t"), "a\\r\\nb\\\\n c:\\\\temp\\\\\\\\\\n\\r\\\\");
    SettingsFileIni read;
    read.parse(tree.text());
    EXPECT_EQ(read.getMultiLineValue("t"), text);
    EXPECT_EQ(unescapeIniText("a\\tb\\"), "a\\tb\\");  // no escape of ours
}

TEST(SettingsFile, ReadsNumbersLenientlyAndTellsWhatIsNone) {
    SettingsFileIni tree;
    tree.parse("a=12a\nb=2\nc=-5\nd=No\ne=99999999999\nf=\ng=abc");
    EXPECT_EQ(tree.getUInt("a"), std::nullopt);
    EXPECT_EQ(tree.getInt("a"), 12);
    EXPECT_EQ(tree.getBool("b"), true);
    EXPECT_EQ(tree.getInt("c"), -5);
    EXPECT_EQ(tree.getBool("d"), false);
    EXPECT_EQ(tree.getUInt("e"), 4294967295u);
    for (const std::string_view key : {"f", "g", "missing"}) {
        EXPECT_EQ(tree.getUInt(key), std::nullopt) << key;
        EXPECT_EQ(tree.getInt(key), std::nullopt) << key;
        EXPECT_EQ(tree.getBool(key), std::nullopt) << key;
    }
}

TEST(SettingsFile, KeepsTheFirstOfEqualNamesWhenAsked) {
    SettingsFileIni tree(true);
    tree.setValue("k", "1");
    tree.setValue("K", "2");
    EXPECT_EQ(tree.getValue("k"), "1");
    EXPECT_EQ(tree.addSection("k"), nullptr);
    tree.addSection("s")->setValue("x", "1");
    tree.getSection("s")->setValue("x", "2");
    EXPECT_EQ(tree.getSection("S")->getValue("x"), "1");
}

TEST(SettingsFile, StopsAtTheDeepestLevel) {
    SettingsFileIni tree;
    SettingsFileIni* level = &tree;
    for (int i = 0; i < 201; ++i) {
        level->setInt("depth", i);
        level = level->addSection("s");
    }
    level->setInt("depth", 201);
    SettingsFileIni read;
    read.parse(tree.text());
    const SettingsFileIni* deepest = &read;
    while (const auto* next = deepest->getSection("s")) deepest = next;
    EXPECT_EQ(deepest->getInt("depth"), 200);

    std::string hostile;
    for (int i = 0; i < 100000; ++i) hostile += "{ x\n";
    read.parse(hostile + "a=1");
    EXPECT_EQ(read.getSectionCount(), 1u);
}

// A tree with an index must answer as a short one without does.
TEST(SettingsFile, ManyNamesBehaveLikeFew) {
    struct Entry {
        std::string name, value;
        bool isSection;
    };
    std::vector<Entry> expected;
    SettingsFileIni tree;
    std::string file;
    std::mt19937 random(7);
    for (int i = 0; i < 1500; ++i) {
        const std::string name = random() % 10 == 0 ? "-" : "name" + std::to_string(random() % 300);
        const auto value = std::to_string(i);
        const auto same = [&](const Entry& e) { return name != "-" && e.name == name; };
        std::erase_if(expected, same);
        if (random() % 7 == 0 && name != "-") {
            tree.remove(name);
            file += name + "=\n{ " + name + "\n}\n";  // a section in its place, which is compared below too
            tree.addSection(name);
            expected.push_back({name, "", true});
        } else {
            tree.setValue(name, value);
            file += name + "=" + value + "\n";
            expected.push_back({name, value, false});
        }
    }
    SettingsFileIni read;
    read.parse(file);
    for (const SettingsFileIni* t : {&tree, &read}) {
        std::size_t values = 0, sections = 0;
        for (const Entry& e : expected) {
            if (e.isSection) {
                ASSERT_EQ(t->getSectionNameAt(sections++), e.name);
                ASSERT_NE(t->getSection(e.name), nullptr);
                ASSERT_FALSE(t->getValue(e.name));
            } else {
                ASSERT_EQ(t->getKeyAt(values), e.name);
                ASSERT_EQ(t->getValueAt(values++), e.value);
                if (e.name != "-") {
                    ASSERT_EQ(t->getValue(e.name), e.value);
                }
            }
        }
        EXPECT_EQ(t->getValueCount(), values);
        EXPECT_EQ(t->getSectionCount(), sections);
    }
}

TEST(SettingsFile, LoadsWhatItSaved) {
    const TestFolder folder;
    SettingsFileIni tree, read;
    tree.setValue("name", "Zo\xC3\xAB");
    ASSERT_TRUE(tree.save(folder / "a.ini"));
    ASSERT_TRUE(read.load(folder / "a.ini"));
    EXPECT_EQ(read.text(), tree.text());
    EXPECT_FALSE(read.load(folder / "missing.ini"));
    EXPECT_EQ(read.getValueCount(), 0u);
    EXPECT_FALSE(tree.save(folder / "missing\\a.ini"));
}

}  // namespace
}  // namespace ovx
