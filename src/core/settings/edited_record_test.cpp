#include "core/settings/edited_record.h"

#include <gmock/gmock.h>
namespace ovx {
namespace {
using testing::ElementsAre, testing::FieldsAre;

struct Route {
    std::string name, host;
    unsigned port = 25;
    bool operator==(const Route&) const = default;
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("name", r.name);
        field("host", r.host);
        field("port", r.port);
    }
};
struct Settings {
    unsigned hops = 50;
    std::string text = "old";
    ExtensionList blocked{"a;b;c"};
    std::vector<Route> routes{{"one", "x"}, {"two", "x"}, {"three", "x"}};
    bool operator==(const Settings&) const = default;
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("hops", r.hops);
        field("text", r.text);
        field("blocked", r.blocked);
        field("routes", r.routes);
    }
};

TEST(EditedRecord, LeavesAloneWhatOthersChangedMeanwhile) {
    EditedRecord<Settings> edited{Settings()};
    edited.made.text = "new";
    edited.made.blocked = ExtensionList("c;a;mine");
    edited.made.routes = {{"mine", "y"}, {"two", "mine"}, {"one", "x"}, {"three", "x"}};

    Settings now;
    now.hops = 31;
    now.text = "theirs";
    now.blocked = ExtensionList("a;theirs;b;c");
    now.routes = {{"one", "x", 2525}, {"two", "x", 2525}, {"theirs", "x"}};
    edited.putInto(now);

    EXPECT_EQ(now.hops, 31u);
    EXPECT_EQ(now.text, "new");  // the last save wins
    EXPECT_EQ(now.blocked.join(), "c;a;theirs;mine");
    EXPECT_THAT(now.routes, ElementsAre(FieldsAre("mine", "y", 25), FieldsAre("two", "mine", 2525),
                                        FieldsAre("theirs", "x", 25), FieldsAre("one", "x", 2525)));
}

TEST(EditedRecord, WhatOthersHaveTakenOutStaysOutInOtherLetters) {
    EditedRecord<Settings> edited{Settings()};
    edited.made.blocked = ExtensionList("A;b;C");
    Settings now;
    now.blocked = ExtensionList("theirs;c");
    edited.putInto(now);
    EXPECT_EQ(now.blocked.join(), "theirs;C");
}

TEST(EditedRecord, KeepsTheOrderThatOthersGaveAList) {
    EditedRecord<Settings> edited{Settings()};
    edited.made.routes = {{"one", "mine"}, {"mine", "y"}, {"two", "x"}, {"three", "x"}};

    Settings now;
    now.routes = {{"three", "x"}, {"two", "x"}, {"theirs", "x"}, {"one", "x"}};
    edited.putInto(now);
    EXPECT_THAT(now.routes,
                ElementsAre(FieldsAre("three", "x", 25), FieldsAre("two", "x", 25), FieldsAre("theirs", "x", 25),
                            FieldsAre("one", "mine", 25), FieldsAre("mine", "y", 25)));
}

TEST(EditedRecord, TellsItemsOfOneNameApart) {
    Settings settings;
    settings.routes = {{"two", "a"}, {"two", "b"}, {"two", "b"}, {"one", "x"}};
    EditedRecord<Settings> edited(settings);
    edited.made.routes = {{"two", "b"}, {"one", "mine"}};

    settings.routes = {{"theirs", "x"}, {"two", "a"}, {"two", "b"}, {"two", "b"}, {"one", "x", 2525}};
    edited.putInto(settings);
    EXPECT_THAT(settings.routes,
                ElementsAre(FieldsAre("theirs", "x", 25), FieldsAre("two", "b", 25), FieldsAre("one", "mine", 2525)));
}

}  // namespace
}  // namespace ovx
