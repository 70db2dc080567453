#include "core/settings/settings_store.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "testing/test_folder.h"
namespace ovx {
namespace {

struct Route {
    std::string host;
    Password pass;
    bool operator==(const Route&) const = default;
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("host", r.host);
        field("pass", r.pass);
    }
};
struct Settings {
    bool enabled = true;
    int offset = -3;
    unsigned limit = 10;
    std::int64_t total = 1LL << 40;
    std::string name = "a";
    CutText<4> shortName;
    MultiLineText notice;
    DateTime since;
    ExtensionList ports{"25;587"};
    Choice<1, 3, 2> depth;
    GuardedPassword adminPass;
    std::vector<std::string> texts;
    std::vector<Route> routes;
    Route fallback;
    bool operator==(const Settings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled", r.enabled);
        field("offset", r.offset);
        field("limit", r.limit, "oldlimit");
        field("total", r.total);
        field("name", r.name);
        field("shortname", r.shortName);
        field("notice", r.notice);
        field("since", r.since);
        field("ports", r.ports);
        field("depth", r.depth);
        field("adminpass", r.adminPass);
        field("texts", r.texts);
        field("routes", r.routes);
        field("fallback", r.fallback);
    }
};
Settings filled() {
    Settings s;
    s.enabled = false;
    s.offset = 7;
    s.limit = 4294967295u;
    s.total = -(1LL << 50);
    s.name = " blanks stay ";
    s.shortName = "abc\xC3\xA9";  // the fifth byte belongs to the fourth
    s.notice.text = "two\r\nlines";
    s.since = DateTime::fromText("20240229235959");
    s.ports = ExtensionList("110;995");
    s.depth.value = 3;
    s.adminPass.text = "secret";
    s.texts = {"one", "one", "two"};
    s.routes = {{"a", {"pw"}}, {"b", {""}}};
    s.fallback = {"c", {"[[ovx]]looks scrambled"}};
    return s;
}

TEST(SettingsStore, GivesBackEveryKindOfValue) {
    const TestFolder folder;
    const Settings settings = filled();
    EXPECT_EQ(settings.shortName.str(), "abc");
    for (const bool encrypt : {true, false}) {
        SettingsStoreIni<Settings> saved, loaded;
        saved.set(settings);
        ASSERT_TRUE(saved.save(folder / "s.ini", encrypt));
        ASSERT_TRUE(loaded.loadIfChanged(folder / "s.ini"));
        EXPECT_TRUE(*loaded.get() == settings);
        const std::string text = platform::readFile(folder / "s.ini").value();
        EXPECT_EQ(text.find("secret"), std::string::npos);
        EXPECT_EQ(text.find("pass=pw") == std::string::npos, encrypt);
    }
}

TEST(SettingsStore, ReadsOlderKeysAndDropsNonsense) {
    SettingsFileIni file;
    file.parse("oldlimit=5\ndepth=9\nsince=yesterday\nroutes=1\n");
    Settings expected;
    expected.limit = 5;
    EXPECT_TRUE(SettingsStoreIni<Settings>::read(file) == expected);
    file.setValue("limit", "6");
    EXPECT_EQ(SettingsStoreIni<Settings>::read(file).limit, 6u);
}

TEST(SettingsStore, ReadsAFileOnlyWhenItWasWritten) {
    const TestFolder folder;
    const std::string path = folder / "s.ini";
    SettingsFileIni tree;
    FileStamp stamp;
    using enum FileStamp::Change;
    EXPECT_EQ(stamp.loadIfChanged(path, tree), changed);  // missing: every value is its default
    EXPECT_EQ(stamp.loadIfChanged(path, tree), none);
    ASSERT_TRUE(platform::replaceFile(path, "a=1"));
    EXPECT_EQ(stamp.loadIfChanged(path, tree), changed);
    EXPECT_EQ(tree.getValue("a"), "1");
    EXPECT_EQ(stamp.loadIfChanged(path, tree), none);

    SettingsFileIni mine;
    mine.setValue("a", "2");
    ASSERT_TRUE(stamp.save(path, mine));
    EXPECT_EQ(stamp.loadIfChanged(path, tree), none);  // one's own save is known
    stamp.forget();
    EXPECT_EQ(stamp.loadIfChanged(path, tree), changed);

    for (int i = 0; i < 50; ++i) {  // quick saves by somebody else are noticed each time
        ASSERT_TRUE(platform::replaceFile(path, "a=" + std::to_string(i)));
        ASSERT_EQ(stamp.loadIfChanged(path, tree), changed);
    }
    ASSERT_TRUE(platform::removeFile(path));
    EXPECT_EQ(stamp.loadIfChanged(path, tree), changed);
    EXPECT_EQ(tree.getValueCount(), 0u);
}

TEST(SettingsStore, KeepsItsRecordWhileTheFileCannotBeRead) {
    const TestFolder folder;
    SettingsStoreIni<Route> store;
    ASSERT_TRUE(platform::replaceFile(folder / "s.ini", "host=a"));
    ASSERT_TRUE(store.loadIfChanged(folder / "s.ini"));
    ASSERT_TRUE(platform::replaceFile(folder / "s.ini", "host=b"));
    {
        const platform::File writer(folder / "s.ini", platform::File::Open::write);
        EXPECT_FALSE(store.loadIfChanged(folder / "s.ini"));
        EXPECT_EQ(store.get()->host, "a");
    }
    EXPECT_TRUE(store.loadIfChanged(folder / "s.ini"));
    EXPECT_EQ(store.get()->host, "b");
}

TEST(SettingsStore, TakesAFileWithoutAllItsBytesForDamaged) {
    TestFolder folder;
    SettingsStoreIni<Route> store;
    const std::string path = folder / "s.ini", zeros(100, '\0');
    for (const std::string& content :
         {std::string(), zeros, "host=half" + zeros, "host=a" + zeros + "port=1", std::string("{ a\n}\n{ b\n host="),
          std::string("{ a\n { b\n }\n"), std::string("{ a\n}\n}\nhost=a\n"), std::string("{\n a=1\n")}) {
        ASSERT_TRUE(platform::replaceFile(path, content));
        EXPECT_FALSE(store.loadIfChanged(path)) << content;
    }
    ASSERT_TRUE(SettingsFileIni().save(path));
    EXPECT_TRUE(store.loadIfChanged(path));
    ASSERT_TRUE(platform::replaceFile(path, "{ a\n}\n{\n}\n}\n\n"));
    EXPECT_TRUE(store.loadIfChanged(path));

    ASSERT_TRUE(platform::removeFile(path) && store.loadIfChanged(path) && platform::makeFolder(path));
    EXPECT_EQ(store.loadIfChanged(path).cause().text(), "is a directory");
}

TEST(SettingsStore, NamesTheLineOfASectionThatDoesNotEnd) {
    const TestFolder folder;
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"\xEF\xBB\xBFname=1\r\n{ b\r\n { c\r\n }\r\n", "the section of line 2 does not end"},
        {"{ a\n}\n}\nb=1\n", "the content is damaged"},
    };
    for (const auto& [text, why] : cases) {
        ASSERT_TRUE(platform::replaceFile(folder / "a.ini", text));
        SettingsFileIni tree;
        FileStamp stamp;
        EXPECT_EQ(stamp.loadIfChanged(folder / "a.ini", tree), FileStamp::Change::unreadable);
        EXPECT_EQ(stamp.whyUnreadable().text(), why);
    }
}

TEST(SettingsStore, LoadsLinesOfAnyLengthAndNumber) {
    const TestFolder folder;
    std::string text;
    for (int i = 0; i < 60000; ++i) text += "192.168.0.1\r\n";
    ASSERT_TRUE(platform::replaceFile(folder / "list.txt", text + "\nbare\nlast"));
    std::vector<std::string> lines;
    FileStamp stamp;
    EXPECT_EQ(stamp.loadLinesIfChanged(folder / "list.txt", lines), FileStamp::Change::changed);
    ASSERT_EQ(lines.size(), 60003u);
    EXPECT_EQ(lines[59999], "192.168.0.1");
    EXPECT_EQ(lines[60000], "");
    EXPECT_EQ(lines[60002], "last");
    EXPECT_EQ(stamp.loadLinesIfChanged(folder / "list.txt", lines), FileStamp::Change::none);
    EXPECT_FALSE(loadLines(folder / "missing.txt", lines));
}

// What a reader finds at any moment is what a crash at that moment would leave.
TEST(SettingsStore, AWholeFileStandsThereAtAnyMoment) {
    const TestFolder folder;
    const std::string path = folder / "s.ini";
    SettingsStoreIni<Settings> writer, reader;
    const auto saveWith = [&](unsigned number) {
        Settings settings;
        settings.limit = number;
        settings.texts.assign(2000, std::to_string(number));
        writer.set(settings);
        return writer.save(path, true);
    };
    ASSERT_TRUE(saveWith(0));
    std::atomic<bool> done = false, good = true;
    std::thread saver([&] {
        for (unsigned i = 1; i <= 60; ++i) good = good && saveWith(i);
        done = true;
    });
    while (!done) {
        EXPECT_TRUE(reader.loadIfChanged(path));
        const auto settings = reader.get();
        EXPECT_EQ(settings->texts, std::vector<std::string>(2000, std::to_string(settings->limit)));
    }
    saver.join();
    EXPECT_TRUE(good);
    ASSERT_TRUE(reader.loadIfChanged(path));
    EXPECT_EQ(reader.get()->limit, 60u);
}

TEST(SettingsStore, KeepsWhatIsInForceWhileItsFolderCannotBeEntered) {
    TestFolder folder;
    const std::string path = folder / "config\\x.ini";
    ASSERT_TRUE(platform::makeFolder(folder / "config") && platform::replaceFile(path, "limit=3\r\n"));
    SettingsStoreIni<Settings> store;
    ASSERT_TRUE(store.loadIfChanged(path));
    {
        const UnreachableFolder closed(folder / "config");
        EXPECT_FALSE(store.loadIfChanged(path));
        EXPECT_EQ(store.get()->limit, 3u);
    }
    EXPECT_TRUE(store.loadIfChanged(path));
    EXPECT_EQ(store.get()->limit, 3u);
}

}  // namespace
}  // namespace ovx
